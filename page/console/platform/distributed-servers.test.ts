import { expect, test } from 'vitest'
import { fieldsOf, serverOf, withChanges, withoutServer, withRecipe } from './distributed-servers'

const files = {
  nome: 'arquivos',
  descricao: 'Documentos da empresa',
  url: '',
  command: 'npx',
  args: ['-y', '@empresa/mcp', '/Meus Documentos', '{"a": 1}'],
  env: { CHAVE: 'duas\nlinhas', OUTRA: ' com espaço ' },
}

test('changing one field of a distributed server leaves the others as they were', () => {
  const typed = { ...fieldsOf(files), nome: ' papéis ' }
  expect(serverOf(typed, files)).toEqual({ ...files, nome: 'papéis' })
  expect(serverOf({ ...typed, args: '-y "a b"', env: 'A = 1\nsem valor\n=2' }, files)).toMatchObject({
    args: ['-y', 'a b'],
    env: { A: '1' },
  })
})

test.each([
  [{ nome: '', command: 'npx' }, 'Preencha nome'],
  [{ nome: 'a' }, 'Preencha nome'],
  [{ nome: 'a', command: 'npx', url: 'https://a.com' }, 'Use comando OU'],
  [{ nome: 'a', url: 'http://a.com' }, 'Endereço distribuído'],
])('%o is refused as a server to distribute', (fields, text) => {
  const none = { nome: '', descricao: '', url: '', command: '', args: '', env: '' }
  expect(() => serverOf({ ...none, ...fields })).toThrow(text)
})

test('a recipe replaces the server of the same name, and keeps its position and description', () => {
  const other = { ...files, nome: 'outro' }
  const recipe = [
    { nome: 'arquivos', descricao: '', url: 'https://arquivos.exemplo.com/mcp' },
    { nome: 'novo', descricao: 'Um novo', command: 'uvx', args: ['novo'] },
  ]
  expect(withRecipe([files, other], recipe)).toEqual([
    { ...files, url: 'https://arquivos.exemplo.com/mcp', command: '', args: [], env: {} },
    other,
    { nome: 'novo', descricao: 'Um novo', url: '', command: 'uvx', args: ['novo'], env: {} },
  ])
})

test('of two servers with the same name, the right one is changed or removed', () => {
  const second = { ...files, command: 'uvx' }
  const list = [files, second]
  expect(withChanges(list, structuredClone(second), { ...second, descricao: 'Outros' })).toEqual([
    files,
    { ...second, descricao: 'Outros' },
  ])
  expect(withoutServer(list, structuredClone(second))).toEqual([files])
  // Another window has changed it meanwhile.
  expect(withoutServer([second], files)).toEqual([])
  expect(withChanges([second], files, { ...files, descricao: 'Outros' })).toEqual([{ ...second, descricao: 'Outros' }])
  const args = ['-y', 'outro']
  expect(withChanges([second], files, { ...files, args })).toEqual([{ ...files, args }])
  // Another window has withdrawn it from everybody.
  expect(() => withChanges([], files, { ...files, descricao: 'Outros' })).toThrow('já não é distribuído')
})
