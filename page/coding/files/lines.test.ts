import { expect, test } from 'vitest'
import { linesOf, rawOf } from './lines'

test.each([
  ['', 1],
  ['um\ndois\n', 3],
  ['um\r\ndois\r\n', 3],
  ['\ufeffum\r\ndois', 2],
  // Mixed line endings stay as they are.
  ['um\r\ndois\ntrês\r\n', 4],
  ['um\rdois', 1],
])('%j is written as it was read', (raw, count) => {
  const { lines, ...form } = linesOf(raw)
  expect(lines).toHaveLength(count)
  expect(rawOf(form, lines.join('\n'))).toBe(raw)
})

test('a line that is added ends as the others do', () => {
  const { lines, ...form } = linesOf('um\r\ndois\r\n')
  expect(rawOf(form, ['zero', ...lines].join('\n'))).toBe('zero\r\num\r\ndois\r\n')
})
