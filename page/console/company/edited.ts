import type { Grants, Switches } from '../../../common/access'
import { changed, changedIn } from '../../../common/saved'

/** Limits that are stored, while somebody edits them here. */
export interface Edited<T extends Grants | Switches> {
  /** What the fields show, and change in place. Until somebody types, it is what is stored, whoever else changed that. */
  over(stored: T): T
  /** What was typed, without what stood there before: saved again, that would undo what others have set meanwhile. */
  changes(): T
  /** What is stored by now with that in it, for what is saved as a whole. */
  onto(stored: T): T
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
