import type { Statement, Store } from '../store'
import { allWords, searchTermOf, stemOf } from '../words'
import { rangeOf } from './tables'

/** How many passages some bases have, and how many of them have each of these terms. */
export const countPassages = async (store: Store, bases: number[], terms: string[]) => {
  const counted = await store.batch(
    bases.flatMap((base): Statement[] => {
      const [first, last] = rangeOf(base)
      return [
        // Includes deleted passages: to count only the others, the database would have to read them all.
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

/** A word to search for, and the score that it gives a passage. */
interface WeightedWord {
  word: string
  worth: number
}

/** Passages that are read for each one that is wanted. */
const CANDIDATES_PER_RESULT = 3

/**
 * The ids of the passages that have most of the words. The index can rank by itself, but for that counts each word in the
 * passages of all accounts. This query only reads those of the given bases.
 */
export const findCandidates = async (
  store: Store,
  bases: number[],
  sought: WeightedWord[],
  limit: number,
): Promise<number[]> => {
  const selects = sought.map(
    () => 'select rowid as id, ? as worth from passage_words where passage_words match ? and rowid between ? and ?',
  )
  const found = await store.batch(
    bases.map(base => [
      `select id, sum(worth) as worth from (${selects.join(' union all ')}) group by id order by worth desc limit ${limit * CANDIDATES_PER_RESULT}`,
      sought.flatMap(({ word, worth }) => [worth, searchTermOf(word), ...rangeOf(base)]),
    ]),
    'read',
  )
  return found
    .flatMap(({ rows }) => rows)
    .sort((a, b) => b.worth - a.worth)
    .slice(0, limit * CANDIDATES_PER_RESULT)
    .map(({ id }) => id)
}

/** The parameters k1 and b of BM25: how much repetitions of a word add, and how much less it counts in a long passage. */
const SATURATION = 1.2
const LENGTH_WEIGHT = 0.75

/** A passage with all texts that searches look at. */
export interface SearchablePassage {
  /** The name of its document. */
  name: string
  heads: string
  text: string
  /** Words that people may search for it with, from the analysis. */
  words: string
}

/** Sorts passages by how well they match the words, with the BM25 formula. */
export const rank = <T extends SearchablePassage>(passages: T[], sought: WeightedWord[]) => {
  const prepared = passages.map(passage => ({
    passage,
    passageWords: allWords([passage.name, passage.heads, passage.text, passage.words].join('\n')),
  }))
  const usualLength = prepared.reduce((sum, { passageWords }) => sum + passageWords.length, 0) / prepared.length
  const matches = sought.map(({ word }) => {
    const stem = stemOf(word)
    return stem ? (other: string) => other.startsWith(stem) : (other: string) => other === word
  })
  return prepared
    .map(({ passage, passageWords }) => {
      const lengthPenalty = SATURATION * (1 - LENGTH_WEIGHT + (LENGTH_WEIGHT * passageWords.length) / usualLength)
      const worth = sought.reduce((sum, wanted, at) => {
        const times = passageWords.filter(matches[at]).length
        return sum + (wanted.worth * times * (SATURATION + 1)) / (times + lengthPenalty)
      }, 0)
      return { passage, worth }
    })
    .sort((a, b) => b.worth - a.worth)
}
