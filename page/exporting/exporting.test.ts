import { expect, test } from 'vitest'
import { newMessage } from '../threads/message'
import { vxExportNomeArquivo } from './file-name'
import { conversationRow, vxEhPreview, vxExportCode } from './rows'
import { readSaved } from './saved-conversation'

const F = '```'
const row = (content: string, fields = {}) => conversationRow(newMessage({ role: 'ai', content, ...fields }))

test.each<[string, string, object, RegExp | '']>([
  ['a summary in any letter case is a block', '[[resumo]]Fim[[/RESUMO]]', {}, /class="resumo-block"/],
  ['options are a list', '[[OPCOES]]\n- **A**\n2) B\n[[/OPCOES]]', {}, /vx-opcoes.*<li><b>A<\/b><\/li><li>B<\/li>/],
  ['a marker without an end stays in the text', 'Oi [[RESUMO]] só', {}, /\[\[RESUMO\]\] só/],
  ['steps show whether they are done', '- [ ] Um\n1) [X] Dois', {}, /<li>☐ Um<\/li>.*<li>☑ Dois<\/li>/],
  ['steps in code show whether they are done', `${F}md\n- [ ] Um\n${F}`, {}, /<pre class="code-block">- ☐ Um<\/pre>/],
  ['an empty message is left out', ' ', {}, ''],
  ['a message without text still shows its summary', '', { resumo: 'Fiz' }, /resumo-block/],
  ['a prompt shows who wrote it', 'Oi', { role: 'user' }, /vx-msg user.*Você/],
  ['the name of a guest is shown, as text', 'Oi', { role: 'user', coopName: '<i>Bia' }, /&lt;i&gt;Bia/],
  ['a hidden message is marked', 'Oi', { inactive: true }, /vx-msg ai inactive/],
  ['an unsafe address is no link', 'Oi', { sources: [{ title: 'X', url: 'javascript:alert(1)' }] }, /<li>X<\/li>/],
  ['HTML in an answer stays text', '<img src=x onerror=alert(1)>', {}, /&lt;img/],
])('%s', (_, content, fields, expected) => {
  const html = row(content, fields)
  if (expected) expect(html).toMatch(expected)
  else expect(html).toBe('')
})

test.each([
  ['<p>', 'HTML', true],
  ['a', 'svg', true],
  ['\n  <!DOCTYPE html>', 'text', true],
  ['<div class="a">', 'js', true],
  ['a < b', 'js', false],
  ['<3', 'text', false],
  ['x', 'htmlx', false],
])('%j in %s gets a preview: %s', (code, language, expected) => expect(vxEhPreview(code, language)).toBe(expected))

test('code is exported as it was written, without empty lines around it', () => {
  expect(vxExportCode('\n\n  - [ ] <a>\n', 'md')).toContain('<pre class="code-block">  - [ ] &lt;a&gt;</pre>')
  expect(row(`${F}js\n</pre><script>\n${F}`)).toContain('&lt;/pre&gt;&lt;script&gt;')
})

test.each([
  ['Plano: fase 1/2  (à vista)', 'Plano_fase_12_(à_vista).html'],
  [' ??? ', 'thread.html'],
  ['', 'thread.html'],
])('the thread "%s" is exported as "%s"', (title, name) => expect(vxExportNomeArquivo(title)).toBe(name))

const memory = (json: string) =>
  `<p>texto</p><script type="application/json" id="pendrel-memory">${json}</script></body>`
test.each([
  ['# Título\n1 < 2', '# Título\n1 < 2', []],
  [
    memory(
      '{"tags":["a",3],"messages":[{"role":"user","content":"Oi \\u003c/script>"},{"role":"mcp-widget"},{"role":"ai","content":"Olá"}]}',
    ),
    'Usuário: Oi </script>\n\nAssistente: Olá',
    ['a'],
  ],
  ['Pôr `<script>` no fim. O resto fica.', 'Pôr `<script>` no fim. O resto fica.', []],
  ['<?php $a = ["x" => 2];', '<?php $a = ["x" => 2];', []],
  ['<h1>Loja</h1>\n\nVeja <https://exemplo.com>', '<h1>Loja</h1>\n\nVeja <https://exemplo.com>', []],
  [memory('{"messages":[]}'), '', []],
  [
    memory('{"messages":[{"role":"ai","content":"Oculta","inactive":true},{"role":"ai","content":"Olá"}]}'),
    'Assistente: Olá',
    [],
  ],
  [memory(JSON.stringify({ messages: [], tags: Array(60).fill('a') })), '', Array(50).fill('a')],
])('a saved conversation is read from %j', (file, text, tags) => expect(readSaved(file)).toEqual({ text, tags }))
