import { expect, test } from 'vitest'
import { fromCloud, toCloud } from './encoding'

/** What the live database makes of a value: it forgets what is empty, and keeps maps with number-like keys as lists. */
const kept = (value: unknown): unknown => {
  if (typeof value !== 'object' || value === null) return value
  const parts = Object.entries(value)
    .map(([key, part]) => [key, kept(part)] as const)
    .filter(([, part]) => part !== null && part !== undefined)
  if (!parts.length) return null
  for (const [key] of parts) if (!key || /[.$#[\]/\x00-\x1f\x7f]/.test(key)) throw new Error(`bad key ${key}`)
  const isList = parts.every(([key]) => /^(0|[1-9]\d*)$/.test(key)) && Number(parts.at(-1)![0]) < parts.length * 2
  if (!isList) return Object.fromEntries(parts.sort(([a], [b]) => (a < b ? -1 : 1)))
  const list: unknown[] = []
  for (const [key, part] of parts) list[Number(key)] = part
  return list
}

const KEYS = ['a', 'b', 'a.b', 'c/d', '$e', '#', '[0]', '', '0', '1', '7', '-1', '%', 'é', '__proto__', 'x'.repeat(900)]
const LEAVES = ['', 'x', 0, -1.5, true, false, null, 'half \ud83d', '🐝', '%', '[]']

test('any record comes back from the live database as it was', () => {
  let seed = 3
  const below = (most: number) => (seed = (seed * 48271) % 2147483647) % most
  const value = (depth: number): unknown => {
    const choice = below(depth > 12 ? 1 : 3)
    if (choice === 0) return LEAVES[below(LEAVES.length)]
    const parts = Array.from({ length: below(4) }, () => value(depth + 1))
    return choice === 1 ? parts : Object.fromEntries(parts.map(part => [KEYS[below(KEYS.length)], part]))
  }
  for (let n = 0; n < 1000; n++) {
    const record = { title: 'x', field: value(0) ?? 0, 'odd.field': value(5) ?? 0 }
    expect(fromCloud(kept(toCloud(record)))).toEqual(record)
  }
})
