import { frequencyOf, type Language, languageScores, mostLikelyLanguage } from '../language'
import type { Store } from '../store'
import { allWords, fold, formMatcher, searchTermOf, topicsOf, withoutPoliteness } from '../words'
import { countPassages, type SearchablePassage } from './ranking'

/** A message and the ones before it, with their topics. */
export interface QuestionTopics {
  questions: string[]
  /** The topics of the message itself. */
  own: string[]
  /** The topics of the earlier messages. */
  before: string[]
  /** The topics of each paragraph of the message itself. */
  paragraphs: string[][]
}

/** The topics of each paragraph of a message. Empty lines of a quoted email begin with ">". */
export const paragraphTopicsOf = (message: string) => message.split(/\n[\s>]*\n/).map(topicsOf)

/** For each language, a word that nearly every passage in it has, and few in other languages. */
const TYPICAL_WORDS: Record<Language, string> = {
  portuguese: 'uma',
  english: 'the',
  spanish: 'el',
  russian: 'и',
  chinese: '的',
}

/** Words of a full passage. */
const PASSAGE_WORDS = 400
/** Roughly the number of passages that say something about a question. */
const RELEVANT_PASSAGES = 10
/** The fewest passages that are assumed in a question's language, since short ones often lack its typical word. */
const MIN_PASSAGES = 7

/** Matches the beginning of a request to make something, which seldom needs documents. Without accents, like `fold`. */
const MAKING_REQUEST = new RegExp(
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

/** The numbers that lines begin with, as those of clauses and steps do; no amounts such as "12.500". */
const lineNumbersOf = (text: string) =>
  Array.from(text.matchAll(/^[^\p{L}\p{N}\n]*(\d{1,3})(?!\.\d{3})(?=[\s.)ªº–-])/gmu), ([, number]) => number)

/** Added to a passage's score, a logarithm: if the message asks to make something, and if the passage is in another language. */
const MAKING_SCORE = -4
const FOREIGN_SCORE = -3
/** In the place of `FOREIGN_SCORE`, if the analysis has foreseen words of the question. */
const FORESEEN_SCORE = -1
/** Added for each further time that a passage has a word, `MAX_REPETITIONS` at most. */
const REPETITION_SCORE = 0.25
const MAX_REPETITIONS = 3
/** Words that a part counts as having at least: among many short headings, one easily shares a word by chance. */
const MIN_PART_WORDS = 50
/** The same minimum for a document's name, which is the best sign that the document is meant. */
const MIN_NAME_WORDS = 25
/** The weight of topics that come only from the messages before. */
export const EARLIER_TOPIC_WEIGHT = 0.6

/**
 * Returns a function that tells whether a passage answers the message, or only shares words with it by chance.
 *
 * By chance, a passage has a word as often as its language or its base does. So a rare word, such as a name or a number, says
 * most, both where it is found and where it is missing: common ones may have been replaced by others. The more passages there
 * are, the more likely one of them shares words by chance.
 */
