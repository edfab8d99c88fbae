import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { NO_SERVERS } from '../../fixture'
import { newSession } from '../session'
import { newSettings } from '../settings'
import { toolsFor } from '.'
import type { ToolContext } from './tool'

const home = realpathSync(mkdtempSync(join(tmpdir(), 'velmora-ferramentas-')))
afterAll(() => rmSync(home, { recursive: true, force: true }))
const project = join(home, 'projeto')
const files: Record<string, string | Buffer> = {
  'a.txt': 'um\ndois\ntrês\ndois\n',
  'windows.txt': '\ufeffolá\r\nmundo\r\n',
  'latin.txt': Buffer.from('ação', 'latin1'),
  'foto.png': Buffer.from([137, 80, 78, 71, 0, 13]),
  'grande.log': `um${'\n'.repeat(5_000_000)}`,
  'longo.txt': 'x\n'.repeat(5000),
  'src/b.ts': 'const Dois = 2\n',
  'node_modules/p/c.js': 'dois',
  '../segredo.txt': 'dois',
  ...Object.fromEntries(Array.from({ length: 200 }, (_, at) => [`muitos/${'x'.repeat(240)}${100 + at}`, ''])),
}
for (const [name, content] of Object.entries(files)) {
  mkdirSync(join(project, name, '..'), { recursive: true })
  writeFileSync(join(project, name), content)
}
symlinkSync(home, join(project, 'fora'))
symlinkSync(join(home, 'nada.txt'), join(project, 'solto'))

const settings = newSettings()
const tools = toolsFor(settings, NO_SERVERS, false)
const session = newSession(project, 'm')
const run = async (name: string, given: object) => {
  const context = { session, settings, signal: new AbortController().signal } as ToolContext
  try {
    const result = await tools.get(name)!.run({ ...given }, context)
    return typeof result === 'string' ? result : result.text
  } catch (error) {
    return `! ${(error as Error).message}`
  }
}
const read = (name: string) => readFileSync(join(project, name), 'utf8')

test.each<[string, object, string | RegExp]>([
  ['read_file', { filePath: 'src/b.ts' }, 'const Dois = 2\n'],
  ['read_file', { filePath: join(project, 'src/b.ts') }, 'const Dois = 2\n'],
  ['read_file', { filePath: 'longo.txt' }, /^(x\n){4000}\[\.\.\. arquivo truncado em 4000 linhas \.\.\.\]$/],
  ['read_file', { filePath: 'foto.png' }, '! foto.png não é um arquivo de texto.'],
  ['read_file', { filePath: '../segredo.txt' }, '! Caminho fora da pasta do projeto: ../segredo.txt'],
  ['read_file', { filePath: 'fora/segredo.txt' }, '! Caminho fora da pasta do projeto: fora/segredo.txt'],
  ['write_file', { filePath: 'fora/novo.txt', content: '' }, /^! Caminho fora/],
  // The link is broken: writing to it would create a file outside.
  ['write_file', { filePath: 'solto', content: '' }, /^! Caminho fora/],
  ['write_file', { filePath: 'nova/pasta/c.txt', content: 'olá' }, 'OK: nova/pasta/c.txt escrito (3 caracteres).'],
  ['edit_file', { filePath: 'a.txt', oldText: 'dois', newText: '2' }, /^! Trecho aparece 2 vezes em a\.txt/],
  ['edit_file', { filePath: 'a.txt', oldText: 'quatro', newText: '4' }, /^! Trecho não encontrado em a\.txt/],
  ['edit_file', { filePath: 'latin.txt', oldText: 'a', newText: 'b' }, /^! latin.txt não é um texto em UTF-8/],
  ['edit_file', { filePath: 'grande.log', oldText: 'um', newText: 'b' }, /^! grande.log tem mais de 4 MB/],
  ['list_dir', {}, /^(?!.*node_modules).*src\/$/ms],
  ['list_dir', { path: 'src' }, 'src/b.ts'],
  ['list_dir', { path: 'muitos' }, /^(muitos\/x{240}\d{3}\n){159}\[lista truncada: 159 de 200 itens\]$/],
  [
    'search_files',
    { pattern: 'DOIS' },
    /^(?=.*a\.txt:2: dois)(?=.*a\.txt:4: dois)(?=.*src\/b\.ts:1: const Dois = 2)(?!.*(c\.js|segredo))/s,
  ],
  ['search_files', { pattern: 'dois', path: 'src' }, 'src/b.ts:1: const Dois = 2'],
  ['search_files', { pattern: 'cinco' }, 'Nenhuma ocorrência de "cinco".'],
  [
    'search_files',
    { pattern: 'x', path: 'longo.txt' },
    /^(longo\.txt:\d+: x\n){200}\[busca limitada a 200 ocorrências\]$/,
  ],
  ['run_command', { command: 'pwd; echo ops >&2; exit 3' }, `exit code 3\n${project}\n\n[stderr]\nops`],
  ['run_command', { command: 'true' }, 'exit code 0\n(sem saída)'],
  [
    'run_command',
    { command: 'seq 2500000; echo um teste falhou >&2; exit 1' },
    /^exit code 1\n1\n2\n[\d\n]{19900,}\[saída truncada\]\n[\d\n]{19900,}\n2500000\n\n\[stderr\]\num teste falhou$/,
  ],
])('%s %j', async (name, given, result) => {
  expect(await run(name, given)).toEqual(typeof result === 'string' ? result : expect.stringMatching(result))
})

