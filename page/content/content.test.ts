import { expect, test } from 'vitest'
import { type Content, contentOf, processAIContent, withoutOpenMarks } from './content'
import { blockHtml } from './markdown'

const seen = (text: string) => processAIContent(text)
const count = (html: string, look: string) => html.split(`class="${look}`).length - 1

const F = '```'

test.each<[string, string, Record<string, number>]>([
  ['options between prose', 'Antes [[OPCOES]]\n- A\n- B\n[[/OPCOES]] depois', { 'md-p': 2, 'sel-list-item': 2 }],
  ['a summary still without its end', 'Oi\n\n[[RESUMO]]Entreguei X', { 'md-p': 2, 'resumo-block': 0 }],
  ['a summary in any letter case', '[[resumo]]x[[/RESUMO]]', { 'resumo-block': 1 }],
  ['a marker with blanks is text', '[[ RESUMO ]]x[[/RESUMO]]', { 'resumo-block': 0, 'md-p': 1 }],
  ['options that are all blank', '[[OPCOES]]\n \n\n[[/OPCOES]]', { 'sel-list': 0 }],
  ['options with other marks', '[[OPCOES]]\n1) Primeira\n• Segunda\n[[/OPCOES]]', { 'sel-list-item': 2 }],
  ['an open fence with a language', `Veja\n${F}js\nlet a`, { 'md-p': 1, 'code-block-wrapper': 1 }],
  ['a language that nobody knows', `${F}constructor\na\n${F}`, { 'code-block-wrapper': 1 }],
  ['an open bare fence', `Veja\n${F}\nprosa`, { 'md-p': 1, 'code-block-wrapper': 0 }],
  ['backticks around words are no fence', `${F}js x${F}\nlet a`, { 'code-block-wrapper': 0 }],
  ['HTML beside a fence', `${F}js\na\n${F}\n<div><p>a</p><p>b</p></div>`, { 'code-block-wrapper': 1, 'md-p': 1 }],
  ['HTML without any fence', 'Antes\n<div><p>a</p><p>b</p></div>\nDepois', { 'code-block-wrapper': 1, 'md-p': 2 }],
  ['too little HTML', '<p>a</p><span>b</span>', { 'code-block-wrapper': 0, 'md-p': 1 }],
  [
    'prose that only names tags',
    `${'Muita prosa sobre a página. '.repeat(9)} Use <div> , <p> e <span> , feche com </div>.`,
    { 'code-block-wrapper': 0, 'md-p': 1 },
  ],
  ['a whole page', 'Ei\n<!DOCTYPE html><html><body>a</body></html> fim', { 'code-block-wrapper': 1, 'md-p': 2 }],
])('a reply is drawn as the right blocks: %s', (_, text, expected) => {
  const html = seen(text)
  expect(Object.fromEntries(Object.keys(expected).map(look => [look, count(html, look)]))).toEqual(expected)
})

test.each([
  ['c#', `${F}c#`, 'c#'],
  ['a title', `${F}ts title="a.ts"`, 'ts'],
  ['lines to mark', `${F}js{1,3}`, 'js'],
  ['a path', `${F}py:src/a.py`, 'py'],
])('code under a fence with %s ends where it should', (_, fence, lang) => {
  const html = seen(`${fence}\na\n${F}\ndepois`)
  expect(html).toContain(`data-lang="${lang}"`)
  expect(html).toMatch(/<p class="md-p" dir="auto">depois<\/p>$/)
})

test('code blocks in the items of a list are found, and the numbers go on after them', () => {
  const html = seen(
    `1. Instale:\n   ${F}sh\n   npm i\n     x\n   ${F}\n2. Rode:\n   ${F}\n   npm start\n   ${F}\n3. ${F}sh\n   fim\n   ${F}`,
  )
  expect([...html.matchAll(/<div>(.*?)<\/div><\/div>/gs)].map(([, code]) => code)).toEqual([
    'npm i\n  x',
    'npm start',
    'fim',
  ])
  expect(html).toContain('start="2"><li>Rode:</li>')
  expect(html).not.toContain(F)
})

test('the columns of a table in plain text stay below their names', () => {
  expect(seen(`${F}\n\n      Jan  Fev\nSul   1    2\n\n${F}`)).toContain('<div>      Jan  Fev\nSul   1    2</div>')
})

