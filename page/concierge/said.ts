import type { Talk } from './talk'

const words = new Intl.Segmenter(undefined, { granularity: 'word' })

/** A name as no more than its words, by the alphabet: it is found by them, and asks for nothing. */
export const wordsIn = (name: string) => {
  const all = [...words.segment(name.toLowerCase())].flatMap(
    ({ segment }) => segment.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [],
  )
  return all.sort().join(' ')
}

/** A thread's tags without the one that a model means. It may know no more than the words of it. */
export const withoutTag = (tags: string[], tag: string) => {
  const words = tags.includes(tag) ? '' : wordsIn(tag)
  return tags.filter(one => (words ? wordsIn(one) !== words : one !== tag))
}

/** Whether they have said each word of a text. */
export const isSaid = (text: string, { said }: Talk) =>
  (text.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? []).every(word => said.includes(word))
