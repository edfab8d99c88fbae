import { type Handler, Parser } from 'htmlparser2'
import { Unreadable } from './document'

/** No real document is nested deeper, and the parser slows down with the depth. */
const MAX_DEPTH = 5000

interface Reader extends Partial<Handler> {
  /** Elements to skip, with all their content. */
  skip?: Set<string>
}

/** An XML name without its namespace prefix, which each program chooses itself. */
export const localName = (name: string) => name.slice(name.indexOf(':') + 1)

/** A parser for HTML or XML that fails on documents nested too deeply. */
export const newParser = (
  { skip, onopentagname, onopentag, onattribute, ontext, onclosetag }: Reader,
  xmlMode = false,
  maxDepth = MAX_DEPTH,
) => {
  let depth = 0
  let skipped = 0
  /** Only XML has prefixes; in HTML they are a part of the name. */
  const isSkipped = (name: string) => skip?.has(xmlMode ? localName(name) : name)
  return new Parser(
    {
      onopentagname(name) {
        if (++depth > maxDepth) throw new Unreadable('damaged')
        if (isSkipped(name)) skipped++
        if (!skipped) onopentagname?.(name)
      },
      // Set only if needed: collecting the attributes makes the parser several times slower.
      onopentag:
        onopentag &&
        ((...tag) => {
          if (!skipped) onopentag(...tag)
        }),
      onattribute:
        onattribute &&
        ((...attribute) => {
          if (!skipped) onattribute(...attribute)
        }),
      ontext(text) {
        if (!skipped) ontext?.(text)
      },
      onclosetag(name, isImplied) {
        depth--
        if (isSkipped(name)) skipped--
        else if (!skipped) onclosetag?.(name, isImplied)
      },
    },
    { xmlMode },
  )
}
