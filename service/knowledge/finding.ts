import type { Store } from '../store'
import { ROOM } from './tables'
import { indexed, nearbyWords, patternOf, termOf, topicsOf, wordsOf } from './words'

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

const rangeOf = (base: number) => [base * ROOM, (base + 1) * ROOM - 1]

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

/** In how many passages some words may stand together by chance, for a passage that has them to answer a question. */
const CHANCE = 5
/** The same for words that only its text has, although an analysis wrote down what people would ask for it with. */
const MENTION = 1

/** Tells passages that are about these terms from those that have some of them by chance. */
const judge = async (store: Store, bases: number[], terms: string[]) => {
  const counted = await store.batch(
    bases.flatMap(base => {
      const [first, last] = rangeOf(base)
      return [
        // As many as were ever written. To count those that are left, the database would read them all.
        { sql: 'select max(id) - ? as n from passages where id between ? and ?', args: [first, first, last] },
        ...terms.map(term => ({
          sql: 'select count(*) as n from passage_words where passage_words match ? and rowid between ? and ?',
          args: [term, first, last],
        })),
      ]
    }),
    'read',
  )
  const sums = Array<number>(terms.length + 1).fill(0)
  for (const [at, { rows }] of counted.entries()) sums[at % sums.length] += Number(rows[0].n)
  const [all, ...counts] = sums
  const patterns = terms.map(patternOf)
  /** How many passages would have the terms of this text if terms knew nothing of each other. */
  const byChance = (...texts: string[]) => {
    const text = indexed(texts.join('\n'))
    return patterns.reduce((chance, pattern, at) => (pattern.test(text) ? (chance * counts[at]) / all : chance), all)
  }
  return ({ name, heads, text, words }: Found) =>
    words
      ? byChance(name, heads, words) <= CHANCE || byChance(name, heads, words, text) <= MENTION
      : byChance(name, heads, text) <= CHANCE
}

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
  const isAbout = await judge(store, bases, topics)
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
