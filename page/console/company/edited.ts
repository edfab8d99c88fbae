import { changedIn } from '../../../common/saved'
import { amongAnswers } from '../../account/source'
import { t } from '../../kernel/language'
import { newWork, workLine } from '../../kernel/work'

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** A stored record while somebody edits it. */
export const newEdited = <T extends object>() => {
  let seen: T | undefined
  const edited = {
    /** The stored record that the edit began with. Save only what differs from it, or you undo what others have changed since. */
    before: {} as T,
    now: {} as T,
    work: newWork(),
    get isTyped() {
      return !isSame(edited.now, edited.before)
    },
    /** The record for the form's fields, which change it in place. Until somebody types, it follows what is `stored`. */
    over(stored: T) {
      if (!edited.isTyped && !isSame(stored, seen)) {
        seen = structuredClone(stored)
        edited.before = structuredClone(stored)
        edited.now = structuredClone(stored)
      }
      return edited.now
    },
    /** Call it after saving `sent`, with the record that is stored now as `saved`. What was typed meanwhile stays. */
    settle(sent: T, saved = sent) {
      edited.before = structuredClone(saved)
      Object.assign(edited.now, changedIn(saved, sent, edited.now))
    },
  }
  return edited
}
export type Edited<T extends object> = ReturnType<typeof newEdited<T>>

/** Like `newEdited`, but the edit survives a visit to another part of the console. */
export const editedAs = <T extends object>(name: string): Edited<T> => amongAnswers(`edited/${name}`, newEdited<T>)

/** Shows beside the save button how saving goes, or that something was typed since. */
export const savingLine = ({ work, isTyped }: Edited<object>) => {
  const isOld = isTyped && work.said?.look === 'says-good'
  return workLine(isOld ? { ...work, said: undefined } : work, isTyped ? t('Ainda não salvo.') : '')
}
