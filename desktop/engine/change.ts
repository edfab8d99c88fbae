import { diffArrays } from 'diff'

const linesOf = (text: string) => (text ? text.replace(/\r?\n$/, '').split(/\r?\n/) : [])

/** Unchanged lines that are shown on each side of a change. */
const AROUND = 3
/** With more lines that come and go, a text is shown as a new one: looking for the rest would hold up the window. */
const MOST = 2000

const signed = (sign: string, lines: string[]) => lines.map(line => sign + line)

/** All lines of both texts, each with its sign. */
const compare = (old: string[], next: string[]) => {
  const pieces = diffArrays(old, next, { maxEditLength: MOST })
  if (!pieces) return [...signed('-', old), ...signed('+', next)]
  return pieces.flatMap(({ added, removed, value }) => signed(added ? '+' : removed ? '-' : ' ', value))
}

/** What a text becomes, as a diff shows it: each change with the lines around it. */
export const changeOf = (before: string, after: string) => {
  const lines = compare(linesOf(before), linesOf(after))
  const shown = new Set<number>()
  lines.forEach((line, at) => {
    if (line[0] !== ' ') for (let near = at - AROUND; near <= at + AROUND; near++) shown.add(near)
  })
  return lines
    .flatMap((line, at) => (shown.has(at) ? (at && !shown.has(at - 1) ? ['@@ … @@', line] : [line]) : []))
    .join('\n')
}
