import { expect, test } from 'vitest'
import { readDiff } from './read-diff'

const HEAD = 'diff --git a/a.sql b/a.sql\nindex 1..2 100644\n--- a/a.sql\n+++ b/a.sql\n'

test('lines of a file that look like diff syntax are kept as text', () => {
  const diff = `${HEAD}@@ -1,3 +1,3 @@ begin\r\n um\r\n--- dois\n+++ três\n \n\\ No newline at end of file\n@@ -9 +9 @@\n+index x\n`
  expect(readDiff(diff)).toEqual([
    {
      head: '@@ -1,3 +1,3 @@ begin',
      lines: [
        { kind: 'same', text: 'um' },
        { kind: 'deleted', text: '-- dois' },
        { kind: 'added', text: '++ três' },
        { kind: 'same', text: '' },
      ],
    },
    { head: '@@ -9 +9 @@', lines: [{ kind: 'added', text: 'index x' }] },
  ])
})

test('a new file is a single hunk without a header, and a change of permissions alone has no hunk', () => {
  const added = [
    { kind: 'added', text: 'um' },
    { kind: 'added', text: '' },
  ]
  expect(readDiff('--- /dev/null\n+++ b/a\n+um\n+')).toEqual([{ head: '', lines: added }])
  expect(readDiff('diff --git a/a b/a\nold mode 100644\nnew mode 100755\n')).toEqual([])
})
