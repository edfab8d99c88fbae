import type { ModelMessage } from '../../common/chat'
import { type ConciergeEntry, withPictures } from '../../common/concierge'
import { textOf } from '../models/message'

/** How much of a conversation a model is given. */
export interface Room {
  characters: number
  pictures: number
}

const partsOf = ({ content }: ConciergeEntry) =>
  typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content

/** Some models want the two to take turns, and refuse a conversation in which one speaks twice. */
const inTurns = (entries: ConciergeEntry[]) => {
  const turns: ConciergeEntry[][] = []
  for (const entry of entries) {
    const last = turns.at(-1)
    if (last?.[0].role === entry.role) last.push(entry)
    else turns.push([entry])
  }
  return turns.map((said): ConciergeEntry => {
    const texts = said.flatMap(({ content }) => (typeof content === 'string' ? [content] : []))
    return { role: said[0].role, content: texts.length === said.length ? texts.join('\n\n') : said.flatMap(partsOf) }
  })
}

/**
 * What a model takes of a conversation that may be longer: its oldest pictures are left out first, then its oldest turns. The
 * last question always stays, and the person has the first word.
 */
export const fitted = (historico: ConciergeEntry[], { characters, pictures }: Room): ModelMessage[] => {
  const turns = inTurns(withPictures(historico, pictures))
  const last = turns.findLastIndex(({ role }) => role === 'user')
  const lengths = turns.map(turn => textOf(turn).length)
  let total = lengths.reduce((sum, length) => sum + length, 0)
  let first = 0
  while (first < last && (total > characters || turns[first].role !== 'user')) total -= lengths[first++]
  return turns.slice(first)
}
