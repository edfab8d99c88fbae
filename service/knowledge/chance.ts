import { type Language, languagesOf, mostLikely, shareOf } from '../language'
import type { Store } from '../store'
import { allWords, fold, formsOf, termOf, withoutPoliteness } from '../words'
import { countPassages, type Readable } from './ranking'

/** A message and the ones before it, with their topics. */
export interface Asked {
  questions: string[]
  /** The topics of the message itself. */
  own: string[]
  /** The topics of the earlier messages. */
  before: string[]
}

/** For each language, a word that nearly every passage in it has, and few in other languages. */
const MARKS: Record<Language, string> = {
  portuguese: 'uma',
  english: 'the',
  spanish: 'el',
  russian: 'и',
  chinese: '的',
}

/** Words of a full passage. */
const LENGTH = 400
/** Roughly the number of passages that say something about a question. */
const SAYING = 10
/** The fewest passages that are assumed in a question's language, since short ones often lack its mark. */
const FEWEST = 7

/** Matches the beginning of a request to make something, which seldom needs documents. Without accents, like `fold`. */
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

/** Added to a passage's score, a logarithm: if the message asks to make something, and if the passage is in another language. */
const MADE = -4
const FOREIGN = -3
/** In the place of `FOREIGN`, if the analysis has foreseen words of the question. */
const EXPECTED = -1
/** Added for each further time that a passage has a word, `TIMES` at most. */
const AGAIN = 0.25
const TIMES = 3
/** Words that a part counts as having at least: among many short headings, one easily shares a word by chance. */
const SHORTEST = 50
/** The same minimum for a document's name, which is the best sign that the document is meant. */
const NAME = 25
/** The weight of topics that come only from the messages before. */
export const BEFORE = 0.6

/**
 * Returns a function that tells whether a passage answers the message, or only shares words with it by chance.
 *
 * By chance, a passage has a word as often as its language or its base does. So a rare word, such as a name or a number, says
 * most, both where it is found and where it is missing: common ones may have been replaced by others. The more passages there
 * are, the more likely one of them shares words by chance.
 */
export const judge = async (store: Store, bases: number[], { questions, own, before }: Asked) => {
  const likely = languagesOf(questions.join('\n'))
  const language = mostLikely(likely)
  const {
    all,
    having: [alike, ...having],
  } = await countPassages(store, bases, [`"${MARKS[language]}"`, ...[...own, ...before].map(termOf)])
  const words = [...own, ...before].map((word, at) => {
    const isForm = formsOf(word)
    // The passage that is judged doesn't count.
    const share = Math.max(shareOf(word, language, isForm), (having[at] - 1) / all / LENGTH)
    const isAsked = at < own.length || !own.length
    return { isForm, share, counts: isAsked ? 1 : BEFORE, missed: isAsked ? (1 - share) ** LENGTH : BEFORE }
  })
  /** How often a part of a passage has each word, and how much that tells: less in a long part. */
  const read = (part: string, shortest = SHORTEST) => {
    const partWords = allWords(part)
    return words.map(({ isForm, share }) => {
      const times = partWords.filter(isForm).length
      return { times, tells: times && -Math.log(1 - (1 - share) ** Math.max(shortest, partWords.length)) }
    })
  }
  const isMade = MAKES.test(withoutPoliteness(fold(questions.at(-1)!)))
  const start = (isMade ? MADE : 0) - Math.log(Math.max(FEWEST, alike) / SAYING)

  return ({ name, heads, text, words: asked }: Readable) => {
    const parts = [`${name}\n${heads}`, asked, text].map(part => read(part))
    const tells = words.map((_, at) => Math.max(...[read(name, NAME), ...parts].map(part => part[at].tells)))
    // If a message has several topics of its own and the passage none of them, the earlier ones don't matter either.
    if (own.length > 1 && !own.some((_, at) => tells[at])) return false
    const worth = words.reduce((sum, { counts, missed }, at) => {
      if (!tells[at]) return sum - missed
      const again = Math.min(
        TIMES,
        parts.reduce((times, part) => times + part[at].times, -1),
      )
      return sum + counts * (tells[at] + AGAIN * again - 1)
    }, start)
    const textLanguage = mostLikely(languagesOf(text.slice(0, 300)))
    const foreign = parts[1].some(({ times }) => times) ? EXPECTED : FOREIGN
    return worth + Math.max(foreign, likely[textLanguage] - likely[language]) > 0
  }
}
