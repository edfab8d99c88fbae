import type { Store } from '../store'
import { ROOM } from './tables'
import { nearbyWords, termOf, wordsOf } from './words'

/** A passage that answers a question, with the document that it stands in. */
export interface Found {
  id: number
  doc: number
  name: string
  heads: string
  text: string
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

/**
 * What the index is asked for the last of these questions. The ones before it say what "and in winter?" is about; its own
 * words stand twice and so count double, which keeps up with a change of subject.
 */
export const termsFor = async (store: Store, questions: string[]): Promise<string[]> => {
  const terms = new Set<string>()
  let slips = 0
  for (const word of wordsOf(questions.at(-1) ?? '')) {
    const right = slips < MOST_SLIPS ? await meant(store, word) : word
    if (right !== word) slips++
    terms.add(termOf(right))
  }
  const before = questions
    .slice(-3, -1)
    .flatMap(wordsOf)
    .map(termOf)
    .filter(term => !terms.has(term))
  return before.length ? [...new Set(before), ...terms, ...terms] : [...terms]
}

/** How many passages are looked at; the budget of an answer takes fewer. */
const MOST = 20
/** What says less than this part of what the best passage says is there by chance. */
const WORTH = 0.5

const FOUND = `select p.id, d.id as doc, d.name, p.heads, p.text from passages p join knowledge_docs d on d.id = p.doc
  where d.ready and`

const rangeOf = (base: number) => [base * ROOM, (base + 1) * ROOM - 1]

/** The passages of some bases that say most about the last question, the best first. */
export const findPassages = async (store: Store, bases: number[], questions: string[]): Promise<Found[]> => {
  const terms = await termsFor(store, questions)
  if (!terms.length || !bases.length) return []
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
  const best = all.sort((a, b) => a.rank - b.rank).slice(0, MOST)
  const worthy = best.filter(({ rank }) => rank <= best[0].rank * WORTH).map(({ id }) => id)
  const { rows } = await store.execute({ sql: `${FOUND} p.id in (${worthy.map(() => '?').join()})`, args: worthy })
  const byId = new Map((rows as unknown as Found[]).map(row => [row.id, row]))
  return worthy.flatMap(id => byId.get(id) ?? [])
}

/** Every passage of some bases in the order of their documents; null when they are longer than that. */
export const wholeBases = async (store: Store, bases: number[], longest: number): Promise<Found[] | null> => {
  const all: Found[] = []
  for (const base of bases) {
    const { rows } = await store.execute({
      sql: `${FOUND} p.id between ? and ? order by p.id limit ${2 * MOST}`,
      args: rangeOf(base),
    })
    if (rows.length === 2 * MOST) return null
    all.push(...(rows as unknown as Found[]))
  }
  return all.reduce((sum, { text }) => sum + text.length, 0) <= longest ? all : null
}
