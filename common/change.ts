import { undisguised } from './text'

const KINDS: Record<string, string> = { '+': 'added', '-': 'deleted', '@': 'hunk' }

/**
 * What becomes of a file, from lines with the signs of a diff. Neighbours of one kind are one piece, so that a long file costs
 * no more than a short one.
 */
export const piecesOf = (change: string) =>
  (undisguised(change).match(/([^\n])[^\n]*(?:\n\1[^\n]*)*/g) ?? []).map(text => ({ text, kind: KINDS[text[0]] ?? '' }))

/** How many lines come and go. */
export const countsOf = (change: string) =>
  [/^\+/gm, /^-/gm].map(sign => change.match(sign)?.length ?? 0) as [plus: number, minus: number]
