import { printOf } from './print'

/** What answers a save. `now`: somebody has changed the record since the state that it was made from, and nothing was saved. */
export interface Saved<T> {
  now?: T
}

/** Whether a save was made from what stands there now. Pages of older versions don't say. */
export const isMadeFrom = (from: string | undefined, now: unknown) => from === undefined || from === printOf(now)

/** Each line with the empty ones behind it. */
const linesOf = (text: string) => text.split(/(?<=\n)(?!\n)/)

/**
 * What stands once somebody has written a text over one of `from`. Where another stands by now, all that both say, and once what
 * they have in common.
 */
export const writtenOver = (there: string, text: string, ...from: string[]) => {
  if (from.includes(there) || text.includes(there)) return text
  if (there.includes(text)) return there
  const said = new Set(linesOf(there).map(line => line.trim()))
  const more = linesOf(text).filter(line => !said.has(line.trim()))
  return `${there}\n\n${more.join('')}`.trim()
}

/** The entries that aren't as before. */
export const changed = <T extends object>(before: T, now: T): T => {
  const old = new Map(Object.entries(before))
  const isNew = ([name, value]: [string, unknown]) => JSON.stringify(value) !== JSON.stringify(old.get(name))
  return Object.fromEntries(Object.entries(now).filter(isNew)) as T
}

/** The same on top of what is stored by now. An entry that was taken away here goes there too. */
export const changedIn = <T extends object>(stored: T, before: T, now: T): T => {
  const gone = Object.keys(before).filter(name => !Object.hasOwn(now, name))
  const kept = Object.entries(stored).filter(([name]) => !gone.includes(name))
  return { ...Object.fromEntries(kept), ...changed(before, now) } as T
}

/** Whether both have changed one entry since, and not to the same. Then only a person can join them. */
export const collide = <T extends object>(before: T, mine: T, theirs: T) => {
  const others = changed(before, theirs)
  return Object.keys(changed(theirs, changedIn(theirs, before, mine))).some(name => Object.hasOwn(others, name))
}
