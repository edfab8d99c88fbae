import { Text } from '@codemirror/state'
import { diffArrays } from 'diff'

/** With more changed lines, they are all replaced at once: comparing them would block the page. */
const MAX_CHANGED_LINES = 2000

/** The smallest single replacement that turns one text into another. `start` is the text's place in the document. */
const difference = (old: string, now: string, start: number) => {
  const shorter = Math.min(old.length, now.length)
  let from = 0
  while (from < shorter && old[from] === now[from]) from++
  let sameAtEnd = 0
  while (sameAtEnd < shorter - from && old.at(-1 - sameAtEnd) === now.at(-1 - sameAtEnd)) sameAtEnd++
  // The editor would drop the carriage returns of a string.
  const insert = Text.of(now.slice(from, now.length - sameAtEnd).split('\n'))
  return { from: start + from, to: start + old.length - sameAtEnd, insert }
}

/**
 * The replacements that turn one text into another, one for each run of changed lines. The lines in between aren't touched, so
 * that undo still finds the places where the person has typed or deleted something.
 */
export const differences = (old: string, now: string) => {
  const [oldLines, newLines] = [old, now].map(text => text.split(/(?<=\n)/))
  const pieces = diffArrays(oldLines, newLines, { maxEditLength: MAX_CHANGED_LINES })
  if (!pieces) return [difference(old, now, 0)]
  const changes: ReturnType<typeof difference>[] = []
  let at = 0
  for (const [n, { added, removed, value }] of pieces.entries()) {
    const text = value.join('')
    const next = pieces[n + 1]
    // New lines come right after those that they replace.
    if (removed) changes.push(difference(text, next?.added ? next.value.join('') : '', at))
    else if (added && !pieces[n - 1]?.removed) changes.push(difference('', text, at))
    if (!added) at += text.length
  }
  return changes
}
