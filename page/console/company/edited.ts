import type { Grants, Switches } from '../../../common/access'

/** Limits that are stored, while somebody edits them here. */
export interface Edited<T extends Grants | Switches> {
  /** What the fields show, and change in place. Until somebody types, it is what is stored, whoever else changed that. */
  over(stored: T): T
  /** What was typed, without what stood there before: saved again, that would undo what others have set meanwhile. */
  changes(): T
  /** What is stored by now with that in it, for what is saved as a whole. */
  onto(stored: T): T
}

/** The entries that aren't as before. */
export const changed = <T extends Grants | Switches>(before: T, now: T) => {
  const old = new Map(Object.entries(before))
  const isNew = ([name, value]: [string, unknown]) => JSON.stringify(value) !== JSON.stringify(old.get(name))
  return Object.fromEntries(Object.entries(now).filter(isNew)) as T
}

/** The same on top of what is stored by now. An entry that was taken away here goes there too. */
export const changedIn = <T extends Grants | Switches>(stored: T, before: T, now: T): T => {
  const gone = Object.keys(before).filter(name => !Object.hasOwn(now, name))
  const kept = Object.entries(stored).filter(([name]) => !gone.includes(name))
  return { ...Object.fromEntries(kept), ...changed(before, now) } as T
}

export const newEdited = <T extends Grants | Switches>(): Edited<T> => {
  let before = '{}'
  let now = {} as T
  return {
    over(stored) {
      const text = JSON.stringify(stored)
      if (text !== before && JSON.stringify(now) === before) {
        before = text
        now = structuredClone(stored)
      }
      return now
    },
    changes: () => changed<T>(JSON.parse(before), now),
    onto: stored => changedIn<T>(stored, JSON.parse(before), now),
  }
}
