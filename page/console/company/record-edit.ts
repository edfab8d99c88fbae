import { applyChanges } from '../../../common/concurrent-edits'
import { stateWithAnswers } from '../../account/source'
import { t } from '../../kernel/language'
import { newTaskRunner, workStatus } from '../../kernel/work'

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** A stored record while somebody edits it. */
export const newRecordEdit = <T extends object>() => {
  let lastStored: T | undefined
  const edited = {
    /** The stored record that the edit began with. Save only what differs from it, or you undo what others have changed since. */
    before: {} as T,
    now: {} as T,
    work: newTaskRunner(),
    get hasChanges() {
      return !isSame(edited.now, edited.before)
    },
    /** The record for the form's fields, which change it in place. Until somebody types, it follows what is `stored`. */
    fieldsFor(stored: T) {
      if (!edited.hasChanges && !isSame(stored, lastStored)) {
        lastStored = structuredClone(stored)
        edited.before = structuredClone(stored)
        edited.now = structuredClone(stored)
      }
      return edited.now
    },
    /** Call it after saving `sent`, with the record that is stored now as `saved`. What was typed meanwhile stays. */
    markSaved(sent: T, saved = sent) {
      edited.before = structuredClone(saved)
      Object.assign(edited.now, applyChanges(saved, sent, edited.now))
    },
  }
  return edited
}
export type RecordEdit<T extends object> = ReturnType<typeof newRecordEdit<T>>

/** Like `newRecordEdit`, but the edit survives a visit to another part of the console. */
export const lastingEdit = <T extends object>(name: string): RecordEdit<T> =>
  stateWithAnswers(`edited/${name}`, newRecordEdit<T>)

/** Shows beside the save button how saving goes, or that there are unsaved changes. */
export const savingLine = ({ work, hasChanges }: RecordEdit<object>) => {
  const isOld = hasChanges && work.status?.look === 'says-good'
  return workStatus(isOld ? { ...work, status: undefined } : work, hasChanges ? t('Ainda não salvo.') : '')
}
