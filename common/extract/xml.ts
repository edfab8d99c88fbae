import type { Reading } from './document'
import { newParser } from './markup'

type Pieces = AsyncIterable<string> | Iterable<string>

export interface XmlHandlers {
  /** Names come without their prefix, which each program chooses for itself. */
  open?(name: string, attributes: Record<string, string>): void
  text?(text: string): void
  close?(name: string): void
  /** True when nothing more is needed: the rest isn't read. */
  enough?(): boolean
}

const local = (name: string) => name.slice(name.indexOf(':') + 1)

/** Walks through an XML document that may be larger than what one wants to hold. */
export const walkXml = async (pieces: Pieces, { open, text, close, enough }: XmlHandlers) => {
  const parser = newParser(
    {
      onopentag: (name, attributes) => open?.(local(name), attributes),
      ontext: text,
      onclosetag: name => close?.(local(name)),
    },
    true,
  )
  for await (const piece of pieces) {
    parser.write(piece)
    if (enough?.()) return
  }
  parser.end()
}

/** Deeper elements are indented no further, so that the text grows with the document alone. */
const DEEPEST = 40

/** A document as an indented tree. */
export const readXML = (source: string): Reading => {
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
        // A closed element that nothing stands in may be <one/>; any other needs its end.
        if (implied && !empty) broken = true
        empty = false
        flush()
        depth--
      },
    },
    true,
  )
  parser.end(source)
  return { text: broken || !lines.length ? source : lines.join('\n') }
}
