import type { Language } from '../../common/reply-language'
import { beginning } from '../../common/text'
import { contentWordsOf, fold, withoutPoliteness } from '../words'

/** What to look for on the web. */
export interface Search {
  /** As a person would ask it. */
  text: string
  /** The important words, for a service that only finds pages with all words. */
  keywords: string
  lang: Language
  /** The most pages that are wanted. */
  most: number
}

/** The most pages: more would make a reply slower, and seldom better. An agent picks the right ones by itself. */
const MAX_PAGES = { reply: 5, agent: 15 }

/** Matches whole words in any script, while `\b` only knows Latin letters. */
const words = (list: string) => new RegExp(`(?<![\\p{L}\\p{N}])(?:${list})(?![\\p{L}\\p{N}])`, 'iu')
const start = (list: string) => new RegExp(`^[^\\p{L}\\p{N}]*(?:${list})(?![\\p{L}\\p{N}])`, 'iu')

interface LanguagePatterns {
  /** An explicit request to search the web. */
  orders: RegExp
  /** The beginning of a question about a fact. */
  asks: RegExp
  /** Words for what changes from day to day. */
  news: RegExp
  /** Words for the person or the assistant, about whom no web page says anything. */
  personalWords: RegExp
  /** The beginning of a request to work on the text after it. */
  textTasks: RegExp
  /** Words that refer to the question before. */
  follows: RegExp
}

/** Written without accents, since `fold` removes them from a text before it is matched. */
const PATTERNS: Record<Language, LanguagePatterns> = {
  pt: {
    orders: words('(?:pesquis|procur|busqu|busc)\\p{L}* (?:[^.?!]{0,20} )?(?:na|pela) (?:web|internet)|na internet'),
    asks: start(
      '(?:e |mas |entao )?(?:quem|quando|onde|qual|quais|quant[oa]s?|que (?:dia|ano|horas)|o que (?:e|sao|foi|era|significa|aconteceu|houve))',
    ),
    news: words('noticias?|cotacao|placar|previsao do tempo|novidades d[aeo]s?'),
    personalWords: words(
      'eu|me|mim|meus?|minhas?|nossos?|nossas?|voces?|te|(?:e|sao) (?:o |a |os |as )?(?:seus?|suas?)|acima|abaixo|anexos?',
    ),
    textTasks: start('(?:traduz|reescrev|corrij|resum|revis|melhor)\\p{L}*'),
    follows: words('e (?:o|a|os|as|em|no|na|de|do|da|quem|quando|onde)|ele|ela|eles|elas|dele|dela|isso|la'),
  },
  en: {
    orders: words('(?:search|look|check|browse)(?: [^.?!]{0,20})? (?:the web|the internet|online)|google'),
    asks: start(
      "(?:and |but |so )?(?:who|whose|when|where|which|how (?:many|much|old|tall|far)|what(?:'s| is| are| was| were| does| happened| year| day| time))",
    ),
    news: words('news|weather|forecast|exchange rate|stock price|latest version'),
    personalWords: words('i|me|my|mine|we|us|our|you|your|yours|above|below|attached'),
    textTasks: start('(?:translate|rewrite|correct|fix|proofread|summari[sz]e|improve)'),
    follows: words('and (?:the|in|of|what|who|when|where)|he|she|they|his|her|their|it|its|that|there'),
  },
  es: {
    orders: words('(?:busc|busqu|investig)\\p{L}* (?:[^.?!]{0,20} )?(?:en|por) (?:la web|internet)|en internet'),
    asks: start(
      '(?:y |pero )?(?:quien(?:es)?|cuando|donde|cual(?:es)?|cuant[oa]s?|que (?:dia|ano|hora|es|son|fue|era|significa|paso))',
    ),
    news: words('noticias?|cotizacion|marcador|pronostico del tiempo|novedades de'),
    personalWords: words('yo|me|mis?|nuestr[oa]s?|tu|tus|te|usted|ustedes|es su|son sus|arriba|abajo|adjunt[oa]s?'),
    textTasks: start('(?:traduc|traduz|reescrib|corrig|corrij|resum|revis|mejor)\\p{L}*'),
    follows: words('y (?:el|la|los|las|en|de|del|quien|cuando|donde)|ellos|ellas|eso|alli'),
  },
  ru: {
    orders: words('(?:найди|поищи|посмотри|погугли)\\p{L}* (?:[^.?!]{0,20} )?в (?:интернете|сети)|погугли'),
    asks: start(
      '(?:а |и |но )?(?:кто|когда|где|сколько|как(?:ой|ая|ое|ие|ого|ую) |в каком|что (?:такое|значит|случилось|произошло))',
    ),
    news: words('новости|новостей|погода|прогноз погоды|курс(?: \\p{L}+)?|счет матча'),
    personalWords: words(
      'я|мне|меня|мой|моя|мое|мои|мы|наш\\p{L}*|ты|тебя|тебе|твой|твоя|твое|вы|вас|вам|ваш\\p{L}*|выше|ниже',
    ),
    textTasks: start('(?:перевед|перепиш|исправ|сократ|улучш|проверь)\\p{L}*'),
    follows: words('а (?:в|на|у|кто|когда|где|как\\p{L}+)|он|она|они|его|ее|их|это|там'),
  },
  zh: {
    orders: /(?:上网|网上|联网|在网络上)(?:搜索?|查|找)|(?:搜索|查询|查)一下/,
    asks: /谁|什么时候|何时|哪里|哪儿|哪年|哪一|哪个|多少|几(?:个|年|点|岁)|是什么|什么是|发生了什么/,
    news: /新闻|天气|汇率|股价|比分|最新/,
    personalWords: /我|你|您|咱|上面|下面|附件/,
    textTasks: /^(?:请|帮)?(?:翻译|改写|修改|总结|润色|校对|[把将].*翻译[成为])/s,
    follows: /^(?:那|那么)|呢[？?]?$|他|她|它|那里/,
  },
}

