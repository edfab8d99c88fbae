import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { MAX_ENTRIES } from '../common/desktop'
import { writeProjectFile } from './engine/project'
import { newProject } from './fixture'
import type { Question } from './window'
import { newWorkspace } from './workspace'

const pickFolder = async () => null

test('a folder is listed level by level, without ignored folders such as node_modules', async () => {
  const { home, project, folders } = newProject({
    'b/c/d.txt': '12345',
    'a.txt': '',
    '.git/HEAD': '',
    'b/node_modules/x.js': '',
    dist: 'um arquivo',
  })
  symlinkSync(home, join(project, 'volta'))
  const { readTree } = newWorkspace({ ask: async () => true, pickFolder }, folders)
  const names = (await readTree(project)).map(
    ({ path, isDirectory }) => path.slice(project.length) + (isDirectory ? '/' : ''),
  )
  expect(names.slice(0, 4).sort()).toEqual(['/a.txt', '/b/', '/dist', '/volta'])
  expect(names.slice(4)).toEqual(['/b/c/', '/b/c/d.txt'])
  expect((await readTree(project)).at(-1)).toMatchObject({ name: 'd.txt', size: 5 })
  await expect(readTree(home)).rejects.toThrow('não foi escolhida')

  for (let at = 0; at < MAX_ENTRIES; at++) writeFileSync(join(project, `b/c/${at}`), '')
  expect(await readTree(project)).toHaveLength(MAX_ENTRIES + 1)
})

test('files are read as text in any encoding, and only those of a picked folder', async () => {
  const { home, project, folders } = newProject({ 'a.txt': 'ação' })
  writeFileSync(join(project, 'antigo.txt'), Buffer.from('ação e reação', 'latin1'))
  writeFileSync(join(project, 'foto.png'), Buffer.from([137, 80, 78, 71, 0, 0, 0, 13]))
  writeFileSync(join(home, 'segredo'), '')
  const { readFile } = newWorkspace({ ask: async () => true, pickFolder }, folders)
  expect(await readFile(join(project, 'a.txt'))).toMatchObject({ type: 'text', content: 'ação' })
  expect(await readFile(join(project, 'antigo.txt'))).toMatchObject({ type: 'text', content: 'ação e reação' })
  expect(await readFile(join(project, 'foto.png'))).toEqual({ type: 'binary' })
  expect(await readFile(join(project, 'nada'))).toEqual({ type: 'error', error: 'isto não existe mais nesta pasta.' })
  expect(await readFile(join(home, 'segredo'))).toMatchObject({ type: 'error' })
})

test('a file is replaced as a whole, and outside of the picked folders only if the person allows it', async () => {
  const { home, project, folders } = newProject({ 'a.sh': 'velho' })
  const asked: Question[] = []
  let answer = false
  const ask = async (question: Question) => {
    asked.push(question)
    return answer
  }
  const { compareFile, writeFile, createFolder } = newWorkspace({ ask, pickFolder }, folders)
  const mode = statSync(join(project, 'a.sh')).mode | 0o111
  writeFileSync(join(project, 'b.sh'), '', { mode })
  const overwrite = async (path: string) => {
    const seen = await compareFile(path, 'novo')
    return writeFile(path, 'novo', undefined, seen.success ? seen.from : undefined)
  }
  expect(await overwrite(join(project, 'b.sh'))).toMatchObject({ success: true })
  // File systems allow names of 255 bytes.
  const long = join(project, 'nova/pasta', `${'c'.repeat(240)}.txt`)
  expect(await writeFile(long, 'olá')).toMatchObject({ success: true })
  expect(readFileSync(join(project, 'b.sh'), 'utf8')).toBe('novo')
  expect(statSync(join(project, 'b.sh')).mode).toBe(mode)
  expect(readFileSync(long, 'utf8')).toBe('olá')
  chmodSync(join(project, 'a.sh'), 0o444)
  const refusal = { success: false, error: 'este arquivo está protegido contra gravação.' }
  expect(await overwrite(join(project, 'a.sh'))).toEqual(refusal)
  expect(readFileSync(join(project, 'a.sh'), 'utf8')).toBe('velho')
  expect(await writeFile(join(project, 'nova'), '')).toEqual({ success: false, error: 'isto é uma pasta.' })
  expect(readdirSync(project).sort()).toEqual(['a.sh', 'b.sh', 'nova'])
  expect(asked).toEqual([])

  // A link inside the folder gives no access to its target outside.
  mkdirSync(join(home, 'fora'))
  symlinkSync(join(home, 'fora'), join(project, 'atalho'))
  const outside = join(project, 'atalho/x.txt')
  expect(await writeFile(outside, 'x')).toMatchObject({ success: false })
  answer = true
  expect(await writeFile(outside, 'x')).toMatchObject({ success: true })
  expect(asked.map(({ command }) => command)).toEqual([join(home, 'fora/x.txt'), join(home, 'fora/x.txt')])
  expect(readFileSync(join(home, 'fora/x.txt'), 'utf8')).toBe('x')
  expect(await createFolder(join(home, 'outra'))).toMatchObject({ success: false })
})

const latin1 = (text: string) => Buffer.from(text, 'latin1')
const utf16 = (text: string) => Buffer.from(text, 'utf16le')

