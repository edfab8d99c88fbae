import type { ModelMessage } from '../../common/chat'
import { type ConciergeEntry, PASTED, withPictures } from '../../common/concierge'
import { merged } from '../../common/turns'
import { textOf } from '../models/message'

/** How much of a conversation a model is given. */
export interface Room {
  characters: number
  pictures: number
}

/** The files that were pasted into a text, each with its name in front. */
const filesIn = (text: string) => text.split(PASTED).slice(1)
const lengthOf = (texts: string[]) => texts.reduce((sum, { length }) => sum + length, 0)

/** Where the person's last words begin. */
const questionIn = (entries: ConciergeEntry[]) => entries.findLastIndex(({ role }) => role === 'assistant') + 1

/** The characters of what the person said last, with the files that they pasted. */
export const questionLength = (entries: ConciergeEntry[]) => lengthOf(entries.slice(questionIn(entries)).map(textOf))

/** Where what the person said last is too long by itself, each file pasted into it gives up the same share. */
const withShorterFiles = (entries: ConciergeEntry[], characters: number): ConciergeEntry[] => {
  const first = questionIn(entries)
  const texts = entries.slice(first).map(textOf)
  const excess = lengthOf(texts) - characters
  if (excess <= 0) return entries
  const share = Math.max(0, 1 - excess / lengthOf(texts.flatMap(filesIn)))
  const cut = (text: string) => {
    const [own, ...files] = text.split(PASTED)
    return [own, ...files.map(file => `${file.slice(0, file.length * share)}\n[…]\n\n`)].join(PASTED)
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
 * What a model takes of a conversation that may be longer: its oldest pictures are left out first, then its oldest turns. The
 * person's last words always stay, and they have the first one.
 */
export const fitted = (historico: ConciergeEntry[], { characters, pictures }: Room): ModelMessage[] => {
  const turns = merged(withShorterFiles(withPictures(historico, pictures), characters))
  const last = turns.findLastIndex(({ role }) => role === 'user')
  const lengths = turns.map(turn => textOf(turn).length)
  let total = lengths.reduce((sum, length) => sum + length, 0)
  let first = 0
  while (first < last && (total > characters || turns[first].role !== 'user')) total -= lengths[first++]
  return turns.slice(first)
}
