import { expect, test } from 'vitest'
import { newTable } from './table'

test('rows have the same order whichever was added first, and adding a name that is taken throws', () => {
  const table = newTable()
  const reversed = newTable()
  const rows = [{ name: 'c' }, { name: 'b', order: 10 }, { name: 'a', order: 10 }, { name: 'd', order: -1 }]
  table.add(...rows)
  for (const row of rows.toReversed()) reversed.add(row)
  expect(table.rows.map(({ name }) => name).join('')).toBe('dcab')
  expect(reversed.rows).toEqual(table.rows)
  expect(() => table.add({ name: 'a' })).toThrow('"a"')
})
