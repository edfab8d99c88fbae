import { escapeHtml } from '../kernel/text'

/** What gets a colour in a family of languages. A comment or string may run to the end and go on in the next piece. */
interface Grammar {
  tokens: RegExp
  words: Set<string>
}

/** An unclosed quote takes the rest of its line, uncoloured: looking for an end at each quote behind it would take too long. */
const UNENDED = /["'][^\n]*/

const grammar = (comment: RegExp, text: RegExp, word: RegExp, words = '', unended = UNENDED): Grammar => ({
  tokens: new RegExp(`(${comment.source})|(${text.source})|(${word.source})|${unended.source}`, 'g'),
  words: new Set(words.split(/\s+/)),
})

const TRIPLE = /"""[\s\S]*?(?:"""|$)|'''[\s\S]*?(?:'''|$)/
const QUOTED = /"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'/
const NAME = /[A-Za-z_$][\w$]*/
const BLOCK = /\/\*[\s\S]*?(?:\*\/|$)/

const SLASHES = new RegExp(`//[^\\n]*|${BLOCK.source}`)
const BRACES_WORDS = `abstract as async await bool boolean break case catch char class const constexpr continue default defer delete do
  double else enum export extends extern false final finally float fn for foreach from func function go if impl
  implements import in instanceof int interface let long loop match mod module mut namespace new nil null nullptr of
  operator override package private protected pub public readonly return self short signed sizeof static string struct
  super switch template this throw throws trait true try type typedef typeof undefined union unsigned use using val var
  virtual void volatile when where while with yield`

const braces = grammar(
  SLASHES,
  new RegExp(`${TRIPLE.source}|${QUOTED.source}|\`(?:\\\\.|[^\`\\\\])*(?:\`|$)`),
  NAME,
  BRACES_WORDS,
)
/** In Rust, a single quote begins a character or a lifetime, which is never closed. */
const rust = grammar(SLASHES, /"(?:\\.|[^"\\])*"|'(?:\\[^'\n]+|[^'\\\n])'/, NAME, BRACES_WORDS, /"[^\n]*/)

const hashes = grammar(
  /(?<![^\s;])#[^\n]*/,
  new RegExp(`${TRIPLE.source}|${QUOTED.source}`),
  NAME,
  `and as assert async await begin break case class continue def del do done elif else elsif end ensure esac except
  export false False fi finally for from function global if import in is lambda local module nil None nonlocal not null
  or pass raise require rescue return self then true True try unless until when while with yield`,
)

const queries = grammar(
  new RegExp(`--[^\\n]*|${BLOCK.source}`),
  QUOTED,
  NAME,
  `add all alter and as asc between by case constraint create default delete desc distinct drop else end exists foreign
  from full group having if in index inner insert into is join key left like limit not null offset on or order outer
  primary references right select set table then union unique update using values view when where with`,
)

const tags = grammar(
  /<!--[\s\S]*?(?:-->|$)/,
  /(?<==)(?:"[^"]*"|'[^']*')/,
  /<\/?[A-Za-z][\w:-]*/,
  '',
  /(?<==)["'][^\n]*/,
)
const styles = grammar(BLOCK, QUOTED, /@[\w-]+|(?<=[{;\s])[\w-]+(?=:\s)/)

const grammars = new Map<string, Grammar>()
for (const [languages, rules] of [
  [
    'js jsx mjs javascript ts tsx typescript json json5 java kotlin kt scala swift c h cpp c++ cs c# csharp go php dart',
    braces,
  ],
  ['rust rs', rust],
  ['py python rb ruby sh bash zsh shell yaml yml toml ini r perl pl dockerfile makefile', hashes],
  ['sql postgresql mysql sqlite', queries],
  ['html xml svg vue svelte', tags],
  ['css scss less', styles],
] as const) {
  for (const language of languages.split(' ')) grammars.set(language, rules)
}

/** The end marks of comments and strings that may span several lines. */
const ENDS: Record<string, string> = { '/*': '*/', '`': '`', '"""': '"""', "'''": "'''", '<!--': '-->' }

const span = (look: string, text: string) => `<span class="${look}">${escapeHtml(text)}</span>`

/**
 * Code as coloured markup. `inside` is the end mark of a comment or string that the piece before left open, or ''. The returned
 * `inside` is the same for the next piece.
 */
export const highlightCode = (code: string, language: string, inside = ''): { html: string; inside: string } => {
  const rules = grammars.get(language.toLowerCase())
  if (!rules) return { html: escapeHtml(code), inside: '' }
  let html = ''
  let done = 0
  if (inside) {
    const end = code.indexOf(inside)
    done = end < 0 ? code.length : end + inside.length
    html = span(inside.length === 2 || inside === '-->' ? 'hl-note' : 'hl-text', code.slice(0, done))
    if (end < 0) return { html, inside }
  }
  rules.tokens.lastIndex = done
  for (let found = rules.tokens.exec(code); found; found = rules.tokens.exec(code)) {
    const [token, note, text, word] = found
    if (!(note || text || word)) continue
    if (word && rules.words.size > 1 && !rules.words.has(rules === queries ? word.toLowerCase() : word)) continue
    html += escapeHtml(code.slice(done, found.index)) + span(note ? 'hl-note' : text ? 'hl-text' : 'hl-word', token)
    done = found.index + token.length
    if (done < code.length) continue
    const start = Object.keys(ENDS).find(mark => token.startsWith(mark))
    if (start && !token.slice(start.length).endsWith(ENDS[start])) return { html, inside: ENDS[start] }
  }
  return { html: html + escapeHtml(code.slice(done)), inside: '' }
}
