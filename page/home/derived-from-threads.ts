import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { onThreadAction } from '../threads/actions'

const MIN_INTERVAL_MS = 100

let count = 0
let countedAt = -MIN_INTERVAL_MS
let isVersionRead = false
let later = 0

/**
 * A number whose change makes cached values stale. It changes ten times a second at most, and never during a drawing. If it was
 * too early for a change, another drawing follows, so that the page ends up with current values.
 */
const threadsVersion = () => {
  if (isVersionRead) return count
  isVersionRead = true
  queueMicrotask(() => {
    isVersionRead = false
  })
  if (performance.now() - countedAt >= MIN_INTERVAL_MS) {
    countedAt = performance.now()
    count++
  } else if (!later) {
    later = window.setTimeout(() => {
      later = 0
      redraw()
    }, MIN_INTERVAL_MS)
  }
  return count
}

// What the person does to a thread shows in the next drawing.
onThreadAction(() => {
  countedAt = -MIN_INTERVAL_MS
})

/**
 * Caches a value that is derived from all threads, since views are drawn in every frame while an answer arrives. A change of the
 * list, or of what `depends` returns, counts at once; a change inside a thread within a tenth of a second.
 */
export const derivedFromThreads = <T>(compute: () => T, depends: () => unknown[] = () => []) => {
  let value: T
  let lastInputs: unknown[] = []
  return (): T => {
    const inputs = [threadsVersion(), state.threads, state.threads.length, state.cards, state.i18nLang, ...depends()]
    if (inputs.some((one, index) => one !== lastInputs[index])) {
      lastInputs = inputs
      value = compute()
    }
    return value
  }
}
