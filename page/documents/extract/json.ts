import { type Reading, shortened } from './document'

const MAX_TEXT = 20_000

/** Written again with indentation, but with its numbers as they stand: long ones lose digits as values. */
const indented = (source: string) => {
  let out = ''
  let depth = 0
  const line = () => `\n${'  '.repeat(Math.min(depth, 40))}`
  for (const [token] of source.matchAll(/"(?:[^"\\]+|\\.)*"|[[{]\s*[\]}]|[[\]{},:]|[^\s[\]{},:"]+/g)) {
    if (token === '{' || token === '[') {
      depth++
      out += token + line()
    } else if (token === '}' || token === ']') {
      depth--
      out += line() + token
    } else if (token === ',') out += token + line()
    else if (token === ':') out += ': '
    else if (token[0] === '"') out += token.includes('\\') ? JSON.stringify(JSON.parse(token)) : token
    else out += token.replace(/\s+/g, '')
  }
  return out
}

export const readJSON = (source: string): Reading => {
  let value: unknown
  try {
    value = JSON.parse(source)
  } catch {
    return { text: source }
  }
  if (!value || typeof value !== 'object') return { text: source }
  const size = Array.isArray(value) ? `${value.length} itens` : `${Object.keys(value).length} chaves`
  const { text, reason } = shortened(indented(source), MAX_TEXT)
  return { text: `[JSON — ${size}]\n\n${text}`, reason }
}
