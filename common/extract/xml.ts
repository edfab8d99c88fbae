import { MAX_TEXT, type ReadResult } from './document'
import { localName, newParser } from './markup'

type Pieces = AsyncIterable<string> | Iterable<string>

interface XmlHandlers {
  /** Elements to skip, by their names without prefix. */
  skip?: Set<string>
  open?(name: string, attributes: Record<string, string>): void
  text?(text: string): void
  close?(name: string): void
  /** Return true to stop reading. */
  enough?(): boolean
}

/** Parses an XML document piece by piece, without holding all of it in memory. */
export const walkXml = async (pieces: Pieces, { skip, open, text, close, enough }: XmlHandlers) => {
  const parser = newParser(
    {
      skip,
      onopentag: (name, attributes) => open?.(localName(name), attributes),
      ontext: text,
      onclosetag: name => close?.(localName(name)),
    },
    true,
  )
  for await (const piece of pieces) {
    parser.write(piece)
    if (enough?.()) return
  }
  parser.end()
}

const DOCTYPE = /^<!DOCTYPE[^[>]*(?:\[([\s\S]*?)\]\s*)?>/i
const ENTITY = /<!ENTITY\s+([\w.:-]+)\s+(?:"([^"]*)"|'([^']*)')\s*>/g
const REFERENCE = /<!\[CDATA\[[\s\S]*?(?:\]\]>|$)|&([\w.:-]+);/g

/** Replaces the entities that a document declares. If nested ones would grow too large, all of them stay as they are. */
const withEntities = (source: string) => {
  const start = source.search(/<!DOCTYPE/i)
  const [declared, inside = ''] = (start >= 0 && source.slice(start).match(DOCTYPE)) || []
  if (!declared) return source
  const entities = new Map(
    [...inside.matchAll(ENTITY)].map(([, name, doubleQuoted, singleQuoted]) => [name, doubleQuoted ?? singleQuoted]),
  )
  let text = source.replace(declared, '')
  let room = MAX_TEXT
  for (let depth = 0; entities.size && depth < 10; depth++) {
    let found = false
    const filled = text.replace(REFERENCE, (reference, name) => {
      const value = entities.get(name)
      if (value === undefined || (room -= value.length) < 0) return reference
      found = true
      return value
    })
    if (room < 0) return source.replace(declared, '')
    text = filled
    if (!found) break
  }
  return text
}

/** The deepest indentation, so that the text can't grow faster than the document. */
const DEEPEST = 40

/** Shows a document as an indented tree, or unchanged if it is broken. */
export const readXML = (source: string): ReadResult => {
  const lines: string[] = []
  let depth = 0
  let text = ''
  let broken = false
  let empty = false
  const flush = () => {
    if (text.trim()) lines.push(text.trim())
    text = ''
  }
  const parser = newParser(
    {
      onopentag(name, attributes) {
        flush()
        const list = Object.entries(attributes).map(([key, value]) => `${key}="${value}"`)
        lines.push(`${'  '.repeat(Math.min(depth, DEEPEST))}<${name}${list.length ? ` [${list.join(' ')}]` : ''}>`)
        depth++
        empty = true
      },
      ontext(piece) {
        text += piece
        empty = false
      },
      onclosetag(_, implied) {
        // The parser closes <a/> by itself, like an element whose end is missing. If it has content, its end is missing.
        if (implied && !empty) broken = true
        empty = false
        flush()
        depth--
      },
    },
    true,
  )
  parser.end(withEntities(source))
  return { text: broken || !lines.length ? source : lines.join('\n') }
}
