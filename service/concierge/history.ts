import { mergeSameRoles } from '../../common/alternate-roles'
import type { ModelMessage } from '../../common/chat'
import { type ConciergeEntry, limitPictures, PASTED_FILE_PREFIX } from '../../common/concierge'
import { beginning } from '../../common/text'
import { textOf } from '../models/message'

/** How much of a conversation a model is given. */
export interface HistorySize {
  characters: number
  pictures: number
}

/** The files that were pasted into a text, each with its name in front. */
const filesIn = (text: string) => text.split(PASTED_FILE_PREFIX).slice(1)
const lengthOf = (texts: string[]) => texts.reduce((sum, { length }) => sum + length, 0)

/** The index of the first message after the last answer. */
const questionAt = (entries: ConciergeEntry[]) => entries.findLastIndex(({ role }) => role === 'assistant') + 1

/** The number of characters in the person's last question, with pasted files. */
export const questionLength = (entries: ConciergeEntry[]) => lengthOf(entries.slice(questionAt(entries)).map(textOf))

/** If the last question alone is too long, cuts the same share off each file that was pasted into it. */
const withShorterFiles = (entries: ConciergeEntry[], characters: number): ConciergeEntry[] => {
  const first = questionAt(entries)
  const texts = entries.slice(first).map(textOf)
  const excess = lengthOf(texts) - characters
  if (excess <= 0) return entries
  const share = Math.max(0, 1 - excess / lengthOf(texts.flatMap(filesIn)))
  const cut = (text: string) => {
    const [question, ...files] = text.split(PASTED_FILE_PREFIX)
    return [question, ...files.map(file => `${beginning(file, file.length * share)}\n[…]\n\n`)].join(PASTED_FILE_PREFIX)
  }
  return entries.map((entry, at) => {
    if (at < first) return entry
    if (typeof entry.content === 'string') return { ...entry, content: cut(entry.content) }
    return {
      ...entry,
      content: entry.content.map(part => (part.type === 'text' ? { ...part, text: cut(part.text) } : part)),
    }
  })
}

/**
 * Shortens a conversation to the given limits: first leaves out the oldest pictures, then the oldest turns. The last question
 * always stays, and the first turn is one of the person's.
 */
export const shortenHistory = (historico: ConciergeEntry[], { characters, pictures }: HistorySize): ModelMessage[] => {
  const turns = mergeSameRoles(withShorterFiles(limitPictures(historico, pictures), characters))
  const last = turns.findLastIndex(({ role }) => role === 'user')
  const lengths = turns.map(turn => textOf(turn).length)
  let total = lengths.reduce((sum, length) => sum + length, 0)
  let first = 0
  while (first < last && (total > characters || turns[first].role !== 'user')) total -= lengths[first++]
  return turns.slice(first)
}
