import { rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newProject } from '../fixture'
import { listFolder, readGuide, readProjectFile, writeProjectFile } from './project'

const { home, project, put } = newProject()

test.each([
  ['ação\r\n', {}],
  ['\ufeffação\n', {}],
  [Buffer.from('ação é útil', 'latin1'), { raw: 'ação é útil', readOnly: 'encoding' }],
  [Buffer.from('\ufeffação', 'utf16le'), { raw: 'ação', readOnly: 'encoding' }],
  [Buffer.from([0x89, 0x50, 0, 0, 0, 13]), { readOnly: 'binary' }],
  ['x'.repeat(101), { raw: 'x'.repeat(100), readOnly: 'cut' }],
])('%j can be written back unchanged, or is read-only', async (content, read) => {
  const place = join(project, 'a.txt')
  writeFileSync(place, content)
  const file = await readProjectFile(project, 'a.txt', 100)
  expect(file).toMatchObject(read)
  if (file.readOnly) return
  await writeProjectFile(project, 'a.txt', file.raw)
  expect((await readProjectFile(project, 'a.txt', 100)).raw).toBe(content)
})

test('a project’s AGENTS.md is read, but not if it is a link to a file outside', async () => {
  expect(await readGuide(project)).toBeUndefined()
  put('AGENTS.md', 'Escreva em português.')
  expect(await readGuide(project)).toBe('Escreva em português.')
  rmSync(join(project, 'AGENTS.md'))
  writeFileSync(join(home, 'chave'), 'segredo')
  symlinkSync('../chave', join(project, 'AGENTS.md'))
  expect(await readGuide(project)).toBeUndefined()
})

test('a link to a folder is listed as a folder only if that is inside the project', async () => {
  put('pacotes/um/a.txt', 'a')
  for (const [name, target] of Object.entries({ dentro: 'um', fora: home, node_modules: 'um' })) {
    symlinkSync(target, join(project, 'pacotes', name))
  }
  const listed = await listFolder(project, 'pacotes')
  expect(Object.fromEntries(listed.map(({ name, type, isLink }) => [name, isLink ? 'link' : type]))).toEqual({
    um: 'directory',
    dentro: 'link',
    fora: 'file',
  })
  expect(await listFolder(project, 'pacotes/dentro')).toMatchObject([{ name: 'a.txt', type: 'file' }])
})
