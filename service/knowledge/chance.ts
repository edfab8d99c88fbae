import { type Language, languagesOf, mostLikely, shareOf } from '../language'
import type { Store } from '../store'
import { allWords, fold, formsOf, termOf, withoutPoliteness } from '../words'
import { rangeOf } from './tables'

/** What a message asks, behind those that it goes on with. */
export interface Asked {
  questions: string[]
  /** What the message itself is about. */
  own: string[]
  /** What the others are about. */
  before: string[]
}

/** A passage, with the words that people may ask for it with. */
interface Passage {
  name: string
  heads: string
  text: string
  words: string
}

/** A word of each language that stands in nearly every passage of it, and in few others. */
const MARKS: Record<Language, string> = {
  portuguese: 'uma',
  english: 'the',
  spanish: 'el',
  russian: 'и',
  chinese: '的',
}

/** How many passages of some bases there are, how many in this language, and how many have each of these words. */
const count = async (store: Store, bases: number[], language: Language, words: string[]) => {
  const terms = [`"${MARKS[language]}"`, ...words.map(termOf)]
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
  const [all, alike, ...having] = sums
  return { all, alike, having }
}

/** Words of a passage, more or less. */
const LENGTH = 250
/** Short passages often lack the mark of their language. */
const FEWEST = 5

/** How a message begins that wants something made: it seldom needs what documents say. Without accents, as `fold` writes. */
const MAKES = new RegExp(
  `^[^\\p{L}]*(?:(?:me|e|and|y|и) )?(?:${[
    '(?:re)?escrev[ae]r?|redija|redigir|traduza?|traduzir|cri(?:e|ar?)|invent[ae]r?|faca|faz(?:er)? uma?|mont[ae]r?|sugira|sugerir',
    'indique|recomend[ae]r?|converta|converter|corrija|corrigir|calcul[ae]r?|planej[ae]r?|organiz[ae]r?|refator[ae]r?',
    'ajud(?:e|ar)|ajuda a|melhor(?:e|ar)|ger(?:e|ar?)|complet(?:e|ar)|desenh[ae]r?|d[ae] ideias',
    '(?:re)?write|draft|translate|create|make|compose|suggest|recommend|convert|fix|correct|sort|plan|draw|generate|help',
    '(?:re)?escrib[ea]|redacta|traduce|crea|haz(?:me)?|sugiere|recomienda(?:me)?|convierte|corrige|ayuda(?:me)?|dibuja|dame ideas',
    '(?:напиши|сочини|переведи|придумай|посоветуй|составь|исправь|сделай|посчитай|нарисуй|помоги)(?:те)?',
  ].join('|')})(?!\\p{L})|^(?:写|翻译|推荐|编|画|帮我|生成|讲)`,
  'u',
)
/** People ask their documents about their own affairs, and a model about the world. */
const OURS = new RegExp(
  `(?<!\\p{L})(?:${[
    'eu|me|meus?|minhas?|posso|podemos|preciso|devo|tenho|recebo|pago|faco|estou|vou|i|my|we|our|mis?|puedo|tengo',
    'я|мне|мы|нам|мо[ияеию]|могу',
  ].join('|')})(?!\\p{L})|我`,
  'u',
)

/** Logarithms of how much less or more likely a passage is then to answer a message. */
const MADE = -3
const OUR = 1.5
const FOREIGN = -3
/** For each further time that a passage has a word, up to so many. */
const AGAIN = 0.5
const TIMES = 3
/** Words of a chapter. A shorter one tells no more: a passage has several, and one of them may well share a word. */
const SHORTEST = 50
/** What counts for less: it is about the messages before. */
const BEFORE = 0.4

/**
 * Tells of a passage how much more likely it answers a message than shares these words with it by chance, as a logarithm.
 *
 * A passage that answers has each of the words or lacks it, one as likely as the other. One that doesn't has a word as
 * often as its language or its base does; the more passages there are, the more likely one of them has them all the same.
 */
export const judge = async (store: Store, bases: number[], { questions, own, before }: Asked) => {
  const likely = languagesOf(questions.join('\n'))
  const language = mostLikely(likely)
  const { all, alike, having } = await count(store, bases, language, [...own, ...before])
  const words = [...own, ...before].map((word, at) => {
    const isForm = formsOf(word)
    // The passage that is judged is no witness.
    const share = Math.max(shareOf(word, language, isForm), (having[at] - 1) / all / LENGTH)
    return { isForm, share, counts: at < own.length || !own.length ? 1 : BEFORE }
  })
  /** How often a part of a passage has each word, and how much that tells: the less, the longer the part is. */
  const read = (part: string) => {
    const its = allWords(part)
    return words.map(({ isForm, share }) => {
      const times = its.filter(isForm).length
      return { times, tells: times && -Math.log(1 - (1 - share) ** Math.max(SHORTEST, its.length)) }
    })
  }
  const asked = withoutPoliteness(fold(questions.at(-1)!))
  const kind = MAKES.test(asked) ? MADE : OURS.test(asked) ? OUR : 0
  const start = kind - Math.log(Math.max(FEWEST, alike))

  return (passage: Passage) => {
    const about = read([passage.name, passage.heads, passage.words].join('\n'))
    // Words that stand together tell more than those of different chapters.
    const chapters = passage.text.split(/\n(?=#{1,6} )/).map(read)
    const worths = chapters.map(chapter =>
      words.reduce((sum, { counts }, at) => {
        const tells = Math.max(about[at].tells, chapter[at].tells)
        const times = chapters.reduce((all, one) => all + one[at].times, about[at].times)
        return sum + counts * (tells && tells + AGAIN * Math.min(TIMES, times - 1)) - counts * Math.LN2
      }, start),
    )
    const its = mostLikely(languagesOf(passage.text.slice(0, 300)))
    return Math.max(...worths) + Math.max(FOREIGN, likely[its] - likely[language])
  }
}
