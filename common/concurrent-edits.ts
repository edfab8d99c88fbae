import { hashOf } from './hash'

/** The response to a save. With `now`, the record had been changed by somebody else: nothing was saved, and this is its state. */
export interface SaveResult<T> {
  now?: T
}

/** Whether a save is based on the present record. Older pages don't send `from`, and are let through. */
export const isBasedOn = (from: string | undefined, now: unknown) => from === undefined || from === hashOf(now)

/** Splits a text into lines, each with the empty lines after it. */
const linesOf = (text: string) => text.split(/(?<=\n)(?!\n)/)

/**
 * Merges a person's `text` into the `stored` one. If that is still one of `bases`, the versions that the person has edited, it is
 * replaced. Otherwise both are kept, and lines that they share only once.
 */
export const mergeText = (stored: string, text: string, ...bases: string[]) => {
  if (bases.includes(stored) || text.includes(stored)) return text
  if (stored.includes(text)) return stored
  const storedLines = new Set(linesOf(stored).map(line => line.trim()))
  const newLines = linesOf(text).filter(line => !storedLines.has(line.trim()))
  return `${stored}\n\n${newLines.join('')}`.trim()
}

/** Returns the fields of `now` that differ from `before`. */
export const changedFields = <T extends object>(before: T, now: T): T => {
  const old = new Map(Object.entries(before))
  const isNew = ([name, value]: [string, unknown]) => JSON.stringify(value) !== JSON.stringify(old.get(name))
  return Object.fromEntries(Object.entries(now).filter(isNew)) as T
}

/** Applies a person's changes, from `before` to `now`, to the `stored` record. Removed fields are removed there too. */
export const applyChanges = <T extends object>(stored: T, before: T, now: T): T => {
  const removed = Object.keys(before).filter(name => !Object.hasOwn(now, name))
  const kept = Object.entries(stored).filter(([name]) => !removed.includes(name))
  return { ...Object.fromEntries(kept), ...changedFields(before, now) } as T
}

/** Whether two people have changed the same field of `before` in different ways, so that a person has to decide. */
export const hasConflict = <T extends object>(before: T, mine: T, theirs: T) => {
  const others = changedFields(before, theirs)
  return Object.keys(changedFields(theirs, applyChanges(theirs, before, mine))).some(name =>
    Object.hasOwn(others, name),
  )
}
