import type { Talk } from './talk'

const words = new Intl.Segmenter(undefined, { granularity: 'word' })

export const wordsOf = (text: string) =>
  [...words.segment(text.toLowerCase())].flatMap(({ segment }) => segment.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [])

/** A name as no more than its words, by the alphabet: it is found by them, and asks for nothing. */
export const wordsIn = (name: string) => wordsOf(name).sort().join(' ')

/** A tag as it is written on other threads: a model may know no more than its words. */
export const asWritten = (tags: string[], tag: string) => {
  const isIt = (one: string) => one.toLowerCase() === tag.toLowerCase() || wordsIn(one) === tag
  return tags.includes(tag) ? tag : (tags.find(isIt) ?? tag)
}

/** A thread's tags without the one that a model means. It may know no more than the words of it. */
export const withoutTag = (tags: string[], tag: string) => {
  const words = tags.includes(tag) ? '' : wordsIn(tag)
  return tags.filter(one => (words ? wordsIn(one) !== words : one !== tag))
}

/** Whether they have said a word, or a longer form of it. A few letters may begin anything. */
const hasSaid =
  ({ said }: Talk) =>
  (word: string) =>
    said.has(word) || (word.length > 3 && [...said].some(one => one.startsWith(word)))

/** Whether they have said each word of a text. */
export const isSaid = (text: string, talk: Talk) => wordsOf(text).every(hasSaid(talk))

/** Whether they mean a thread: models write the titles, and people say one word of them. */
export const isNamed = (title: string, talk: Talk) =>
  wordsOf(title)
    .filter(word => /.{4}|\p{Script=Han}{2}/u.test(word))
    .some(hasSaid(talk)) || isSaid(title, talk)
