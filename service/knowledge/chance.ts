import { type Language, languagesOf, mostLikely, shareOf } from '../language'
import type { Store } from '../store'
import { allWords, fold, formsOf, termOf, withoutPoliteness } from '../words'
import { countPassages, type Readable } from './ranking'

/** What a message asks, behind those that it goes on with. */
export interface Asked {
  questions: string[]
  /** What the message itself is about. */
  own: string[]
  /** What the others are about. */
  before: string[]
}

/** A word of each language that stands in nearly every passage of it, and in few others. */
const MARKS: Record<Language, string> = {
  portuguese: 'uma',
  english: 'the',
  spanish: 'el',
  russian: 'и',
  chinese: '的',
}

/** Words of a full passage. */
const LENGTH = 400
/** Passages that say something about a question, more or less. */
const SAYING = 10
/** Short passages often lack the mark of their language. */
const FEWEST = 7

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

/** Logarithms of how much less likely a passage is then to answer a message. */
const MADE = -4
const FOREIGN = -3
/** The analysis expected the question in this language. */
const EXPECTED = -1
/** For each further time that a passage has a word, up to so many. */
const AGAIN = 0.25
const TIMES = 3
/** Words of a part. A shorter one tells no more: of many headings, one may well share a word. */
const SHORTEST = 50
/** The same for a document's name. What it is called by says best that it is meant. */
const NAME = 25
/** What counts for less: it is about the messages before. */
export const BEFORE = 0.6

/**
 * Tells whether a passage rather answers a message than shares words with it by chance.
 *
 * One that doesn't answer has a word as often as its language or its base does. So a rare word, such as a name or a number,
 * tells most where it is found, and is missed most where it isn't: an answer says plain ones in words of its own. The more
 * passages there are, the more likely one of them shares some all the same.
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
    // The passage that is judged is no witness.
    const share = Math.max(shareOf(word, language, isForm), (having[at] - 1) / all / LENGTH)
    const isAsked = at < own.length || !own.length
    return { isForm, share, counts: isAsked ? 1 : BEFORE, missed: isAsked ? (1 - share) ** LENGTH : BEFORE }
  })
  /** How often a part of a passage has each word, and how much that tells: the less, the longer the part is. */
  const read = (part: string, shortest = SHORTEST) => {
    const its = allWords(part)
    return words.map(({ isForm, share }) => {
      const times = its.filter(isForm).length
      return { times, tells: times && -Math.log(1 - (1 - share) ** Math.max(shortest, its.length)) }
    })
  }
  const isMade = MAKES.test(withoutPoliteness(fold(questions.at(-1)!)))
  const start = (isMade ? MADE : 0) - Math.log(Math.max(FEWEST, alike) / SAYING)

  return ({ name, heads, text, words: asked }: Readable) => {
    const parts = [`${name}\n${heads}`, asked, text].map(part => read(part))
    const tells = words.map((_, at) => Math.max(...[read(name, NAME), ...parts].map(part => part[at].tells)))
    // A message that names several things, none of which the passage has, isn't about the ones before either.
    if (own.length > 1 && !own.some((_, at) => tells[at])) return false
    const worth = words.reduce((sum, { counts, missed }, at) => {
      if (!tells[at]) return sum - missed
      const again = Math.min(
        TIMES,
        parts.reduce((times, part) => times + part[at].times, -1),
      )
      return sum + counts * (tells[at] + AGAIN * again - 1)
    }, start)
    const its = mostLikely(languagesOf(text.slice(0, 300)))
    const foreign = parts[1].some(({ times }) => times) ? EXPECTED : FOREIGN
    return worth + Math.max(foreign, likely[its] - likely[language]) > 0
  }
}
