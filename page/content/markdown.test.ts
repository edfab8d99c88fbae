import { expect, test } from 'vitest'
import { mdInline, renderMarkdown } from './markdown'

test.each([
  [
    '| a | b |\n|:--|--:|\n| 1 | 2 |',
    /<th style="text-align:start">a<\/th><th style="text-align:right">b<.*<td style="text-align:right">2</,
  ],
  [
    '| op | uso |\n|-|-|\n| `a || b` | um \\| dois |',
    /<tr><td[^>]*><code class="inline-code">a \|\| b<\/code><\/td><td[^>]*>um \| dois<\/td><\/tr>/,
  ],
  ['| a | b |', /^<p class="md-p" dir="auto">\| a \| b \|<\/p>$/],
  ['##### x', /^<p class="md-p" dir="auto">##### x<\/p>$/],
  ['#### x', /^<div class="md-h md-h4" role="heading" aria-level="5" dir="auto">x<\/div>$/],
  ['# ', /^<p class="md-p" dir="auto"># <\/p>$/],
  [
    'antes\n---\ndepois',
    /^<p class="md-p" dir="auto">antes<\/p><hr class="md-hr"><p class="md-p" dir="auto">depois<\/p>$/,
  ],
  ['> citação\n> segunda', /^<blockquote class="md-quote" dir="auto">citação<br>segunda<\/blockquote>$/],
  [
    '1. a\n\n2. b',
    /^<ol class="md-list" dir="auto"><li>a<\/li><\/ol><ol class="md-list" dir="auto" start="2"><li>b<\/li><\/ol>$/,
  ],
  ['1. a\n\n   - b\n   - c', /<\/ol><ul class="md-list md-deep" dir="auto"><li>b<\/li><li>c<\/li><\/ul>$/],
  ['3. a\n7. b\n8. c\n5. d', /start="3"><li>a<\/li><li value="7">b<\/li><li value="8">c<\/li><li value="5">d<\/li>/],
  ['2025. a\n2026. b', /start="2025" style="padding-inline-start:5ch"><li>a<\/li><li>b<\/li>/],
  ['1. a\n5. b\n3. c\n1. d', /<li>a<\/li><li value="5">b<\/li><li value="3">c<\/li><li value="1">d<\/li>/],
  ['1. a\n1. b\n3. c', /<li>a<\/li><li>b<\/li><li>c<\/li>/],
  ['- a\n1. b', /^<ul class="md-list" dir="auto"><li>a<\/li><\/ul><ol class="md-list" dir="auto"><li>b<\/li><\/ol>$/],
  [
    '- a\n   continua',
    /^<ul class="md-list" dir="auto"><li>a<\/li><\/ul><p class="md-p" dir="auto"> {3}continua<\/p>$/,
  ],
  ['- a\n  1) b\n    - [ ] c', /<li>a<ul class="md-list md-sub"><li>b<\/li><li>\[ \] c<\/li><\/ul><\/li>/],
  ['um\ndois\n\ntrês', /^<p class="md-p" dir="auto">um<br>dois<\/p><p class="md-p" dir="auto">três<\/p>$/],
])('prose becomes the right blocks: %j', (text, html) => expect(renderMarkdown(text)).toMatch(html))

test('open items of a checklist become a panel between the lists', () => {
  const text = '- [x] feito\n- [ ] passo 1\n  - parte\n- [ ] passo 2\n- outro'
  const looks = [
    ...renderMarkdown(text).matchAll(/class="(md-list|md-next-panel|md-next-opt|md-next-sub|md-check done)"/g),
  ]
  expect(looks.map(([, look]) => look)).toEqual([
    'md-list',
    'md-check done',
    'md-next-panel',
    'md-next-opt',
    'md-next-sub',
    'md-next-opt',
    'md-list',
  ])
  const still = renderMarkdown(text, true)
  expect(still).toContain('Próximos passos sugeridos:')
  expect(still).not.toMatch(/<button|<input|<svg/)
})

test.each([
  ['*itálico* e ***tudo***', '<i>itálico</i> e <b><i>tudo</i></b>'],
  ['程序，*不是 AI*。', '程序，<i>不是 AI</i>。'],
  ['a*b*c', 'a*b*c'],
  ['2 * 3 e 4 * 5', '2 * 3 e 4 * 5'],
  ['**n** ~~s~~', '<b>n</b> <s>s</s>'],
  [
    '`2**3**4` e `**kwargs`',
    '<code class="inline-code">2&#42;&#42;3&#42;&#42;4</code> e <code class="inline-code">&#42;&#42;kwargs</code>',
  ],
  ['entre 10**3 e 10**6, ou (a+b)**2 e **2**', 'entre 10**3 e 10**6, ou (a+b)**2 e <b>2</b>'],
  ['entre 10**-6 e 10**-3, ou 10**−6 e 10**−3', 'entre 10**-6 e 10**-3, ou 10**−6 e 10**−3'],
  ['0,45*** e 0,30***, -1** (2**), **3***', '0,45*** e 0,30***, -1** (2**), <b>3</b>*'],
  ['*** p<0,01, ** p<0,05, * p<0,1. **Fonte: **eu', '*** p<0,01, ** p<0,05, * p<0,1. <b>Fonte: </b>eu'],
  ['*p<0,1; **p<0,05; ***p<0,01', '*p<0,1; **p<0,05; ***p<0,01'],
  [
    '公司ROE**18%**以上，PE**15倍**。共**3**个，GDP**-5%**',
    '公司ROE<b>18%</b>以上，PE<b>15倍</b>。共<b>3</b>个，GDP<b>-5%</b>',
  ],
  ['**use `x` já**', '<b>use <code class="inline-code">x</code> já</b>'],
  [
    '[a](https://x.y/b) [c](ftp://x)',
    '<a href="https://x.y/b" target="_blank" rel="noopener noreferrer">a</a> [c](ftp://x)',
  ],
  ['[1] [a](http://x)', '[1] <a href="http://x" target="_blank" rel="noopener noreferrer">a</a>'],
  ['[](http://x) [a](http:// x)', '[](http://x) [a](http:// x)'],
  [
    '([a](https://x.y/b_(c_(d))?e=(f)), g)',
    '(<a href="https://x.y/b_(c_(d))?e=(f)" target="_blank" rel="noopener noreferrer">a</a>, g)',
  ],
  ['[a](http://x/(b) (c)', '<a href="http://x/(b" target="_blank" rel="noopener noreferrer">a</a> (c)'],
])('a line is formatted: %s', (text, html) => expect(mdInline(text)).toBe(html))

test.each(['[', '](http', '[a](http://(', '[a](http://b()', '`', '*', '**a', '** ', '~~', '| - ', '<!--'])(
  'a line of nothing but %j does not hang',
  mark => expect(renderMarkdown(mark.repeat(60_000 / mark.length))).toBeTruthy(),
)
