/** Stop words. Every text has them, so they find nothing, and make a search five times slower. */
const STOP_WORDS = new Set(
  `a o e as os ao aos um uma uns umas de do da dos das em no na nos nas por pelo pela pelos pelas para pra com sem sob sobre
  entre ate que se nao sim mais muito tambem como mas ou nem ja ainda entao assim porque quando onde qual quais quem cujo
  isso isto aquilo este esta esse essa aquele aquela ele ela eles elas eu tu nos voce voces meu minha seu sua nosso nossa me
  te lhe foi sao ser tem ha esta estao era pode devem deve vai vao tinha tenho temos ter fica ficar fazer faz posso preciso
  quero gostaria diga fale explique quanto quanta quantos quantas algum alguma la ai
  the an and or of to in on at by for with from about as is are was were be been do does did can could should would will
  have has had i you he she it we they my your his her its our their this that these those there here what which who whom
  when where why how much many not no yes if so but then than also me us them please tell any some
  el los las un unos unas y del al con sin lo su sus mi mis tu tus es son fue hay muy pero cuando donde cual cuales quien
  cuanto cuanta cuantos cuantas este estos estas eso esto ese esa yo usted ustedes ellos ellas nosotros puede puedo debe
  hacer si ya tambien porque por para que se le les
  и в во не что он на я с со как а то все она так его но да ты к у же вы за бы по только ее мне было вот от меня еще нет о
  из ему теперь когда даже ну ли если уже или быть был него до вас вам сказал там потом себя ей может они тут где есть для
  мы тебя их чем была без будто чего тоже под будет кто этот того какой какая какие этого сколько это эта эти можно нужно
  的 了 是 在 我 有 和 就 不 人 都 一 上 也 很 到 说 要 去 你 会 着 没 看 好 自 己 这 那 吗 呢 吧 啊 什 么 怎 样 多 少 哪 谁 为 个 与 及 或
  能 可 以 请 问`.split(/\s+/),
)

/** Words for talking to the assistant, and words that only connect a sentence: no passage is about them. */
const FILLER_WORDS = new Set(
  `num numa dele dela disso nisso nesse nessa neste nesta desse dessa deste desta todo toda todos todas tudo favor nada cada outro
  outra mesmo mesma alguem ninguem gente coisa jeito bem certo antes depois enquanto vou estou estava sou fui seja seria sera
  deu dar dou faco fiz fez feito sei sabe saber quer queria quiser consigo consegue poderia precisa acho ficou deixa deixar
  dizem falam falando tratam traduza escreva repita repetir continue conte sugira resposta frase conversa topicos liste ultima ultimo novo
  nova simples curto longo melhor ingles portugues obrigado obrigada perfeito ajudou ajudar ajude bastante
  am don doesn didn isn just only very really one way thing something anything after before while again get got go going want
  need know make let like give write explain translate repeat list answer sentence last new simple simpler short shorter long longer
  english portuguese thanks thank help helped lot all every everything into
  otra mismo cosa bien cierto despues mientras estoy estaba soy hago hice hecho quiero quiere dicen traduce escribe explica
  repite continua respuesta conversacion nuevo corto largo mejor espanol gracias ayudar
  сейчас хочу хочет знаю знает скажи переведи напиши объясни повтори продолжай ответ последний новый проще короче спасибо помоги помочь помогите
  再 次 更 翻 译 写 答 谢`.split(/\s+/),
)

/** Matches only at the end of a sentence or clause. */
const END = '(?!-\\p{L})(?=\\s*(?:[^\\p{L}\\p{N}\\s]|$))'
/** The optional reason after a word of thanks, as in "thanks for your help". `words` are the prepositions before it. */
const thanksFor = (words: string) => `(?: (?:${words})(?: \\p{L}+){1,3}${END})?`

/**
 * Greetings, thanks and phrases that introduce a request, in all languages but Chinese, whose phrases are in `SMALL_TALK`.
 * Without accents, like the output of `fold`.
 */
const POLITE = [
  `ola|oi|opa|(?:muit\\p{L}* )?obrigad[oa](?: mesmo| de novo)?${thanksFor('por|pel[oa]s?')}|valeu${thanksFor('por|pel[oa]s?')}|ok|bom dia|boa tarde|boa noite|por favor|(?:voce )?(?:pode|poderia|sabe|saberia)|(?:me )?(?:diga|dizer|fal[ae]r?|cont[ae]r?|trag[ao]|trazer|mostr[ae]r?)(?: me)?`,
  `(?:hi|hello|hey)(?: there| all)?|good (?:morning|afternoon|evening|night)|(?:many )?thank(?:s| you)(?: a lot| so much| very much| again)?${thanksFor('for')}|okay|please|(?:can|could|would) you|do you know|(?:tell|show|give) me`,
  `hola|(?:much\\p{L}* )?gracias(?: de nuevo)?${thanksFor('por')}|buen dia|buenos dias|buenas (?:tardes|noches)|(?:puedes|podrias|sabes)(?: decirme)?|dime|muestrame|cuentame`,
  `(?:всем )?привет|здравствуй(?:те)?|добр(?:ое утро|ый день|ый вечер)|доброй ночи|(?:(?:большое|огромное) )?спасибо(?: большое| огромное| тебе| вам)*${thanksFor('за')}|ок|пожалуйста|(?:не )?(?:можешь|можете|знаешь|знаете)(?: ли)?(?: ты| вы)?|(?:скажи|подскажи|расскажи|покажи)(?:те)?(?: мне)?`,
]