test('a Markdown document keeps the code blocks and drawings inside it', () => {
  const html = seen(`${F}markdown\n# Guia\n${F}js\na\n${F}\n${F}\n┌─┐\n${F}\nfim\n${F}\nfora`)
  expect(count(html, 'code-block-wrapper')).toBe(1)
  expect(html).toContain('<span class="md-dl-name">guia.md</span>')
  expect(html).toContain('<p class="md-p" dir="auto">fora</p>')
  expect(html).toContain(`data-text="# Guia\n${F}js\na\n${F}\n${F}\n┌─┐\n${F}\nfim"`)
})

test('the documents of a reply get different file names', () => {
  const names = [
    ...seen(
      ['# Guia', '# Guia', '## só parte', '**Plano do Ano!**', `# ${'a b'.repeat(40)}`]
        .map(title => `${F}md\n${title}\ntexto\n${F}`)
        .join('\n'),
    ).matchAll(/md-dl-name">([^<]*)/g),
  ].map(([, name]) => name)
  expect(names.slice(0, 4)).toEqual(['guia.md', 'guia-2.md', 'documento-3.md', 'plano-do-ano.md'])
  expect(names[4]).toHaveLength(63)
})

test.each([
  '<img src=x onerror=alert(1)>',
  '[a](javascript:alert(1)) [b](data:text/html,x) [c](HTTP://x)',
  '`<b>` **<i>** | <u> |\n|-|\n| <script> |',
  '[x](https://a.b/"onmouseover="alert(1))',
  `${F}html"><img src=x>\n<img src=x>\n${F}`,
  `${F}html\n</div><img src=x onerror=alert(1)>\n${F}`,
  '[[OPCOES]]\n- "><img src=x>\n[[/OPCOES]][[RESUMO]]<img src=x>[[/RESUMO]]',
  `${F}md\n# "><img src=x>\n${F}`,
])('no text of a model becomes markup: %s', text => {
  const html = seen(text)
  expect(html).not.toMatch(/<(?:img|script|u|a)\b(?! href="https:\/\/a\.b\/&quot;)/)
  expect(html).not.toMatch(/"onmouse|href="(?!https)/)
})

/** Texts that together use every rule. The test cuts them anywhere. */
const PIECES = [
  'Um parágrafo com **negrito**, `código` e [um endereço](https://exemplo.com/a).\nSegunda linha\n',
  '\n',
  '# Título\n',
  '- um\n- dois\n  - parte\n- [ ] aberto\n- [x] feito\n',
  '1. um\n2. dois\n',
  '| a | b |\n|:-|-:|\n| 1 | 2 |\n| 3 | 4 |\n',
  '> citação\n> segunda\n',
  '---\n',
  `${F}js\nconst a = \`1\n2\`\n/* nota\n\n${'linha()\n'.repeat(90)} */\n${F}\n`,
  `${F}\nsolto\n`,
  `1. um\n   ${F}c#\n   x\n   ${F}\n\n   - dois\n2. três\n`,
  `${F}markdown\n# Guia\n${F}py\nx\n${F}\nfim\n${F}\n`,
  '[[OPCOES]]\n- A\n- B\n[[/OPCOES]]\n',
  '[[RESUMO]]Entreguei.[[/RESUMO]]\n',
  '[[RESUMO]]sem fim\n',
  '<div><p>a</p><p>b</p><table></table></div>\n',
]

test('a text that arrives in pieces gives the same markup as the whole text', () => {
  let seed = 7
  const random = (below: number) => {
    seed = (seed * 48271) % 2147483647
    return seed % below
  }
  for (let round = 0; round < 300; round++) {
    const text = Array.from({ length: 2 + random(9) }, () => PIECES[random(PIECES.length)]).join('')
    let content: Content | undefined
    for (let end = 0; end < text.length; ) {
      end = Math.min(text.length, end + 1 + random(round % 3 ? 40 : 400))
      content = contentOf(text.slice(0, end), content)
      expect(content.blocks.map(blockHtml).join('')).toBe(processAIContent(text.slice(0, end)))
    }
  }
})

test.each([
  ['São **dois ca', 'São '],
  ['São **dois canais*', 'São '],
  ['São **dois** canais **e', 'São **dois** canais '],
  ['**a\nb', '**a\nb'],
  [`2 ** ${'3 '.repeat(50)}`, `2 ** ${'3 '.repeat(50)}`],
  ['Veja:\n| a | b', 'Veja:\n'],
  ['| a | b |\n| ', ''],
  ['| a | b |\n|-', '| a | b |\n|-'],
  ['| a |\n|-|\n| 1', '| a |\n|-|\n| 1'],
])('while a text grows, %j is shown as %j', (text, shown) => expect(withoutOpenMarks(text)).toBe(shown))
