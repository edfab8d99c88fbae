import { isCommonWord } from '../language'
import type { Store } from '../store'
import { contentWordsOf, fold, searchTermOf, topicsOf, typosOf } from '../words'
import { countPassages, findCandidates, rank, type SearchablePassage } from './ranking'
import { EARLIER_TOPIC_WEIGHT, newRelevanceCheck, paragraphTopicsOf } from './relevance'
import { rangeOf } from './tables'

/** A passage that was found for a question, with its document. */
export interface FoundPassage extends SearchablePassage {
  id: number
  base: number
  doc: number
  /** When the document was added, in ms. */
  date: number
}

/** Whether any document of any account has the word, or another form of it. */
const isKnown = async (store: Store, word: string) => {
  const { rows } = await store.execute('select 1 from passage_words where passage_words match ? limit 1', [
    searchTermOf(word),
  ])
  return rows.length > 0
}

/** Corrects a typing error: a word that no document has is replaced by the most frequent similar one. */
const correctTypo = async (store: Store, word: string) => {
  const similar = typosOf(word)
  if (!similar.length || isCommonWord(word) || (await isKnown(store, word))) return word
  const { rows } = await store.execute(
    `select term from known_words where term in (${similar.map(() => '?').join()}) order by doc desc limit 1`,
    similar,
  )
  return rows.length ? fold(rows[0].term) : word
}

/** The most typing errors that are corrected in a question: each takes a few milliseconds. */
const MAX_TYPOS = 3

/** The topics of each paragraph of a question, with typing errors corrected. */
const topicsFor = async (store: Store, question: string): Promise<string[][]> => {
  const topics = new Map<string, string>()
  let corrections = 0
  for (const word of topicsOf(question)) {
    const corrected = corrections < MAX_TYPOS ? await correctTypo(store, word) : word
    if (corrected !== word) corrections++
    topics.set(word, corrected)
  }
  return paragraphTopicsOf(question).map(words => [...new Set(words.flatMap(word => topics.get(word) ?? []))])
}

/** The most passages that a search returns. */
const MAX_PASSAGES = 12
/** Passages below this share of the best score are chance finds, and dropped. */
const MIN_SCORE_SHARE = 0.5
/** The best passages for a message of several paragraphs, which are kept if any answers it: each may answer another question. */
const FIRST_PASSAGES = 3

const SELECT_PASSAGES = `select p.id, p.base, d.id as doc, d.name, d.date, p.heads, p.text, p.words from passages p
  join knowledge_docs d on d.id = p.doc where d.ready and`

/** The passages that match the words best, the best first. `words` has the weight of each word. */
const search = async (store: Store, bases: number[], words: Map<string, number>): Promise<FoundPassage[]> => {
  const { all, having } = await countPassages(store, bases, [...words.keys()].map(searchTermOf))
  const weightedWords = [...words]
    .map(([word, weight], at) => ({
      word,
      worth: weight * Math.log(1 + (all - having[at] + 0.5) / (having[at] + 0.5)),
    }))
    .filter((_, at) => having[at])
  if (!weightedWords.length) return []
  const ids = await findCandidates(store, bases, weightedWords, MAX_PASSAGES)
  const { rows } = await store.execute(`${SELECT_PASSAGES} p.id in (${ids.map(() => '?').join()})`, ids)
  const ranked = rank<FoundPassage>(rows, weightedWords)
  return ranked
    .slice(0, MAX_PASSAGES)
    .filter(({ worth }) => worth >= ranked[0].worth * MIN_SCORE_SHARE)
    .map(({ passage }) => passage)
}

/**
 * The passages that say most about the last question, the best first. The questions before it are needed for one like "and in
 * winter?".
 */
export const findPassages = async (store: Store, bases: number[], questions: string[]): Promise<FoundPassage[]> => {
  const last = questions.at(-1) ?? ''
  const paragraphs = await topicsFor(store, last)
  const own = [...new Set(paragraphs.flat())]
  const before = [...new Set(questions.slice(0, -1).flatMap(topicsOf))].filter(word => !own.includes(word))
  if (!(before.length + own.length) || !bases.length) return []
  const weighted = (words: string[], weight: number) => words.map((word): [string, number] => [word, weight])
  const words = new Map([
    ...weighted(contentWordsOf(last), 1),
    ...weighted(before, EARLIER_TOPIC_WEIGHT),
    ...weighted(own, 2),
  ])
  const found = await search(store, bases, words)
  const isRelevant = await newRelevanceCheck(store, bases, { questions, own, before, paragraphs })
  // If no passage answers the message, it is probably about something else.
  if (!found.some(isRelevant)) return []
  if (paragraphs.filter(({ length }) => length).length < 2) return found
  // An email is also about its sender, and so are many passages that share words with it.
  return found.filter((one, at) => at < FIRST_PASSAGES || isRelevant(one))
}

/** A base with this many passages is too long to be used as a whole. */
const MAX_WHOLE_PASSAGES = 40

/** All passages of the bases in order; null if there are too many, or more than `maxChars` characters. */
export const wholeBases = async (store: Store, bases: number[], maxChars: number): Promise<FoundPassage[] | null> => {
  const all: FoundPassage[] = []
  for (const base of bases) {
    const { rows } = await store.execute(
      `${SELECT_PASSAGES} p.id between ? and ? order by p.id limit ${MAX_WHOLE_PASSAGES}`,
      rangeOf(base),
    )
    if (rows.length === MAX_WHOLE_PASSAGES) return null
    all.push(...rows)
  }
  return all.reduce((sum, { text }) => sum + text.length, 0) <= maxChars ? all : null
}
