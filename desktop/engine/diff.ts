import { diffArrays } from 'diff'

const linesOf = (text: string) => (text ? text.replace(/\r?\n$/, '').split(/\r?\n/) : [])

/** Unchanged lines that are shown on each side of a change. */
const CONTEXT_LINES = 3
/** With more changed lines, the diff replaces the whole text: comparing them would block the program. */
const MAX_CHANGED_LINES = 2000

const withSign = (sign: string, lines: string[]) => lines.map(line => sign + line)

/** All lines of both texts, each with its sign in a diff. */
const compare = (old: string[], next: string[]) => {
  const pieces = diffArrays(old, next, { maxEditLength: MAX_CHANGED_LINES })
  if (!pieces) return [...withSign('-', old), ...withSign('+', next)]
  return pieces.flatMap(({ added, removed, value }) => withSign(added ? '+' : removed ? '-' : ' ', value))
}

/** The diff between two texts: all changes, each with a few lines around it. */
export const diffOf = (before: string, after: string) => {
  const lines = compare(linesOf(before), linesOf(after))
  const shown = new Set<number>()
  lines.forEach((line, at) => {
    if (line[0] !== ' ') for (let near = at - CONTEXT_LINES; near <= at + CONTEXT_LINES; near++) shown.add(near)
  })
  return lines
    .flatMap((line, at) => (shown.has(at) ? (at && !shown.has(at - 1) ? ['@@ … @@', line] : [line]) : []))
    .join('\n')
}
