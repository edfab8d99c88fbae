import { expect, test } from 'vitest'
import { diffOf } from './diff'

test.each([
  ['a new file', '', 'um\ndois\n', '+um\n+dois'],
  ['a line between others', 'a\num\nb', 'a\ndois\nb', ' a\n-um\n+dois\n b'],
  ['a line that comes once more', 'a\na', 'a\na\na', ' a\n a\n+a'],
  [
    'a line far down',
    '1\n2\n3\n4\na\n5\n6\n7\n8',
    '1\n2\n3\n4\nb\n5\n6\n7\n8',
    '@@ … @@\n 2\n 3\n 4\n-a\n+b\n 5\n 6\n 7',
  ],
  ['a line between others with the line ends of Windows', 'a\r\num\r\nb\r\n', 'a\ndois\nb\n', ' a\n-um\n+dois\n b'],
  ['deleted lines', 'a\nb', '', '-a\n-b'],
  [
    'two changes far from each other',
    'a\n1\n2\n3\n4\n5\n6\n7\nb\n',
    'A\n1\n2\n3\n4\n5\n6\n7\n',
    '-a\n+A\n 1\n 2\n 3\n@@ … @@\n 5\n 6\n 7\n-b',
  ],
  [
    'changes around lines that are all the same',
    `a\n${'}\n'.repeat(400)}b\n`,
    `A\n${'}\n'.repeat(400)}B\n`,
    '-a\n+A\n }\n }\n }\n@@ … @@\n }\n }\n }\n-b\n+B',
  ],
])('the diff shows %s', (_, before, after, change) => expect(diffOf(before, after)).toBe(change))
