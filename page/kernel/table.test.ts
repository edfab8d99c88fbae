import { expect, test } from 'vitest'
import { newTable } from './table'

test('rows have the same order whichever was added first, and adding a name that is taken throws', () => {
  const one = newTable()
  const other = newTable()
  const rows = [{ name: 'c' }, { name: 'b', order: 10 }, { name: 'a', order: 10 }, { name: 'd', order: -1 }]
  one.add(...rows)
  for (const row of rows.toReversed()) other.add(row)
  expect(one.rows.map(({ name }) => name).join('')).toBe('dcab')
  expect(other.rows).toEqual(one.rows)
  expect(() => one.add({ name: 'a' })).toThrow('"a"')
})