test.each([
  ['line ends of Windows', 'um\r\ndois\r\n', 'três\n', 'três\r\n'],
  ['a byte order mark', '\ufeffação\n', 'três\n', '\ufefftrês\n'],
  ['Latin-1', latin1('ação\r\n'), 'três…\n', Buffer.concat([latin1('três'), Buffer.of(0x85), latin1('\r\n')])],
  ['Latin-1 without room for the new text', latin1('ação\n'), 'três → 3\n', 'não cabe na codificação'],
  ['UTF-16', utf16('\ufeffação\n'), 'três → 3\n', utf16('\ufefftrês → 3\n')],
  ['UTF-16 with the higher bytes first', utf16('\ufeffação\n').swap16(), 'três\n', utf16('\ufefftrês\n').swap16()],
  ['Chinese characters of two bytes', Buffer.from('c4e3bac3cac0bde7', 'hex'), '你好\n', 'não cabe na codificação'],
  ['a picture', Buffer.of(137, 80, 78, 71, 0, 0, 0, 13), 'três\n', 'é binário'],
  ['more than can be compared', 'x'.repeat(2 ** 20 + 1), 'três\n', 'longo demais'],
])('a new text gets the encoding and line ends of the file, or isn’t written: %s', async (_, old, text, expected) => {
  const { project, folders } = newProject()
  const path = join(project, 'a.txt')
  writeFileSync(path, old)
  const { compareFile, writeFile, readFile } = newWorkspace({ ask: async () => false, pickFolder }, folders)
  const seen = await compareFile(path, text, project)
  if (!seen.success) {
    expect(seen.error).toContain(expected)
    expect(await writeFile(path, text, project)).toEqual(seen)
    return expect(readFileSync(path).equals(Buffer.from(old))).toBe(true)
  }
  const written = await writeFile(path, text, project, seen.from)
  expect(readFileSync(path)).toEqual(Buffer.from(expected as string))
  expect(await readFile(path, project)).toMatchObject({ version: written.success && written.version })
})

test('a file isn’t overwritten if it has changed since the person saw the diff', async () => {
  const { home, project, folders } = newProject({ 'a.txt': 'um\ndois\n' })
  const outside = join(home, 'fora.txt')
  writeFileSync(outside, 'um\n')
  const changes: unknown[] = []
  const ask = async ({ change }: Question) => {
    writeFileSync(outside, 'outro\n')
    return !!changes.push(change)
  }
  const { compareFile, writeFile } = newWorkspace({ ask, pickFolder }, folders)
  const path = join(project, 'a.txt')
  const seen = await compareFile(path, 'um\ntrês\n', project)
  expect(seen).toMatchObject({ change: ' um\n-dois\n+três' })
  writeFileSync(path, 'um\ndois e meio\n')
  const refused = { success: false, error: expect.stringContaining('acaba de mudar') }
  expect(await writeFile(path, 'um\ntrês\n', project, seen.success ? seen.from : '')).toEqual(refused)
  expect(await writeFile(path, 'um\ntrês\n', project)).toEqual(refused)
  expect(readFileSync(path, 'utf8')).toBe('um\ndois e meio\n')
  expect(await writeFile(outside, 'dois\n', project)).toEqual(refused)
  expect(changes).toEqual(['-um\n+dois'])
  expect(readFileSync(outside, 'utf8')).toBe('outro\n')
})

test('a call that names a folder can’t reach other picked folders, not even through a link', async () => {
  const { home, project, folders } = newProject({ 'a.txt': 'olá' })
  const other = join(home, 'outra')
  const secret = join(other, 'segredo.txt')
  mkdirSync(other)
  writeFileSync(secret, 'velho')
  folders.add(other)
  symlinkSync(other, join(project, 'elo'))
  symlinkSync(project, join(home, 'atalho'))
  const asked: Question[] = []
  const ask = async (question: Question) => !asked.push(question)
  const workspace = newWorkspace({ ask, pickFolder }, folders)

  const outside = 'isto fica fora da pasta vinculada.'
  for (const path of [secret, join(project, 'elo/segredo.txt')]) {
    expect(await workspace.readFile(path, project)).toEqual({ type: 'error', error: outside })
    expect(await workspace.writeFile(path, 'novo', project)).toMatchObject({ success: false })
    expect(asked.pop()?.command).toBe(secret)
  }
  expect(await workspace.createFolder(join(project, 'elo/nova'), project)).toEqual({ success: false, error: outside })
  expect(readdirSync(other)).toEqual(['segredo.txt'])
  expect(readFileSync(secret, 'utf8')).toBe('velho')

  // The named folder itself may be a link.
  const linked = join(home, 'atalho')
  expect(await workspace.readFile(join(linked, 'a.txt'), linked)).toMatchObject({ type: 'text', content: 'olá' })
  expect(await workspace.writeFile(join(linked, 'b.txt'), 'novo', linked)).toMatchObject({ success: true })
  expect(asked).toEqual([])
})

test.skipIf(process.platform === 'win32')('pipes that nobody writes to don’t block other files', async () => {
  const { project, folders } = newProject({ 'a.txt': 'olá' })
  const pipes = Array.from({ length: 8 }, (_, at) => join(project, `${at}`))
  execFileSync('mkfifo', pipes)
  const { readFile } = newWorkspace({ ask: async () => false, pickFolder }, folders)
  const read = await Promise.all([...pipes, join(project, 'a.txt')].map(path => readFile(path)))
  expect(read.at(-1)).toMatchObject({ type: 'text', content: 'olá' })
})

test('writing to a renamed folder fails instead of creating it again, for threads and agents', async () => {
  const { project, folders } = newProject()
  const { writeFile } = newWorkspace({ ask: async () => true, pickFolder }, folders)
  renameSync(project, `${project} novo`)
  expect(await writeFile(join(project, 'a.txt'), 'um', project)).toMatchObject({ success: false })
  await expect(async () => writeProjectFile(project, 'a.txt', 'um')).rejects.toThrow('ENOENT')
  expect(existsSync(project)).toBe(false)
})
