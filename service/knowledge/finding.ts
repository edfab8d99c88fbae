import { isUsual } from '../language'
import type { Store } from '../store'
import { nearbyWords, termOf, topicsOf, wordsOf } from '../words'
import { BEFORE, judge } from './chance'
import { countPassages, likeliest, type Readable, rank } from './ranking'
import { rangeOf } from './tables'

/** A passage that was found for a question, with its document. */
export interface Found extends Readable {
  id: number
  base: number
  doc: number
  /** When the document was added, in ms. */
  date: number
}

/** Whether any document of any account has the word, or another form of it. */
const isKnown = async (store: Store, word: string) => {
  const { rows } = await store.execute('select 1 from passage_words where passage_words match ? limit 1', [
    termOf(word),
  ])
  return rows.length > 0
}

/** Corrects a typing error: a word that no document has is replaced by the most frequent similar one. */
const meant = async (store: Store, word: string) => {
  const near = nearbyWords(word)
  if (!near.length || isUsual(word) || (await isKnown(store, word))) return word
  const { rows } = await store.execute(
    `select term from known_words where term in (${near.map(() => '?').join()}) order by doc desc limit 1`,
    near,
  )
  return rows.length ? rows[0].term : word
}

/** The most typing errors that are corrected in a question: each takes a few milliseconds. */
const MOST_SLIPS = 3

/** The topics of a question, with typing errors corrected. */
const topicsFor = async (store: Store, question: string): Promise<string[]> => {
  const topics = new Set<string>()
  let slips = 0
  for (const word of topicsOf(question)) {
    const right = slips < MOST_SLIPS ? await meant(store, word) : word
    if (right !== word) slips++
    topics.add(right)
  }
  return [...topics]
}

/** The most passages that a search returns. */
const MOST = 12
/** Passages below this share of the best score are chance finds, and dropped. */
const WORTH = 0.5

const FOUND = `select p.id, p.base, d.id as doc, d.name, d.date, p.heads, p.text, p.words from passages p
  join knowledge_docs d on d.id = p.doc where d.ready and`

/** The passages that match the words best, the best first. `words` has the weight of each word. */
const search = async (store: Store, bases: number[], words: Map<string, number>): Promise<Found[]> => {
  const { all, having } = await countPassages(store, bases, [...words.keys()].map(termOf))
  const sought = [...words]
    .map(([word, counts], at) => ({
      word,
      worth: counts * Math.log(1 + (all - having[at] + 0.5) / (having[at] + 0.5)),
    }))
    .filter((_, at) => having[at])
  if (!sought.length) return []
  const ids = await likeliest(store, bases, sought, MOST)
  const { rows } = await store.execute(`${FOUND} p.id in (${ids.map(() => '?').join()})`, ids)
  const ranked = rank<Found>(rows, sought)
  return ranked
    .slice(0, MOST)
    .filter(({ worth }) => worth >= ranked[0].worth * WORTH)
    .map(({ passage }) => passage)
}

/**
 * The passages that say most about the last question, the best first. The questions before it are needed for one like "and in
 * winter?".
 */
export const findPassages = async (store: Store, bases: number[], questions: string[]): Promise<Found[]> => {
  const last = questions.at(-1) ?? ''
  const own = await topicsFor(store, last)
  const before = [...new Set(questions.slice(0, -1).flatMap(topicsOf))].filter(word => !own.includes(word))
  if (!(before.length + own.length) || !bases.length) return []
  const counts = (words: string[], much: number) => words.map((word): [string, number] => [word, much])
  const words = new Map([...counts(wordsOf(last), 1), ...counts(before, BEFORE), ...counts(own, 2)])
  const found = await search(store, bases, words)
  const answers = await judge(store, bases, { questions, own, before })
  // If no passage answers the message, it is probably about something else.
  return found.some(answers) ? found : []
}

/** A base with this many passages is too long to be used as a whole. */
const WHOLE = 40

/** All passages of the bases in order; null if there are too many, or more than `longest` characters. */
export const wholeBases = async (store: Store, bases: number[], longest: number): Promise<Found[] | null> => {
  const all: Found[] = []
  for (const base of bases) {
    const { rows } = await store.execute(`${FOUND} p.id between ? and ? order by p.id limit ${WHOLE}`, rangeOf(base))
    if (rows.length === WHOLE) return null
    all.push(...rows)
  }
  return all.reduce((sum, { text }) => sum + text.length, 0) <= longest ? all : null
}
