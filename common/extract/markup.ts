import { type Handler, Parser } from 'htmlparser2'
import { Unreadable } from './document'

/** No real document goes deeper, and the parser's work grows with the depth. */
const MAX_DEPTH = 5000

interface Reader extends Partial<Handler> {
  /** Elements that are passed over, with all that stands in them. */
  skip?: Set<string>
}

/** An XML name without its prefix, which each program chooses for itself. */
export const local = (name: string) => name.slice(name.indexOf(':') + 1)

/** A parser for HTML, or for XML, that a document can't keep busy by its depth. */
export const newParser = (
  { skip, onopentagname, onopentag, ontext, onclosetag }: Reader,
  xmlMode = false,
  maxDepth = MAX_DEPTH,
) => {
  let depth = 0
  let skipped = 0
  /** In a web page, a name with a prefix is another one. */
  const isSkipped = (name: string) => skip?.has(xmlMode ? local(name) : name)
  return new Parser(
    {
      onopentagname(name) {
        if (++depth > maxDepth) throw new Unreadable('damaged')
        if (isSkipped(name)) skipped++
        if (!skipped) onopentagname?.(name)
      },
      // The parser gathers attributes only for who wants them, which takes a multiple of the time.
      onopentag:
        onopentag &&
        ((...tag) => {
          if (!skipped) onopentag(...tag)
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
