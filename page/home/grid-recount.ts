import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { onAction } from '../threads/actions'

const OFTEN = 100

let count = 0
let counted = -OFTEN
let asked = false
let later = 0

/**
 * A number that changes ten times a second at most, and never during a drawing. If it was too early for a change, another drawing
 * follows, so that the page ends up with current values.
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

// What the person does to a thread shows in the next drawing.
onAction(() => {
  counted = -OFTEN
})

/**
 * Caches a value that is derived from all threads, since views are drawn in every frame while an answer arrives. A change of the
 * list, or of what `depends` returns, counts at once; a change inside a thread within a tenth of a second.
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
