import { parseJson } from '../json'
import { type ReadResult, shortened } from './document'

const MAX_TEXT = 20_000

/** Indents JSON without parsing its numbers, since long ones would lose digits. */
const indented = (source: string) => {
  let out = ''
  let length = 0
  let depth = 0
  const add = (piece: string) => {
    length += piece.length
    if (out.length <= MAX_TEXT) out += piece
  }
  const line = () => `\n${'  '.repeat(Math.min(depth, 40))}`
  for (const [token] of source.matchAll(/"(?:[^"\\]+|\\.)*"|[[{]\s*[\]}]|[[\]{},:]|[^\s[\]{},:"]+/g)) {
    if (token === '{' || token === '[') {
      depth++
      add(token + line())
    } else if (token === '}' || token === ']') {
      depth--
      add(line() + token)
    } else if (token === ',') add(token + line())
    else if (token === ':') add(': ')
    else if (token[0] === '"') add(token.includes('\\') ? JSON.stringify(JSON.parse(token)) : token)
    else add(token.replace(/\s+/g, ''))
  }
  return shortened(out, MAX_TEXT, length)
}

export const readJSON = (source: string): ReadResult => {
  const value = parseJson(source)
  if (!value || typeof value !== 'object') return { text: source }
  const size = Array.isArray(value) ? `${value.length} itens` : `${Object.keys(value).length} chaves`
  const { text, reason } = indented(source)
  return { text: `[JSON — ${size}]\n\n${text}`, reason }
}