/** Greetings and assents that can also begin a real question, as in "beleza natural": they only match when they stand alone. */
const REMARKS = [
  'e ai|tudo (?:bem|bom|certo|joia)(?: com voce)?|como (?:vai|voce esta)|pessoal|gente|a todos|wendric|de nada|tchau|ate (?:mais|logo|amanha)',
  '(?:(?:muito|que|ta|esta|ficou) )?(?:bom|boa|bem|beleza|blz|certo|perfeito|otimo|excelente|maravilha|legal|show|joia|bacana)',
  'entendi|entendido|combinado|fechado|sem problemas?|gostei|adorei|(?:isso |voce )?(?:me )?ajudou(?: muito| bastante)?',
  "how(?: are you|(?: is|['’]s) it going)(?: doing)?(?: today)?|everyone|you(?: a|['’])re welcome|(?:good)?bye|see you(?: later| soon| tomorrow)?",
  "(?:(?:very|all|sounds|looks|(?:that|it)(?: is|['’]s)) )*(?:good|great|nice|cool|fine|right|perfect|excellent|awesome|amazing|wonderful|helpful)",
  'alright|got it|i see|i understand|understood|(?:that )?makes sense|no problem|well done|(?:that |this )?help(?:s|ed)(?: a lot)?',
  'que tal|como estas|adios|hasta (?:luego|pronto|manana)|(?:(?:muy|esta|todo) )?(?:bien|bueno|vale|perfecto|genial|estupendo|listo)|de acuerdo|entiendo',
  'как (?:(?:у тебя|у вас|твои|ваши) )?(?:дела|поживаешь|поживаете)|всем|пока|до (?:свидания|встречи|завтра)|понял|поняла|договорились|ага|угу',
  '(?:(?:очень|вс[её]|это) )?(?:хорошо|отлично|ладно|супер|класс|здорово|прекрасно|замечательно|понятно|ясно|помогло)',
]

const beginning = (phrases: string[], end: string) =>
  new RegExp(`^[^\\p{L}\\p{N}]*(?:${phrases.join('|')})${end}`, 'iu')
const SMALL_TALK = [
  beginning(POLITE, '(?![\\p{L}\\p{N}])'),
  beginning(REMARKS, END),
  /^[^\p{L}\p{N}]*(?:(?:早上|上午|中午|下午|晚上|大家)好|早安?|晚安|嗨|好[的吧啊]?|行|没问题|明白了?|知道了|了解了?|懂了|收到|[太很][好棒]了?|不错|完美|辛苦了|不客气|再见|拜拜)(?![\p{L}\p{N}])/u,
  /^(?:你好|您好|(?:非常|十分|太|多)?(?:谢谢|感谢|多谢)[你您]?们?(?:的?(?:帮助|帮忙|回答|解答|解释|建议))?了?|请问?|告诉我|你?知道|[，, ])+/,
]

/** An assent such as "sim". It has no topic of its own, but isn't small talk either: it refers to what was offered. */
const YES = new RegExp(
  `^(?:[^\\p{L}\\p{N}]*(?:sim|claro(?: que sim?)?|com certeza|exat(?:o|amente)|isso mesmo|yes|yeah|yep|sure|of course|exactly|si|por supuesto|exacto|да|конечно|давай(?:те)?|именно|是的?|对的?|当然|嗯)${END})+`,
  'u',
)

/** Removes greetings, thanks and the like from a folded sentence. Returns '' if there is nothing else. */
export const withoutPoliteness = (sentence: string): string => {
  const stripped = SMALL_TALK.reduce((left, talk) => left.replace(talk, ''), sentence).trim()
  return stripped === sentence ? stripped : withoutPoliteness(stripped)
}

/** Cuts runs of combining marks to 30, more than any letter has: `normalize` takes quadratic time for long ones. */
export const limitCombiningMarks = (text: string) => text.replace(/(\p{M}{30})\p{M}+/gu, '$1')

/**
 * Writes a text as searches compare it: in lower case, Latin letters without accents, and "ё" as "е", which most people type
 * for it. "12ª" becomes "12".
 */
export const fold = (text: string) =>
  limitCombiningMarks(text)
    .replace(/(?<=\d)[ªº](?![\p{L}\p{N}])/gu, '')
    .toLowerCase()
    .normalize('NFD')
    .replace(/(\p{Script=Latin}|е)\p{M}+/gu, '$1')
    .normalize('NFC')

/** The index takes a Chinese sentence for one word, unless there is a blank around each character. */
export const spaceHanCharacters = (text: string) => text.replace(/\p{Script=Han}/gu, ' $& ')

const MAX_TERMS = 60

