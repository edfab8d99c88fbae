import { expect, test } from 'vitest'
import { highlightCode } from './highlight'

const marked = (code: string, language: string, inside?: string) =>
  highlightCode(code, language, inside).html.replace(/<span class="hl-(\w+)">([^<]*)<\/span>/g, '<$1 $2>')

test.each([
  ['ts', `const a = 'b' // c`, "<word const> a = <text 'b'> <note // c>"],
  ['js', '"//" + `a\nb` + x', '<text &quot;//&quot;> + <text `a\nb`> + x'],
  ['py', 'def f(): # é\n  return "#"', '<word def> f(): <note # é>\n  <word return> <text &quot;#&quot;>'],
  ['SQL', 'select * from t -- fim', '<word select> * <word from> t <note -- fim>'],
  ['html', '<p class="a">"b"</p>', '<word &lt;p> class=<text &quot;a&quot;>&gt;&quot;b&quot;<word &lt;/p>&gt;'],
  ['css', 'a { color: red }', 'a { <word color>: red }'],
  ['txt', 'const a', 'const a'],
  [
    'py',
    `"""Soma 'a'\ne b."""\nreturn a`,
    `<text &quot;&quot;&quot;Soma 'a'\ne b.&quot;&quot;&quot;>\n<word return> a`,
  ],
  [
    'rust',
    `fn f<'a>(x: &'a str) -> char { 'x' }`,
    `<word fn> f&lt;'a&gt;(x: &amp;'a str) -&gt; <word char> { <text 'x'> }`,
  ],
  ['c#', 'var a = 1', '<word var> a = 1'],
])('%s code is coloured: %s', (language, code, expected) => expect(marked(code, language)).toBe(expected))

test('a long line of unclosed quotes takes no noticeable time', () => {
  const log = '{\\"a\\":'.repeat(100_000)
  for (const language of ['json', 'css', 'py'])
    expect(marked(`${log}\n"a"`, language)).toMatch(/\n<text &quot;a&quot;>$/)
})

test('a comment that one piece leaves open goes on in the next', () => {
  const { inside } = highlightCode('a /* b', 'c')
  expect(inside).toBe('*/')
  expect(highlightCode('c', 'c', inside)).toEqual({ html: '<span class="hl-note">c</span>', inside })
  expect(marked('c */ int', 'c', inside)).toBe('<note c */> <word int>')
})
