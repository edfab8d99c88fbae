import type { Talk } from './talk'

/* What the person has said themselves is theirs, wherever else it stands. */

/** Of a name, the words that they have said. */
export const asSaid = (name: string, { said }: Pick<Talk, 'said'>) =>
  name
    .replace(/\p{Script=Han}|(?:(?!\p{Script=Han})[\p{L}\p{M}\p{N}])+|./gsu, word =>
      /^(\p{Script=Han}|...+)$/u.test(word) && said.includes(word.toLowerCase()) ? word : ' ',
    )
    .replace(/ +/g, ' ')
    .trim()

/** Whether they have said each word of a text. */
export const isSaid = (text: string, { said }: Talk) =>
  (text.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? []).every(word => said.includes(word))