test('an edit inserts its text unchanged, but with the line ends and the byte order mark of the file', async () => {
  await run('edit_file', { filePath: 'a.txt', oldText: 'três\ndois', newText: "$& $` $' $$" })
  expect(read('a.txt')).toBe("um\ndois\n$& $` $' $$\n")
  await run('edit_file', { filePath: 'windows.txt', oldText: 'olá\nmundo', newText: 'oi\nmundo\nnovo' })
  expect(read('windows.txt')).toBe('\ufeffoi\r\nmundo\r\nnovo\r\n')
  await run('edit_file', { filePath: 'windows.txt', oldText: 'oi', newText: 'oi\nolá' })
  expect(read('windows.txt')).toBe('\ufeffoi\r\nolá\r\nmundo\r\nnovo\r\n')
  await run('read_file', { filePath: 'windows.txt' })
  await run('write_file', { filePath: 'windows.txt', content: 'tudo\nnovo\n' })
  expect(read('windows.txt')).toBe('\ufefftudo\r\nnovo\r\n')
})

test('an edit finds its piece even if the model forgot blanks, and keeps the indentation of the file', async () => {
  const content = 'def f():\n    if a:  \n\n        b()\n    c()\n'
  await run('write_file', { filePath: 'f.py', content })
  await run('edit_file', { filePath: 'f.py', oldText: 'if a:\n\n    b()\n', newText: 'if a:\n    d()\n\n' })
  expect(read('f.py')).toBe('def f():\n    if a:\n        d()\n\n    c()\n')
  // Here the forgotten indentation isn't the same in all lines.
  const result = await run('edit_file', { filePath: 'f.py', oldText: 'if a:\nd()', newText: 'x' })
  expect(result).toContain('Trecho não encontrado')
})

test('a command ends with its children at its timeout', async () => {
  settings.plugins.config.shellTimeout = 1
  const result = await run('run_command', {
    command: 'echo começou; (until [ -e já ]; do sleep 0.1; done; touch tarde.txt) & sleep 60',
  })
  expect(result).toBe('exit code 1\ncomeçou\n\n[comando estourou o tempo de 5s e foi encerrado]')
  await run('write_file', { filePath: 'já', content: '' })
  await new Promise(done => setTimeout(done, 1000))
  expect(await run('read_file', { filePath: 'tarde.txt' })).toMatch(/^! ENOENT/)
})

test('servers with too many tools or too long descriptions don’t push out the engine’s own tools', () => {
  const schema = { type: 'object', properties: { a: { type: 'string', description: 'x'.repeat(50_000) } } }
  const all = Array.from({ length: 500 }, (_, at) => ({ nome: `t${at}`, descricao: '', schema: { ...schema } }))
  const resumo = () => [{ nome: 'grande', id: 'g', enabled: true, status: 'online' as const, tools: all }]
  const offered = [...toolsFor(settings, { ...NO_SERVERS, resumo }, false).values()]
  // Model APIs refuse a request with more tools or longer descriptions.
  expect(offered).toHaveLength(128)
  expect(offered.map(({ name }) => name)).toContain('run_command')
  expect(JSON.stringify(offered).length).toBeLessThan(300_000)
})
