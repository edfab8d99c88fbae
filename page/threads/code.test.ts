import { expect, test } from 'vitest'
import { shortHash, threadCode } from './code'
import { wholeThread } from './thread'

test('a code is the beginning of the hash in base 36, filled up to six characters', () => {
  expect(shortHash('abc')).toBe('7AIGAZ')
  expect(shortHash('')).toHaveLength(6)
})

test('two devices give the same code to a thread that they share, and keep one that was given before', () => {
  const here = wholeThread({ id: 1, syncId: 'vx_abc_1' })
  const there = wholeThread({ id: 77, syncId: 'vx_abc_1' })
  expect(threadCode(here)).toBe(threadCode(there))
  const given = threadCode(wholeThread({ id: 2 }))
  const thread = wholeThread({ id: 2, code: given })
  thread.syncId = 'vx_abc_2'
  expect(threadCode(thread)).toBe(given)
})
