import { changedIn } from '../../../common/saved'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'

interface Said {
  text: string
  look?: 'says-good' | 'says-warn' | 'says-bad'
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** Something that is stored, while somebody edits it here. */
export const newEdited = <T extends object>() => {
  let seen: T | undefined
  const edited = {
    /** What it was made from. Saved as a whole, it would undo what others have set meanwhile. */
    before: {} as T,
    now: {} as T,
    busy: false,
    /** What came of the last work. */
    said: undefined as Said | undefined,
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
    touch() {
      if (!edited.busy) edited.said = undefined
      redraw()
    },
    /** Does something for it, once at a time, and tells what came of that; nothing where the person heard it already. */
    async work(task: () => Promise<Said | undefined>, begun = '') {
      if (edited.busy) return
      Object.assign(edited, { busy: true, said: { text: begun } })
      redraw()
      const said = await task().catch((error): Said => ({ text: (error as Error).message, look: 'says-bad' }))
      Object.assign(edited, { busy: false, said })
      redraw()
    },
    /** `sent` was saved, and `saved` stands there now. What was typed since stays. */
    settle(sent: T, saved = sent) {
      edited.before = saved
      Object.assign(edited.now, changedIn(saved, sent, edited.now))
    },
  }
  return edited
}
export type Edited<T extends object> = ReturnType<typeof newEdited<T>>

/** The same for what outlasts a look at another part of the console. With the answers it goes. */
export const editedAs = <T extends object>(name: string): Edited<T> => {
  const all = state.answers
  const known = all.get(`edited/${name}`) ?? { value: newEdited<T>() }
  all.set(`edited/${name}`, known)
  return known.value as Edited<T>
}

/** How it goes, beside the button that saves it. */
export const savingLine = ({
  busy,
  said,
  isTyped,
}: Edited<object>) => html`<span role="status" class=${said?.look ?? 'muted'}>
  ${busy ? icon('loader-circle', 'ic-spin') : ''} ${said?.text || (isTyped && !busy ? t('Ainda não salvo.') : '')}
</span>`
