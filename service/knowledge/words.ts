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

/** As the index's query language has it: the beginning that the forms of a word share. Numbers have no forms. */
export const termOf = (word: string) => (word.length < 4 || /\d/.test(word) ? `"${word}"` : `"${word.slice(0, 5)}"*`)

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
