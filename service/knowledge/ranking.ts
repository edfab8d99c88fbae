import type { Statement, Store } from '../store'
import { allWords, termOf } from '../words'
import { rangeOf } from './tables'

/** How many passages some bases have, and how many of them have each of these terms. */
export const countPassages = async (store: Store, bases: number[], terms: string[]) => {
  const counted = await store.batch(
    bases.flatMap((base): Statement[] => {
      const [first, last] = rangeOf(base)
      return [
        // As many as were ever written. To count those that are left, the database would read them all.
        ['select max(id) - ? as n from passages where id between ? and ?', [first, first, last]],
        ...terms.map(
          (term): Statement => [
            'select count(*) as n from passage_words where passage_words match ? and rowid between ? and ?',
            [term, first, last],
          ],
        ),
      ]
    }),
    'read',
  )
  const sums = Array<number>(terms.length + 1).fill(0)
  for (const [at, { rows }] of counted.entries()) sums[at % sums.length] += rows[0].n
  const [all, ...having] = sums
  return { all, having }
}

/** A word that is looked for, and how much a passage is worth that has it. */
interface Sought {
  word: string
  worth: number
}

/** Passages whose text is looked at, for each that is wanted. */
const LOOKED_AT = 3

/**
 * The ids of the passages that have most of what is sought. The index has an order of its own, but counts each word over
 * everybody's passages for it: this one costs no more than the asked bases hold.
 */
export const likeliest = async (store: Store, bases: number[], sought: Sought[], most: number): Promise<number[]> => {
  const having = sought.map(
    () => 'select rowid as id, ? as worth from passage_words where passage_words match ? and rowid between ? and ?',
  )
  const found = await store.batch(
    bases.map(base => [
      `select id, sum(worth) as worth from (${having.join(' union all ')}) group by id order by worth desc limit ${most * LOOKED_AT}`,
      sought.flatMap(({ word, worth }) => [worth, termOf(word), ...rangeOf(base)]),
    ]),
    'read',
  )
  return found
    .flatMap(({ rows }) => rows)
    .sort((a, b) => b.worth - a.worth)
    .slice(0, most * LOOKED_AT)
    .map(({ id }) => id)
}

/** How little a word tells more each time that it comes again, and how much less it tells in a long passage. */
const SATURATION = 1.2
const LENGTH = 0.75

/** A passage with all that a question may find it by. */
export interface Readable {
  /** Of its document. */
  name: string
  heads: string
  text: string
  /** What people may ask for it with, as the analysis found it. */
  words: string
}

/** Puts passages in the order of what they say of the words that are sought, by how often and in how long a text (BM25). */
export const rank = <T extends Readable>(passages: T[], sought: Sought[]) => {
  const read = passages.map(passage => ({
    passage,
    its: allWords([passage.name, passage.heads, passage.text, passage.words].join('\n')),
  }))
  const usual = read.reduce((sum, { its }) => sum + its.length, 0) / read.length
  const isMeant = sought.map(({ word }) => {
    const term = termOf(word)
    const start = term.slice(1, -2)
    return term.endsWith('*') ? (other: string) => other.startsWith(start) : (other: string) => other === word
  })
  return read
    .map(({ passage, its }) => {
      const shortness = SATURATION * (1 - LENGTH + (LENGTH * its.length) / usual)
      const worth = sought.reduce((sum, one, at) => {
        const times = its.filter(isMeant[at]).length
        return sum + (one.worth * times * (SATURATION + 1)) / (times + shortness)
      }, 0)
      return { passage, worth }
    })
    .sort((a, b) => b.worth - a.worth)
}
