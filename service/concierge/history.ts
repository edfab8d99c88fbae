import type { ModelMessage } from '../../common/chat'
import { type ConciergeEntry, withPictures } from '../../common/concierge'
import { textOf } from '../models/message'

/** How much of a conversation a model is given. */
export interface Room {
  characters: number
  pictures: number
}

/** Some models want the two to take turns, and refuse a conversation in which one speaks twice. */
const inTurns = (entries: ConciergeEntry[]) => {
  const turns: ConciergeEntry[] = []
  for (const entry of entries) {
    const last = turns.at(-1)
    if (last?.role !== entry.role) turns.push(entry)
    else if (typeof last.content === 'string' && typeof entry.content === 'string') {
      turns[turns.length - 1] = { ...entry, content: `${last.content}\n\n${entry.content}` }
    } else {
      const parts = [last, entry].flatMap(({ content }) =>
        typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content,
      )
      turns[turns.length - 1] = { ...entry, content: parts }
    }
  }
  return turns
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