export const newRelevanceCheck = async (
  store: Store,
  bases: number[],
  { questions, own, before, paragraphs }: QuestionTopics,
) => {
  const scores = languageScores(questions.join('\n'))
  const language = mostLikelyLanguage(scores)
  const {
    all,
    having: [inLanguage, ...having],
  } = await countPassages(store, bases, [`"${TYPICAL_WORDS[language]}"`, ...[...own, ...before].map(searchTermOf)])
  const topics = [...own, ...before]
  const havingTopic = (topic: string) => having[topics.indexOf(topic)] ?? 0
  const words = topics.map((word, at) => {
    const isForm = formMatcher(word)
    const [noun, number] = word.split(' ')
    // "Clause 12" is the line that begins with 12, if the documents call no clause by this name, but speak of clauses, and more
    // often than of 12: "page" stands somewhere in most bases, and "page 12 of Hamlet" isn't there.
    const hasNumberedLines = !having[at] && havingTopic(number) && havingTopic(noun) > havingTopic(number)
    const lineNumber = hasNumberedLines ? number : undefined
    const share = lineNumber
      ? havingTopic(number) / all / PASSAGE_WORDS
      : // The passage that is judged doesn't count.
        Math.max(frequencyOf(word, language, isForm), (having[at] - 1) / all / PASSAGE_WORDS)
    const isAsked = at < own.length || !own.length
    return {
      isForm,
      lineNumber,
      share,
      counts: isAsked ? 1 : EARLIER_TOPIC_WEIGHT,
      missed: isAsked ? (1 - share) ** PASSAGE_WORDS : EARLIER_TOPIC_WEIGHT,
    }
  })
  /** How often a part of a passage has each word, and how much that tells: less in a long part. */
  const scorePart = (part: string, minWords = MIN_PART_WORDS) => {
    const partWords = allWords(part)
    const lineNumbers = lineNumbersOf(part)
    return words.map(({ isForm, lineNumber, share }) => {
      const times = lineNumber ? lineNumbers.filter(one => one === lineNumber).length : partWords.filter(isForm).length
      return { times, tells: times && -Math.log(1 - (1 - share) ** Math.max(minWords, partWords.length)) }
    })
  }
  const counted = new Set<number>()
  /** For each message, the indexes of the topics of its paragraphs. Each topic counts for the latest message that has it. */
  const messages = [paragraphs, ...questions.slice(0, -1).reverse().map(paragraphTopicsOf)]
    .map(all => {
      const indexes = all.map(one => one.map(word => topics.indexOf(word)).filter(at => at >= 0 && !counted.has(at)))
      for (const at of indexes.flat()) counted.add(at)
      return indexes.filter(({ length }) => length)
    })
    .filter(({ length }) => length)
  const asksToMake = MAKING_REQUEST.test(withoutPoliteness(fold(questions.at(-1)!)))
  const startScore = (asksToMake ? MAKING_SCORE : 0) - Math.log(Math.max(MIN_PASSAGES, inLanguage) / RELEVANT_PASSAGES)

  return ({ name, heads, text, words: foreseenWords }: SearchablePassage) => {
    const parts = [`${name}\n${heads}`, foreseenWords, text].map(part => scorePart(part))
    const wordScores = words.map((_, at) =>
      Math.max(...[scorePart(name, MIN_NAME_WORDS), ...parts].map(part => part[at].tells)),
    )
    // If a message has several topics of its own and the passage none of them, the earlier ones don't matter either.
    if (own.length > 1 && !own.some((_, at) => wordScores[at])) return false
    // "Clause 12" says which passage is meant, and "what has changed in it" needn't stand there.
    const isNamed = own.some((_, at) => words[at].lineNumber && wordScores[at])
    const worths = words.map(({ counts, missed }, at) => {
      if (!wordScores[at]) return isNamed ? 0 : -missed
      const repetitions = Math.min(
        MAX_REPETITIONS,
        parts.reduce((times, part) => times + part[at].times, -1),
      )
      return counts * (wordScores[at] + REPETITION_SCORE * repetitions - 1)
    })
    const worthOf = (paragraph: number[]) => paragraph.reduce((sum, at) => sum + worths[at], 0)
    // Most of a pasted email is its header, signature and quotations, so the paragraph counts that fits the passage best. The more
    // paragraphs there are, the more likely one of them fits by chance.
    const score = messages.reduce((sum, all) => sum + Math.max(...all.map(worthOf)) - Math.log(all.length), startScore)
    const textLanguage = mostLikelyLanguage(languageScores(text.slice(0, 300)))
    const foreignScore = parts[1].some(({ times }) => times) ? FORESEEN_SCORE : FOREIGN_SCORE
    return score + Math.max(foreignScore, scores[textLanguage] - scores[language]) > 0
  }
}
