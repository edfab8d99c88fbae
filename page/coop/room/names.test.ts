import { expect, test } from 'vitest'
import { distinctNames, freeName } from './names'

test('people who joined at the same moment under one name have different ones, which later arrivals don’t change', () => {
  const room = { d: 'Ana', c: 'Maria (2)', b: 'maria  (2)', a: 'Ana', e: 'Maria' }
  const records = (names: Record<string, string>) =>
    Object.fromEntries(Object.entries(names).map(([id, name]) => [id, { name }]))
  const names = distinctNames(records(room), 'd')
  expect(Object.fromEntries(names)).toEqual({ a: 'Ana (2)', b: 'maria  (2)', c: 'Maria (3)', d: 'Ana', e: 'Maria' })
  const next = freeName('Maria', [...names.values()])
  expect(next).toBe('Maria (4)')
  expect(distinctNames(records({ ...room, aa: next }), 'd')).toEqual(new Map([...names, ['aa', next]]))
})
