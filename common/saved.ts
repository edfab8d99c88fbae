import { printOf } from './print'

/** The response to a save. With `now`, the record had been changed by somebody else: nothing was saved, and this is its state. */
export interface Saved<T> {
  now?: T
}

/** Whether a save is based on the present record. Older pages don't send `from`, and are let through. */
export const isMadeFrom = (from: string | undefined, now: unknown) => from === undefined || from === printOf(now)

/** Splits a text into lines, each with the empty lines after it. */
const linesOf = (text: string) => text.split(/(?<=\n)(?!\n)/)

/**
 * Merges a person's `text` into the stored one, `there`. If the stored text is one of `from`, which the person has edited, it is
 * replaced. Otherwise both are kept, and lines that they share only once.
 */
export const writtenOver = (there: string, text: string, ...from: string[]) => {
  if (from.includes(there) || text.includes(there)) return text
  if (there.includes(text)) return there
  const said = new Set(linesOf(there).map(line => line.trim()))
  const more = linesOf(text).filter(line => !said.has(line.trim()))
  return `${there}\n\n${more.join('')}`.trim()
}

/** Returns the fields of `now` that differ from `before`. */
export const changed = <T extends object>(before: T, now: T): T => {
  const old = new Map(Object.entries(before))
  const isNew = ([name, value]: [string, unknown]) => JSON.stringify(value) !== JSON.stringify(old.get(name))
  return Object.fromEntries(Object.entries(now).filter(isNew)) as T
}

/** Applies a person's changes, from `before` to `now`, to the `stored` record. Removed fields are removed there too. */
export const changedIn = <T extends object>(stored: T, before: T, now: T): T => {
  const gone = Object.keys(before).filter(name => !Object.hasOwn(now, name))
  const kept = Object.entries(stored).filter(([name]) => !gone.includes(name))
  return { ...Object.fromEntries(kept), ...changed(before, now) } as T
}

/** Whether two people have changed the same field of `before` in different ways, so that a person has to decide. */
export const collide = <T extends object>(before: T, mine: T, theirs: T) => {
  const others = changed(before, theirs)
  return Object.keys(changed(theirs, changedIn(theirs, before, mine))).some(name => Object.hasOwn(others, name))
}
