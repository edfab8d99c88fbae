import { changedIn } from '../../../common/saved'
import { amongAnswers } from '../../account/source'
import { t } from '../../kernel/language'
import { newWork, workLine } from '../../kernel/work'

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** Something that is stored, while somebody edits it here. */
export const newEdited = <T extends object>() => {
  let seen: T | undefined
  const edited = {
    /** What it was made from. Saved as a whole, it would undo what others have set meanwhile. */
    before: {} as T,
    now: {} as T,
    work: newWork(),
    get isTyped() {
      return !isSame(edited.now, edited.before)
    },
    /** What the fields show, and change in place. Until somebody types, it is what is stored, whoever else changed that. */
    over(stored: T) {
      if (!edited.isTyped && !isSame(stored, seen)) {
        seen = structuredClone(stored)
        edited.before = structuredClone(stored)
        edited.now = structuredClone(stored)
      }
      return edited.now
    },
    /** `sent` was saved, and `saved` stands there now. What was typed since stays. */
    settle(sent: T, saved = sent) {
      edited.before = structuredClone(saved)
      Object.assign(edited.now, changedIn(saved, sent, edited.now))
    },
  }
  return edited
}
export type Edited<T extends object> = ReturnType<typeof newEdited<T>>

/** The same for what outlasts a look at another part of the console. */
export const editedAs = <T extends object>(name: string): Edited<T> => amongAnswers(`edited/${name}`, newEdited<T>)

/** How saving it goes, beside its button. What was typed meanwhile isn't saved. */
export const savingLine = ({ work, isTyped }: Edited<object>) => {
  const isOld = isTyped && work.said?.look === 'says-good'
  return workLine(isOld ? { ...work, said: undefined } : work, isTyped ? t('Ainda não salvo.') : '')
}
