import { existsSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newProject } from '../../fixture'
import { applyChanges, type KnownFiles, rememberRead } from '../file-changes'
import { planPatch } from './patch'

const TEXT = 'a {\n  um\n  fim\n}\n\nb {\n  um\n  fim\n}\n'

test.each<[string, string[], string | RegExp]>([
  ['below the line that it names', ['@@ b {', '-  um', '+  dois'], TEXT.replace(/um(?=\n.*\n}\n$)/, 'dois')],
  ['with the indentation of the file', ['@@ b {', '-um', '+dois', ' fim'], TEXT.replace(/um(?=\n.*\n}\n$)/, 'dois')],
  ['with blank lines that lost their sign', [' }', '', '-b {', '+c {', '', '@@'], TEXT.replace('b', 'c')],
  ['at the end, where it names nothing', ['@@', '+c'], `${TEXT}c\n`],
  ['at the end, where it says so', [' }', '+c', '*** End of File'], `${TEXT}c\n`],
  ['twice', [' a {', '-  um', '*** Update File: a.txt', '-b {', '+c {'], TEXT.replace('  um\n', '').replace('b', 'c')],
  ['where two places match', ['-  um', '+  dois'], /aparece 2 vezes/],
  ['where somebody has changed it', [' a {', '-  dois'], /Trecho não encontrado em a\.txt — releia/],
  ['over another file', ['*** Add File: b.txt', '+novo'], /b\.txt já existe/],
  ['over another file by a new name', ['*** Move to: b.txt', '-a {', '+c {'], /b\.txt já existe/],
])('a patch changes a file, or fails if its place is unclear or taken: %s', async (_, lines, result) => {
  const { project } = newProject({ 'a.txt': TEXT, 'b.txt': '' })
  const patch = ['*** Begin Patch', '*** Update File: a.txt', ...lines, '*** End Patch'].join('\n')
  const made = planPatch(patch)(project).then(changes => changes.at(-1)!.after)
  if (typeof result === 'string') expect(await made).toBe(result)
  else await expect(made).rejects.toThrow(result)
})

test('a patch can’t move two files to the same path', async () => {
  const { project } = newProject({ 'a.txt': 'um', 'b.txt': 'dois' })
  const moves = ['a', 'b'].flatMap(name => [`*** Update File: ${name}.txt`, '*** Move to: c.txt'])
  await expect(applyChanges(project, new Map(), planPatch(moves.join('\n')))).rejects.toThrow(
    /c\.txt já existe.*feito: a\.txt/,
  )
  expect(['b', 'c'].map(name => readFileSync(join(project, `${name}.txt`), 'utf8'))).toEqual(['dois', 'um'])
})

test.each(['*** Delete File: b.txt', '*** Update File: b.txt\n*** Move to: c.txt'])(
  'a patch can’t delete or move a link: %j',
  async patch => {
    const { project } = newProject({ 'a.txt': 'um' })
    symlinkSync('a.txt', join(project, 'b.txt'))
    await expect(applyChanges(project, new Map(), planPatch(patch))).rejects.toThrow('b.txt é um link')
    expect(readFileSync(join(project, 'a.txt'), 'utf8')).toBe('um')
  },
)

test.each([
  ['all', TEXT, 'a.txt'],
  ['a part', 'b {', 'a.txt'],
  ['a part', 'b {', 'c.txt'],
])('a file of which the agent has read %s can’t be deleted after a change: %j, %s', async (_, shown, name) => {
  const { project } = newProject({ 'a.txt': TEXT })
  const known: KnownFiles = new Map()
  const patch = (text: string) => applyChanges(project, known, planPatch(text))
  const place = join(project, name)
  await rememberRead(project, known, 'a.txt', shown)
  writeFileSync(join(project, 'a.txt'), `${TEXT}da pessoa`)
  if (name !== 'a.txt') await patch(`*** Update File: a.txt\n*** Move to: ${name}`)
  await expect(patch(`*** Delete File: ${name}`)).rejects.toThrow('não é como você o leu')
  expect(readFileSync(place, 'utf8')).toBe(`${TEXT}da pessoa`)
  await rememberRead(project, known, name, `${shown}da pessoa`)
  await patch(`*** Update File: ${name}\n-b {\n+c {`)
  await patch(`*** Delete File: ${name}`)
  expect(existsSync(place)).toBe(false)
})
