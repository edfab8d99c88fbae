import type { Store } from '../store'
import { patternOf } from '../words'
import { rangeOf } from './tables'

/**
 * Tells of a text, as the index reads it, how many passages of some bases would have the same of these terms if terms knew
 * nothing of each other. Few means that the text is about them.
 */
export const chanceOf = async (store: Store, bases: number[], terms: string[]) => {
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
  return (text: string) =>
    patterns.reduce((chance, pattern, at) => (pattern.test(text) ? (chance * counts[at]) / all : chance), all)
}
