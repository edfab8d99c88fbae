import { expect, test } from 'vitest'
import { newTable } from './table'

test('rows stand in one order, whichever feature loads first, and no name is taken over', () => {
  const one = newTable()
  const other = newTable()
  const rows = [{ name: 'c' }, { name: 'b', order: 10 }, { name: 'a', order: 10 }, { name: 'd', order: -1 }]
  one.add(...rows)
  for (const row of rows.toReversed()) other.add(row)
  expect(one.rows.map(({ name }) => name).join('')).toBe('dcab')
  expect(other.rows).toEqual(one.rows)
  expect(() => one.add({ name: 'a' })).toThrow('"a"')
})
