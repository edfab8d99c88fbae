import type { Talk } from './talk'

const words = new Intl.Segmenter(undefined, { granularity: 'word' })

export const wordsOf = (text: string) =>
  [...words.segment(text.toLowerCase())].flatMap(({ segment }) => segment.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [])

/** A name as its sorted words. They are enough to recognise it, but can't instruct the model. */
export const sortedWords = (name: string) => wordsOf(name).sort().join(' ')

/** The existing spelling of a tag, of which the model may only know the sorted words. */
export const existingSpelling = (tags: string[], tag: string) => {
  const isSame = (one: string) => one.toLowerCase() === tag.toLowerCase() || sortedWords(one) === tag
  return tags.includes(tag) ? tag : (tags.find(isSame) ?? tag)
}

/** A thread's tags without the given one, of which the model may only know the sorted words. */
export const withoutTag = (tags: string[], tag: string) => {
  const words = tags.includes(tag) ? '' : sortedWords(tag)
  return tags.filter(one => (words ? sortedWords(one) !== words : one !== tag))
}

/** Whether the person has written a word, or a longer form of it if it has at least four letters. */
const hasSaid =
  ({ said }: Talk) =>
  (word: string) =>
    said.has(word) || (word.length > 3 && [...said].some(one => one.startsWith(word)))

/** Whether the person has written every word of a text. */
export const isByPerson = (text: string, talk: Talk) => wordsOf(text).every(hasSaid(talk))

/** Whether the person has named a thread. One longer word of the title is enough, since models write the titles. */
export const isNamedByPerson = (title: string, talk: Talk) =>
  wordsOf(title)
    .filter(word => /.{4}|\p{Script=Han}{2}/u.test(word))
    .some(hasSaid(talk)) || isByPerson(title, talk)
