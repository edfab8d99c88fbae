import { type Handler, Parser } from 'htmlparser2'
import { Unreadable } from './document'

/** No real document goes deeper, and the parser's work grows with the depth. */
const MAX_DEPTH = 5000

/** A parser for HTML, or for XML, that a document can't keep busy by its depth. */
export const newParser = (handler: Partial<Handler>, xmlMode = false, maxDepth = MAX_DEPTH) => {
  let depth = 0
  return new Parser(
    {
      ...handler,
      onopentagname(name) {
        if (++depth > maxDepth) throw new Unreadable('damaged')
        handler.onopentagname?.(name)
      },
      onclosetag(name, isImplied) {
        depth--
        handler.onclosetag?.(name, isImplied)
      },
    },
    { xmlMode },
  )
}
