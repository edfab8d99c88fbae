import { expect, test } from 'vitest'
import { newProject } from '../fixture'
import { diffOf } from './diff'
import { editResult } from './edit'

const long = 'x'.repeat(1000)

test.each([
  ['a piece within a line', '  return preco\n', 'preco', 'preco * 0.9', '-  return preco\n+  return preco * 0.9'],
  [
    'a piece that begins after the blanks of its line',
    'a {\n  return 1\n}\n',
    'return 1',
    'if (b) return 2\n  return 1',
    '+  if (b) return 2\n   return 1',
  ],
  ['whole lines', 'a\nb\nc\n', 'b\n', 'B\n', '-b\n+B'],
  ['a deleted line', 'a\nb\nc\n', 'b\n', '', '-b\n c'],
  ['the line ends of Windows', '  a = 1\r\nb\r\n', 'a = 1', 'a = 2', '-  a = 1\n+  a = 2'],
  ['a minified file', `${long}a=1${long}`, 'a=1', 'a=2', '-a=1\n+a=2'],
])('the diff of an edit shows whole lines unless too long: %s', async (_, before, oldText, newText, change) => {
  const { project } = newProject({ 'a.ts': before })
  const { old, next } = await editResult(project, { filePath: 'a.ts', oldText, newText })
  expect(diffOf(old, next)).toBe(change)
})
