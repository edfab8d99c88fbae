import { expect, test } from 'vitest'
import { parseJson } from '../common/json'
import { hasTooManyValues, jsonPieces, parseJsonPieces } from './json'
import { memoryShare, watchMemory } from './memory'

test.each<[unknown, number]>([
  [[1, 2, 3], 3],
  [{ a: [], b: {} }, 4],
  ['a,[{"\\', 0],
  [['\\', '\\\\"', ',,,'], 3],
  [{ '"': ',' }, 1],
])('%j holds %i values and no more', (value, values) => {
  const json = JSON.stringify(value)
  expect([hasTooManyValues(json, values), hasTooManyValues(json, values - 1)]).toEqual([false, true])
})

test('commas in a string that never ends count as no values', () => expect(hasTooManyValues('["a,,,', 1)).toBe(false))

/** Cuts a text as a network does: a character may be cut in two. */
const inPieces = (text: string) => {
  const bytes = Buffer.from(text)
  const size = 65_521
  return Array.from({ length: Math.ceil(bytes.length / size) }, (_, i) => bytes.subarray(i * size, (i + 1) * size))
}

const long = 'ação "é" \\ \n 🐝'.repeat(20_000)
const many = Array.from({ length: 4000 }, (_, i) => ({ i, 'é"': [i % 3 ? 'x' : null, true, -1.5e-7], '': {} }))

test.each<[string, unknown]>([
  ['a long text', long],
  ['long texts in a list', ['a', long, [], 'b', [long], 1]],
  ['many small values', many],
  ['long names of short values', { [long]: 1, [`${long}!`]: null, b: true }],
  ['a map of long and short values', { a: 1, [long]: long, ['__proto__']: many, b: { c: [many, {}, many], '': long } }],
  ['numbers', Array.from({ length: 100_000 }, (_, i) => i / 7)],
  ['missing values in a list', Array(20_000)],
  ['half an emoji at each place', ['\ud83d', '🐝'.repeat(100_000), `x${'🐝'.repeat(100_000)}`]],
])('%s: read and written in pieces, it stays the same', async (_, value) => {
  const json = JSON.stringify(value)
  expect([...jsonPieces(value)].join('')).toBe(json)
  // At the same time, like the requests of several people.
  const read = await Promise.all(
    [json, JSON.stringify(value, null, 2), json].map(text => parseJsonPieces(inPieces(text))),
  )
  // Compared as texts, since a difference would take minutes to print.
  expect(read.every(again => JSON.stringify(again) === json)).toBe(true)
})

test('parsing stops once its request has ended', async () => {
  const share = watchMemory().open('192.0.2.1', () => {})
  const read = () => memoryShare.run(share, () => parseJsonPieces(inPieces(JSON.stringify(many))))
  expect(await read()).toEqual(many)
  share.end()
  await expect(read()).rejects.toThrow()
})

test('the replacer changes each value, whichever piece it is in', () => {
  const double = (value: unknown) => (typeof value === 'number' ? value * 2 : value)
  const value = { a: 1, b: many, c: [long, 2, { d: 3 }] }
  const whole = JSON.stringify(value, (_, part) => double(part))
  expect([...jsonPieces(value, double)].join('') === whole).toBe(true)
})

const list = JSON.stringify(many)
test.each([
  list.slice(0, -1),
  `${list}]`,
  `${list} 1`,
  list.replace(/]$/, ',]'),
  list.replace(/]$/, '}'),
  list.replace(',{', ',,{'),
  list.replace(/.$/, ' 1]'),
  `{"a":${list},}`,
  `{"a" ${list}}`,
  `{a:${list}}`,
  `["${long}"]`,
  `[${JSON.stringify(long).slice(0, -1)}`,
  `["${'x'.repeat(200_000)}\\u12"]`,
  `["${'x'.repeat(200_000)}\n"]`,
  'x'.repeat(200_000),
  ' '.repeat(200_000),
])('invalid JSON is also refused when it is parsed in pieces: case %#', async text => {
  expect(parseJson(text)).toBeUndefined()
  expect(await parseJsonPieces(inPieces(text))).toBeUndefined()
})
