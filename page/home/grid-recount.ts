import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { onAction } from '../threads/actions'

const OFTEN = 100

let count = 0
let counted = -OFTEN
let asked = false
let later = 0

/**
 * The same number for a whole drawing, and a new one ten times a second at most. After a burst of drawings comes one
 * more with a new number, so that a page at rest shows what is true.
 */
const recount = () => {
  if (asked) return count
  asked = true
  queueMicrotask(() => {
    asked = false
  })
  if (performance.now() - counted >= OFTEN) {
    counted = performance.now()
    count++
  } else if (!later) {
    later = window.setTimeout(() => {
      later = 0
      redraw()
    }, OFTEN)
  }
  return count
}

// What a person just did with a thread shows in the next drawing.
onAction(() => {
  counted = -OFTEN
})

/**
 * Keeps something that is worked out from all threads, for views that are drawn in every frame while a reply arrives.
 * A change of the list, or of what it `depends` on, shows at once; one inside a thread within a tenth of a second.
 */
export const recounted = <T>(work: () => T, depends: () => unknown[] = () => []) => {
  let value: T
  let known: unknown[] = []
  return (): T => {
    const now = [recount(), state.threads, state.threads.length, state.cards, state.i18nLang, ...depends()]
    if (now.some((one, index) => one !== known[index])) {
      known = now
      value = work()
    }
    return value
  }
}
