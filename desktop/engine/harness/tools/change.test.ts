import { expect, test } from 'vitest'
import { changeOf } from './change'

test.each([
  ['a new file', '', 'um\ndois\n', '+um\n+dois'],
  ['a line between others', 'a\num\nb', 'a\ndois\nb', ' a\n-um\n+dois\n b'],
  ['a line that comes once more', 'a\na', 'a\na\na', ' a\n a\n+a'],
  ['what goes', 'a\nb', '', '-a\n-b'],
])('%s', (_, before, after, change) => expect(changeOf(before, after)).toBe(change))
