import { expect, test } from 'vitest'
import { mcpParseJsonConfig, mcpTokenizar } from './recipe'

test('quotes join words only if they open at the beginning of one', () => {
  expect(mcpTokenizar(`-y "C:\\Meus arquivos" 'a b'c it's "" "aberta`)).toEqual([
    ...['-y', 'C:\\Meus arquivos', 'a b', 'c', "it's", '', '"aberta'],
  ])
})

const cloud = (nome: string, url: string, descricao = '') => ({ nome, descricao, url })
const program = (nome: string, command: string, args: string[] = [], env = {}) => ({
  nome,
  descricao: '',
  command,
  args,
  env,
})

test.each([
  [' https://mcp.exemplo.com/mcp ', [cloud('exemplo', 'https://mcp.exemplo.com/mcp')]],
  ['HTTP://www.api.exemplo.com', [cloud('exemplo', 'HTTP://www.api.exemplo.com')]],
  ['http://localhost:8080/mcp', [cloud('localhost', 'http://localhost:8080/mcp')]],
  ['x mcp add --transport http notas https://n.exemplo/mcp', [cloud('notas', 'https://n.exemplo/mcp')]],
  ['x mcp add --scope user -t sse notas https://n.exemplo/mcp', [cloud('notas', 'https://n.exemplo/mcp')]],
  [
    'x mcp add notas --transport http https://n.exemplo/mcp --header "Authorization: Bearer x"',
    [cloud('notas', 'https://n.exemplo/mcp')],
  ],
  ['x mcp add -t http notas \\\n  https://n.exemplo/mcp', [cloud('notas', 'https://n.exemplo/mcp')]],
  ['{"servers":{"a":{"type":"http","url":"https://a.exemplo"}}}', [cloud('a', 'https://a.exemplo')]],
  ['{"mcp":{"servers":{"a":{"url":"https://a.exemplo"}}}}', [cloud('a', 'https://a.exemplo')]],
  ['```json\n{"a":{"url":"https://a.exemplo"}}\n```', [cloud('a', 'https://a.exemplo')]],
  ['```\nx mcp add a -- npx pacote\n```', [program('a', 'npx', ['pacote'])]],
  [
    '"mcpServers": {"a": {"command": "npx", "args": ["-y", "a,]\\",}",\n],},\n},',
    [program('a', 'npx', ['-y', 'a,]",}'])],
  ],
  ['{"servers":{"url":"https://a.exemplo"}}', [cloud('servers', 'https://a.exemplo')]],
  ['x MCP add arquivos -- npx -y pacote', [program('arquivos', 'npx', ['-y', 'pacote'])]],
  ['x mcp add -e CHAVE=a=b arquivos npx --', [program('arquivos', 'npx', ['--'], { CHAVE: 'a=b' })]],
  ['{"command":"npx","args":["-y",1]}', [program('servidor', 'npx', ['-y', '1'])]],
  [
    '{"mcpServers":{" a ":{"url":" https://a.exemplo ","descricao":"A"},"b":{"command":"node","env":{"N":1}}}}',
    [cloud('a', 'https://a.exemplo', 'A'), program('b', 'node', [], { N: '1' })],
  ],
])('a recipe is read: %s', (recipe, entries) => {
  expect(mcpParseJsonConfig(recipe)).toEqual(entries)
})

test.each([
  ['  ', 'cole a receita'],
  ['x mcp add --transport http', 'não tem o nome'],
  ['x mcp add notas', 'faltou o endereço ou o comando'],
  ['x mcp add --transport http notas', 'faltou o endereço https://'],
  ['texto\nmcp add notas https://n.exemplo', 'não reconheci'],
  ['[]', 'esperava um objeto'],
  ['{"mcpServers":{}}', 'nenhum servidor'],
  ['{"a":1}', '"a": configuração inválida'],
  ['{"a":{"command":" "}}', '"a": cada servidor precisa'],
])('%s is refused with a reason', (recipe, words) => {
  expect(() => mcpParseJsonConfig(recipe)).toThrow(words)
})
