import { revealHidden } from './text'

const KINDS: Record<string, string> = { '+': 'added', '-': 'deleted', '@': 'hunk' }

/** Splits a diff into runs of lines of one kind, so that drawing a long file costs no more than a short one. */
export const diffRuns = (diff: string) =>
  (revealHidden(diff).match(/([^\n])[^\n]*(?:\n\1[^\n]*)*/g) ?? []).map(text => ({
    text,
    kind: KINDS[text[0]] ?? '',
  }))

/** The numbers of added and of deleted lines. */
export const diffCounts = (diff: string) =>
  [/^\+/gm, /^-/gm].map(sign => diff.match(sign)?.length ?? 0) as [plus: number, minus: number]