/** The words that a question is about, each once. */
export const contentWordsOf = (question: string): string[] => {
  const words = spaceHanCharacters(fold(question)).match(/[\p{L}\p{N}\p{Co}]+/gu) ?? []
  const meaningful = words.filter(
    word => !STOP_WORDS.has(word) && (word.length > 1 || /[\p{Script=Han}\d]/u.test(word)),
  )
  return [...new Set(meaningful)].slice(0, MAX_TERMS)
}

const HAN = /\p{Script=Han}+/gu
/** The first Han character. Most words have none, and comparing them with this one is much faster than a pattern. */
const FIRST_HAN = '\u2e80'

/** Chinese has no blanks, and most of its words have two characters: any two side by side may be one. */
export const pairsOf = (characters: string) => Array.from(characters.slice(1), (second, at) => characters[at] + second)

/** Numbers together with the word before them, such as "contrato 7", which tells one contract from the others. */
const numberedIn = (words: string[]) =>
  words.slice(1).flatMap((number, at) => {
    const word = words[at]
    return /^\d+$/.test(number) && /^\p{L}{2}/u.test(word) && !STOP_WORDS.has(word) ? `${word} ${number}` : []
  })

const WORD = /\p{Script=Han}+|(?:(?!\p{Script=Han})[\p{L}\p{N}\p{Co}])+/gu

/** The words, Chinese pairs and numbered names of a question that a passage can be about. */
export const topicsOf = (question: string) => {
  const asked = fold(question).replace(YES, '')
  const words = contentWordsOf(asked).filter(word => !FILLER_WORDS.has(word))
  const others = words.filter(word => !word.match(HAN))
  const meaningful = asked.replace(/\p{Script=Han}/gu, one => (words.includes(one) ? one : ' '))
  const chinese = (meaningful.match(HAN) ?? []).flatMap(run => (run.length > 1 ? pairsOf(run) : run))
  return [...new Set([...others, ...chinese, ...numberedIn(asked.match(WORD) ?? [])])].slice(0, MAX_TERMS)
}

/** All words, Chinese characters and pairs, and numbered names of a text as the index writes them, with repetitions. */
export const allWords = (text: string) => {
  const words = fold(text).match(WORD) ?? []
  const expanded = words.flatMap(word => (word >= FIRST_HAN && word.match(HAN) ? [...word, ...pairsOf(word)] : word))
  return [...expanded, ...numberedIn(words)]
}

/**
 * The beginning that all forms of a word share, longer for long words: nearly every Russian word changes its last letter. Short
 * words and those with digits have none.
 */
export const stemOf = (word: string) => {
  if (word.length < 4 || /\d/.test(word)) return null
  const shortest = /\p{Script=Cyrillic}/u.test(word) ? Math.min(5, word.length - 1) : 5
  return word.slice(0, Math.max(shortest, Math.floor(0.7 * word.length)))
}

/**
 * A word as documents may write it: the index has "ё" where they do. Hardly any word has two, or more than 30 letters. A text
 * without blanks is one word of any length, and each spelling is one more search.
 */
const spellingsOf = (word: string) => [
  word,
  ...Array.from(word.slice(0, 30).matchAll(/е/g), ({ index }) => `${word.slice(0, index)}ё${word.slice(index + 1)}`),
]

/** A word in the index's query language, with all its forms. Numbers, also after a word, only have ordinal ones. */
export const searchTermOf = (word: string) => {
  const stem = stemOf(word)
  const ends = /\d$/.test(word) ? ['"', 'ª"', 'º"'] : [stem ? '"*' : '"']
  return spellingsOf(stem ?? spaceHanCharacters(word).trim())
    .flatMap(one => ends.map(end => `"${one}${end}`))
    .join(' OR ')
}

/** Returns a check that tells the forms of a word from other words that only begin alike. */
export const formMatcher = (word: string) => {
  const stem = stemOf(word)
  if (!stem) return (other: string) => other === word
  return (other: string) => {
    if (!other.startsWith(stem)) return false
    let shared = stem.length
    while (shared < word.length && word[shared] === other[shared]) shared++
    return shared >= 0.7 * Math.max(word.length, other.length)
  }
}

const LETTERS: [RegExp, string][] = [
  [/^[a-z]+$/, 'abcdefghijklmnopqrstuvwxyz'],
  [/^\p{Script=Cyrillic}+$/u, 'абвгдежзийклмнопрстуфхцчшщъыьэюяё'],
]

/** All words that are one typing error away from this one. None for short words, which have too many such neighbours. */
export const typosOf = (word: string): string[] => {
  const letters = LETTERS.find(([script]) => script.test(word))?.[1]
  if (!letters || word.length < 6 || word.length > 20) return []
  const typos = new Set<string>()
  for (let at = 0; at <= word.length; at++) {
    const [before, after] = [word.slice(0, at), word.slice(at)]
    typos.add(before + after.slice(1))
    if (after.length > 1) typos.add(before + after[1] + after[0] + after.slice(2))
    for (const letter of letters) typos.add(before + letter + after).add(before + letter + after.slice(1))
  }
  typos.delete(word)
  return [...typos]
}
