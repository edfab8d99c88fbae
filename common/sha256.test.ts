import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { sha256 } from './sha256'

test('gives the same hash as Node for texts of any length', () => {
  for (let length = 0; length < 200; length++) {
    const text = 'maçã 😀 '.repeat(length).slice(0, length)
    expect(sha256(text), text).toBe(createHash('sha256').update(text).digest('hex'))
  }
})
