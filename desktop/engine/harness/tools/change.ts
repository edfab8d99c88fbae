const linesOf = (text: string) => (text ? text.replace(/\r?\n$/, '').split(/\r?\n/) : [])

/** Unchanged lines that are shown on each side of a change. */
const AROUND = 3

/** What a text becomes, as a diff shows it. Of the lines that both begin and end with, the nearest stand there once. */
export const changeOf = (before: string, after: string) => {
  const [old, next] = [linesOf(before), linesOf(after)]
  const least = Math.min(old.length, next.length)
  let start = 0
  while (start < least && old[start] === next[start]) start++
  let end = 0
  while (end < least - start && old.at(-1 - end) === next.at(-1 - end)) end++
  const signed = (sign: string, lines: string[]) => lines.map(line => sign + line)
  const from = Math.max(0, start - AROUND)
  return [
    ...(from ? ['@@ … @@'] : []),
    ...signed(' ', old.slice(from, start)),
    ...signed('-', old.slice(start, old.length - end)),
    ...signed('+', next.slice(start, next.length - end)),
    ...signed(' ', old.slice(old.length - end).slice(0, AROUND)),
  ].join('\n')
}
