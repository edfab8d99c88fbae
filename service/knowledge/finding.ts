import type { Store } from '../store'
import { fold, indexed, nearbyWords, patternOf, termOf, topicsOf, wordsOf } from '../words'
import { chanceOf } from './chance'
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
  if (!near.length || (await isKnown(store, word))) return word
  const { rows } = await store.execute({
    sql: `select term from known_words where term in (${near.map(() => '?').join()}) order by doc desc limit 1`,
    args: near,
  })
  return rows.length ? String(rows[0].term) : word
}

/** Slips that are mended in one question: each takes a few milliseconds. */
const MOST_SLIPS = 3

/** What the index is asked for a question. */
const termsFor = async (store: Store, question: string): Promise<string[]> => {
  const terms = new Set<string>()
  let slips = 0
  for (const word of topicsOf(question)) {
    const right = slips < MOST_SLIPS ? await meant(store, word) : word
    if (right !== word) slips++
    terms.add(termOf(right))
  }
  return [...terms]
}

/** How many passages are looked at; the budget of an answer takes fewer. */
const MOST = 12
/** What says less than this part of what the best passage says is there by chance. */
const WORTH = 0.5
/** Passages that show which documents the questions before were about, and how much more is expected of these. */
const SHOWING = 5
const SAME_DOCUMENT = 1.3

const FOUND = `select p.id, p.base, d.id as doc, d.name, p.heads, p.text, p.words from passages p
  join knowledge_docs d on d.id = p.doc where d.ready and`

/** The passages in which the index finds most of these terms, with how much it makes of each. */
const search = async (store: Store, bases: number[], terms: string[], most: number) => {
  if (!terms.length || !bases.length) return []
  const ranked = await store.batch(
    bases.map(base => ({
      sql: `select rowid as id, rank from passage_words where passage_words match ? and rowid between ? and ?
        order by rank limit ${most}`,
      args: [terms.join(' OR '), ...rangeOf(base)],
    })),
    'read',
  )
  // The better a passage, the further is its rank below zero.
  const all = ranked.flatMap(({ rows }) => rows as unknown as { id: number; rank: number }[])
  const best = all.sort((a, b) => a.rank - b.rank).slice(0, most)
  const ids = best.map(({ id }) => id)
  const { rows } = await store.execute({ sql: `${FOUND} p.id in (${ids.map(() => '?').join()})`, args: ids })
  const byId = new Map((rows as unknown as Found[]).map(row => [row.id, row]))
  return best.flatMap(({ id, rank }) => {
    const passage = byId.get(id)
    return passage ? [{ passage, worth: -rank }] : []
  })
}

/** How many passages may have what one shares with a question by chance, for that one to answer it. */
const CHANCE = 5
/** The same for what only its text has, although an analysis wrote down what people would ask for it with. */
const MENTION = 1
/** With so many topics of its own, a question shares more than one with an analysed passage that answers it. */
const MANY = 4

/** Tells passages that are about these terms from those that have some of them by chance. One that is needed must be there. */
const judge = async (store: Store, bases: number[], terms: string[], needed: string[]) => {
  const byChance = await chanceOf(store, bases, terms)
  const own = needed.map(patternOf)
  return ({ name, heads, text, words }: Found) => {
    const about = indexed([name, heads, words].join('\n'))
    const whole = `${about}\n${indexed(text)}`
    const shared = own.filter(pattern => pattern.test(whole)).length
    if (own.length && shared < (words && own.length >= MANY ? 2 : 1)) return false
    return byChance(whole) <= (words ? MENTION : CHANCE) || (!!words && byChance(about) <= CHANCE)
  }
}

/** How a question begins that is about the one before: "and in winter?" */
const GOES_ON = /^[^\p{L}\p{N}]*(?:(?:e|mas|entao|and|but|so|then|y|pero|entonces|а|и|но|тогда) |那)/u

/**
 * The passages of some bases that say most about the last question, the best first. The questions before it say what "and
 * in winter?" is about.
 */
export const findPassages = async (store: Store, bases: number[], questions: string[]): Promise<Found[]> => {
  const last = questions.at(-1) ?? ''
  const own = await termsFor(store, last)
  const before = [...new Set(questions.slice(-3, -1).flatMap(topicsOf).map(termOf))].filter(term => !own.includes(term))
  const topics = [...before, ...own]
  if (!topics.length) return []
  const shown = own.length ? await search(store, bases, before, SHOWING) : []
  const docs = new Set(shown.map(({ passage }) => passage.doc))
  // What stands twice counts double: the last question's own topics, which keeps up with a change of subject.
  const found = await search(store, bases, [...topics, ...wordsOf(last).map(termOf)], MOST)
  if (!found.length) return []
  for (const one of found) if (docs.has(one.passage.doc)) one.worth *= SAME_DOCUMENT
  found.sort((a, b) => b.worth - a.worth)
  // What names several things is about them, unless it says that it goes on.
  const needed = own.length < 2 || GOES_ON.test(fold(last)) ? [] : own
  const isAbout = await judge(store, bases, topics, needed)
  return found
    .filter(({ worth, passage }) => worth >= found[0].worth * WORTH && isAbout(passage))
    .map(({ passage }) => passage)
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
