import { expect, test } from 'vitest'
import { holdsMore } from './json'

test.each<[unknown, number]>([
  [[1, 2, 3], 3],
  [{ a: [], b: {} }, 4],
  ['a,[{"\\', 0],
  [['\\', '\\\\"', ',,,'], 3],
  [{ '"': ',' }, 1],
])('%j holds %i values and no more', (value, values) => {
  const json = JSON.stringify(value)
  expect([holdsMore(json, values), holdsMore(json, values - 1)]).toEqual([false, true])
})

test('a text without an end is read to its end', () => expect(holdsMore('["a,,,', 1)).toBe(false))