/** The beginning of a question that goes on from the one before. Elsewhere, these words join two parts of the same question. */
const GOES_ON = start('e|mas|and|but|y|pero|а|и|но')

/** The languages that a text may be in, by its script. Those with Latin letters are told apart later, by their words. */
const possibleLanguages = (text: string): Language[] =>
  /\p{Script=Han}/u.test(text) ? ['zh'] : /\p{Script=Cyrillic}/u.test(text) ? ['ru'] : ['pt', 'en', 'es']

/** The most characters of a question. */
const MAX_QUESTION_CHARS = 300

/** Whether a text is something to work on, such as code or a long text, which search services must not get. */
const isMaterial = (text: string) => text.length > MAX_QUESTION_CHARS || text.includes('```')

/**
 * Whether a text of several lines has an email address or a phone number, as a customer's email has in its header or signature.
 * In a single line, it is what the person asks about.
 */
const hasContacts = (text: string) => text.includes('\n') && /\S@\S+\.\p{L}|\d(?:[ ().-]*\d){9}/u.test(text)

const detectSearch = (text: string): { lang: Language; ordered: boolean } | null => {
  const plain = fold(text)
  const sentences = plain.split(/[.!?。！？¿¡\n]+/).map(one => withoutPoliteness(one.trim()))
  const languages = possibleLanguages(text)
  const orderedIn = languages.find(lang => PATTERNS[lang].orders.test(plain))
  if (orderedIn) return { lang: orderedIn, ordered: true }
  // The request to translate a text is often in another language than the text.
  if (Object.values(PATTERNS).some(({ textTasks }) => textTasks.test(plain))) return null
  const lang = languages.find(lang => {
    const { asks, news } = PATTERNS[lang]
    return news.test(plain) || sentences.some(sentence => asks.test(sentence))
  })
  return lang && !PATTERNS[lang].personalWords.test(sentences.join('. ')) ? { lang, ordered: false } : null
}

/** The important words of a question. Within a sentence, a common word with a capital letter is part of a name. */
const keywordsOf = (text: string) => {
  const matches = [...text.matchAll(/(?<=([\p{L}\p{N},]\s+)?)[\p{L}\p{N}]+/gu)]
  const important = matches.filter(
    ([word, textBefore]) => (textBefore && /^\p{Lu}/u.test(word)) || contentWordsOf(word).length,
  )
  return [...new Set(important.map(([word]) => word))].slice(0, 12).join(' ')
}

/** A search that an agent asked for, in its own words. Only their beginning is sent: no service looks for more. */
export const asSearch = (query: string): Search => {
  const text = beginning(query, 1000)
  const lang = detectSearch(text)?.lang ?? possibleLanguages(text)[0]
  return { text, keywords: (lang !== 'zh' && keywordsOf(text)) || text, lang, most: MAX_PAGES.agent }
}

/**
 * The web search that the last question needs. Null for everything that a model does better alone: a greeting, a text to write
 * or to change, a question about the person or the assistant. Also null for a text with somebody's contacts that doesn't ask
 * for a search.
 */
export const searchFor = (questions: string[]): Search | null => {
  const [previous = '', question = ''] = ['', ...questions].slice(-2).map(question => question.trim())
  if (!question || isMaterial(question)) return null
  const hasPrevious = !!previous && !isMaterial(previous) && !hasContacts(previous)
  const own = detectSearch(question)
  if (hasContacts(question) && !own?.ordered) return null
  const before = hasPrevious ? detectSearch(previous) : null
  const found = own ?? (question.length < 60 ? before : null)
  if (!found) return null
  const { lang, ordered } = found
  const plain = fold(question)
  // After "my mother has diabetes", "and how many people live in Rome?" is a new subject, and the first is nobody else's business.
  const goesOn = !!own && !!before && GOES_ON.test(withoutPoliteness(plain))
  const follows = hasPrevious && (goesOn || PATTERNS[lang].follows.test(plain))
  if (!own && !follows) return null
  const text = [follows && previous, ordered ? question.replace(PATTERNS[lang].orders, ' ') : question]
    .filter(Boolean)
    .join(' ')
  const keywords = lang === 'zh' ? text : keywordsOf(text)
  // Without any letter, it is a calculation, which needs no search.
  return /\p{L}/u.test(keywords) ? { text, keywords, lang, most: MAX_PAGES.reply } : null
}
