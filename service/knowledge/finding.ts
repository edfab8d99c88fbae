import { isUsual } from '../language'
import type { Store } from '../store'
import { fold, nearbyWords, termOf, topicsOf, wordsOf } from '../words'
import { judge } from './chance'
import { rangeOf } from './tables'

/** A passage that answers a question, with the document that it stands in. */
export interface Found {
  id: number
  base: number
  doc: number
  name: string
  heads: string
  text: string
  /** What people may ask for it with, as the analysis found it. */
  words: string
}

/** Whether any document of anybody has a word that begins like this one. */
const isKnown = async (store: Store, word: string) => {
  const { rows } = await store.execute({
    sql: 'select 1 from passage_words where passage_words match ? limit 1',
    args: [termOf(word)],
  })
  return rows.length > 0
}

/** A word that nobody ever wrote is a slip: the most usual word beside it is meant. */
const meant = async (store: Store, word: string) => {
  const near = nearbyWords(word)
  if (!near.length || isUsual(word) || (await isKnown(store, word))) return word
  const { rows } = await store.execute({
    sql: `select term from known_words where term in (${near.map(() => '?').join()}) order by doc desc limit 1`,
    args: near,
  })
  return rows.length ? String(rows[0].term) : word
}

/** Slips that are mended in one question: each takes a few milliseconds. */
const MOST_SLIPS = 3

/** What a question is about, without its slips. */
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

/** How many passages are looked at; the budget of an answer takes fewer. */
const MOST = 12
/** Logarithm of how much less likely the other passages may be to answer it. */
const FAR = 4

const FOUND = `select p.id, p.base, d.id as doc, d.name, p.heads, p.text, p.words from passages p
  join knowledge_docs d on d.id = p.doc where d.ready and`

/** The passages in which the index finds most of these terms, in no order. */
const search = async (store: Store, bases: number[], terms: string[]): Promise<Found[]> => {
  const ranked = await store.batch(
    bases.map(base => ({
      sql: `select rowid as id, rank from passage_words where passage_words match ? and rowid between ? and ?
        order by rank limit ${MOST}`,
      args: [terms.join(' OR '), ...rangeOf(base)],
    })),
    'read',
  )
  // The better a passage, the further is its rank below zero.
  const all = ranked.flatMap(({ rows }) => rows as unknown as { id: number; rank: number }[])
  const ids = all
    .sort((a, b) => a.rank - b.rank)
    .slice(0, MOST)
    .map(({ id }) => id)
  const { rows } = await store.execute({ sql: `${FOUND} p.id in (${ids.map(() => '?').join()})`, args: ids })
  return rows as unknown as Found[]
}

/** How a question begins that is about the one before: "and in winter?" */
const GOES_ON = /^[^\p{L}\p{N}]*(?:(?:e|mas|entao|and|but|so|then|y|pero|entonces|а|и|но|тогда) |那)/u

/**
 * The passages of some bases that say most about the last question, the best first. The questions before it say what "and
 * in winter?" is about.
 */
export const findPassages = async (store: Store, bases: number[], questions: string[]): Promise<Found[]> => {
  const last = questions.at(-1) ?? ''
  const own = await topicsFor(store, last)
  // What names several things is about them, unless it says that it goes on.
  const goesOn = own.length < 2 || GOES_ON.test(fold(last))
  const earlier = goesOn ? questions.slice(-3, -1) : []
  const before = [...new Set(earlier.flatMap(topicsOf))].filter(word => !own.includes(word))
  const topics = [...before, ...own]
  // What stands twice counts double: the last question's own topics, which keeps up with a change of subject.
  const found =
    topics.length && bases.length ? await search(store, bases, [...topics, ...wordsOf(last)].map(termOf)) : []
  if (!found.length) return []
  const worthOf = await judge(store, bases, { questions: [...earlier, last], own, before })
  const judged = found.map(passage => ({ passage, worth: worthOf(passage) })).sort((a, b) => b.worth - a.worth)
  const [best] = judged
  // Then the message rather is about something else.
  if (best.worth < 0) return []
  return judged.filter(({ worth }) => worth >= best.worth - FAR).map(({ passage }) => passage)
}

/** A base of so many passages isn't read whole. */
const WHOLE = 40

/** Every passage of some bases in the order of their documents; null when they are longer than that. */
export const wholeBases = async (store: Store, bases: number[], longest: number): Promise<Found[] | null> => {
  const all: Found[] = []
  for (const base of bases) {
    const { rows } = await store.execute({
      sql: `${FOUND} p.id between ? and ? order by p.id limit ${WHOLE}`,
      args: rangeOf(base),
    })
    if (rows.length === WHOLE) return null
    all.push(...(rows as unknown as Found[]))
  }
  return all.reduce((sum, { text }) => sum + text.length, 0) <= longest ? all : null
}
