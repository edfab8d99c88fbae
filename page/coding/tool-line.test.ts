import { expect, test } from 'vitest'
import { newToolLine } from './tool-line'

test.each([
  ['read_file', { filePath: 'src/a.ts' }, ['Lendo', 'src/a.ts', 'src/a.ts', false]],
  // A Windows path, written in another case than the folder.
  ['edit', { filePath: 'd:\\PROJETOS\\Loja\\src\\Preço.ts' }, ['Editando', 'src/Preço.ts', 'src/Preço.ts', true]],
  ['read', { path: 'D:\\Projetos\\loja\\' }, ['Lendo', '', null, false]],
  [
    'read',
    { path: 'D:/Projetos/loja-velha/a.ts' },
    ['Lendo', 'D:/Projetos/loja-velha/a.ts', 'D:/Projetos/loja-velha/a.ts', false],
  ],
  ['list_dir', { path: 'src' }, ['Listando', 'src', null, false]],
  ['run_command', { command: 'x'.repeat(200) }, ['Rodando', 'x'.repeat(120), null, false]],
  // A deleted file can't be opened.
  ['delete', { filePath: 'src/a.ts' }, ['Apagando', 'src/a.ts', null, false]],
  // Another argument doesn't hide the command.
  ['bash', { filePath: 'README.md', command: 'rm -rf src' }, ['Rodando', 'rm -rf src', null, false]],
  ['bash', { command: `echo oi${' '.repeat(500)}\n; rm \u202ea` }, ['Rodando', 'echo oi ; rm \\u202ea', null, false]],
  ['agenda__create_day', {}, ['agenda__create_day', '', null, true]],
])('the line for %s with %o names the action and its target', (tool, input, [acao, alvo, arquivo, escreve]) => {
  const line = newToolLine({ callID: 'c', tool, title: '', input, args: input }, 'D:\\Projetos\\loja')
  expect(line).toMatchObject({ acao, alvo, arquivo, escreve })
})
