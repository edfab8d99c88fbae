const linesOf = (text: string) => (text ? text.replace(/\r?\n$/, '').split(/\r?\n/) : [])

/** Unchanged lines that are shown on each side of a change. */
const AROUND = 3

/** Where each line stands that comes only once. */
const placesOf = (lines: string[]) => {
  const places = new Map<string, number>()
  for (const [at, line] of lines.entries()) places.set(line, places.has(line) ? -1 : at)
  return places
}

interface Pair {
  old: number
  next: number
  before?: Pair
}

/** The lines that come once in both texts, the most of them that keep their order. */
const keptIn = (old: string[], next: string[]) => {
  const places = placesOf(next)
  /** By how many pairs end there: the one that ends first. */
  const ends: Pair[] = []
  for (const [line, at] of placesOf(old)) {
    const place = places.get(line) ?? -1
    if (at < 0 || place < 0) continue
    let [low, high] = [0, ends.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (ends[middle].next < place) low = middle + 1
      else high = middle
    }
    ends[low] = { old: at, next: place, before: ends[low - 1] }
  }
  const kept: Pair[] = []
  for (let pair = ends.at(-1); pair; pair = pair.before) kept.push(pair)
  return kept.reverse()
}

/** All lines of both texts, each with its sign. */
const compare = (old: string[], next: string[]): string[] => {
  const least = Math.min(old.length, next.length)
  let start = 0
  while (start < least && old[start] === next[start]) start++
  let end = 0
  while (end < least - start && old.at(-1 - end) === next.at(-1 - end)) end++
  const [gone, come] = [old, next].map(lines => lines.slice(start, lines.length - end))
  const signed = (sign: string, lines: string[]) => lines.map(line => sign + line)
  const kept = keptIn(gone, come)
  const changed: string[][] = []
  const from = { old: 0, next: 0 }
  for (const pair of kept) {
    changed.push(compare(gone.slice(from.old, pair.old), come.slice(from.next, pair.next)), [` ${gone[pair.old]}`])
    Object.assign(from, { old: pair.old + 1, next: pair.next + 1 })
  }
  const rest = [gone.slice(from.old), come.slice(from.next)]
  changed.push(kept.length ? compare(rest[0], rest[1]) : [...signed('-', rest[0]), ...signed('+', rest[1])])
  return [...signed(' ', old.slice(0, start)), ...changed.flat(), ...signed(' ', old.slice(old.length - end))]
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
