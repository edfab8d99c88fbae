/** Words that stand in every text. They find nothing, and make a search five times slower. */
const COMMON = new Set(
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

/** What people say to whoever answers, and what carries a sentence: no passage is about it. */
const TALK = new Set(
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
  всё чём сейчас хочу хочет знаю знает скажи переведи напиши объясни повтори продолжай ответ последний новый проще короче спасибо помоги помочь помогите
  再 次 更 翻 译 写 答 谢`.split(/\s+/),
)

/** How people lead up to what they want, and thank for it, in all languages. Without accents, as `fold` writes. */
const POLITE = new RegExp(
  `^[^\\p{L}\\p{N}]*(?:${[
    'ola|oi|(?:muito )?obrigad[oa]|valeu|ok|bom dia|boa tarde|boa noite|por favor|(?:voce )?(?:pode|poderia|sabe|saberia)|(?:me )?(?:diga|dizer|fal[ae]r?|cont[ae]r?|trag[ao]|trazer|mostr[ae]r?)(?: me)?',
    'hi|hello|hey|good (?:morning|afternoon|evening|night)|thank(?:s| you)(?: a lot| so much| very much)?|please|(?:can|could|would) you|do you know|(?:tell|show|give) me',
    'hola|(?:muchas )?gracias|buenos dias|buenas tardes|(?:puedes|podrias|sabes)(?: decirme)?|dime|muestrame|cuentame',
    'привет|здравствуйте|спасибо|пожалуйста|(?:не )?(?:можешь|можете|знаешь|знаете)(?: ли)?(?: ты| вы)?|(?:скажи|подскажи|расскажи|покажи)(?:те)?(?: мне)?',
  ].join('|')})(?![\\p{L}\\p{N}])`,
  'iu',
)
const POLITE_HAN = /^(?:你好|您好|谢谢|请问?|告诉我|你?知道|[，, ])+/

/** What is left of a folded sentence: of a greeting, nothing. */
export const withoutPoliteness = (sentence: string): string => {
  const rest = sentence.replace(POLITE, '').replace(POLITE_HAN, '').trim()
  return rest === sentence ? rest : withoutPoliteness(rest)
}

/** No letter has more marks than this. Putting a longer run in its order takes the square of its length. */
export const withFewMarks = (text: string) => text.replace(/(\p{M}{30})\p{M}+/gu, '$1')

/** As the index writes words: Latin letters without their accents. */
export const fold = (text: string) =>
  withFewMarks(text)
    .toLowerCase()
    .normalize('NFD')
    .replace(/(\p{Script=Latin})\p{M}+/gu, '$1')
    .normalize('NFC')

/** The index takes a Chinese sentence for one word, unless there is a blank around each character. */
export const spaced = (text: string) => text.replace(/\p{Script=Han}/gu, ' $& ')

const MOST_TERMS = 60

/** The words that a question is about, each once. */
export const wordsOf = (question: string): string[] => {
  const words = spaced(fold(question)).match(/[\p{L}\p{N}\p{Co}]+/gu) ?? []
  const telling = words.filter(word => !COMMON.has(word) && (word.length > 1 || /[\p{Script=Han}\d]/u.test(word)))
  return [...new Set(telling)].slice(0, MOST_TERMS)
}

const HAN = /\p{Script=Han}+/gu

/** Chinese has no blanks, and most of its words have two characters: any two side by side may be one. */
export const pairsOf = (characters: string) => Array.from(characters.slice(1), (second, at) => characters[at] + second)

/** Those that a passage can be about. */
export const topicsOf = (question: string) => {
  const words = wordsOf(question).filter(word => !TALK.has(word))
  const others = words.filter(word => !word.match(HAN))
  const telling = fold(question).replace(/\p{Script=Han}/gu, one => (words.includes(one) ? one : ' '))
  const chinese = (telling.match(HAN) ?? []).flatMap(run => (run.length > 1 ? pairsOf(run) : run))
  return [...new Set([...others, ...chinese])].slice(0, MOST_TERMS)
}

/** Every word of a text as the index writes it, each time that it comes. */
export const allWords = (text: string) =>
  (fold(text).match(/\p{Script=Han}+|(?:(?!\p{Script=Han})[\p{L}\p{N}\p{Co}])+/gu) ?? []).flatMap(word =>
    word.match(HAN) ? [...word, ...pairsOf(word)] : word,
  )

/**
 * As the index's query language has it: the beginning that the forms of a word share, which is longer in long words.
 * Numbers have no forms, and nearly every Russian word changes its last letter.
 */
export const termOf = (word: string) => {
  if (word.length < 4 || /\d/.test(word)) return `"${spaced(word).trim()}"`
  const shortest = /\p{Script=Cyrillic}/u.test(word) ? Math.min(5, word.length - 1) : 5
  return `"${word.slice(0, Math.max(shortest, Math.floor(0.7 * word.length)))}"*`
}

/** Tells the forms of a word from others that only begin like it. */
export const formsOf = (word: string) => {
  if (!termOf(word).endsWith('*')) return (other: string) => other === word
  const start = termOf(word).slice(1, -2)
  return (other: string) => {
    if (!other.startsWith(start)) return false
    let shared = start.length
    while (shared < word.length && word[shared] === other[shared]) shared++
    return shared >= 0.7 * Math.max(word.length, other.length)
  }
}

const LETTERS: [RegExp, string][] = [
  [/^[a-z]+$/, 'abcdefghijklmnopqrstuvwxyz'],
  [/^\p{Script=Cyrillic}+$/u, 'абвгдежзийклмнопрстуфхцчшщъыьэюяё'],
]

/** Every word that one slip of the fingers turns into this one; short words have too many neighbours to guess. */
export const nearbyWords = (word: string): string[] => {
  const letters = LETTERS.find(([script]) => script.test(word))?.[1]
  if (!letters || word.length < 6 || word.length > 20) return []
  const near = new Set<string>()
  for (let at = 0; at <= word.length; at++) {
    const [before, after] = [word.slice(0, at), word.slice(at)]
    near.add(before + after.slice(1))
    if (after.length > 1) near.add(before + after[1] + after[0] + after.slice(2))
    for (const letter of letters) near.add(before + letter + after).add(before + letter + after.slice(1))
  }
  near.delete(word)
  return [...near]
}
