/**
 * Many people click twice where once is enough. When the first click moved or replaced what it met, the second would
 * act on something that nobody chose: the next thread, or a dialog that has just opened. So it does nothing.
 */
const met = ({ target }: Event) => (target as Element).closest?.('button') ?? target

let first: EventTarget | null = null
let strays = false

/** Nobody notices sooner what has come to where they are, in ms. */
const NOTICED = 300
let pointed = Number.NEGATIVE_INFINITY
let focused = Number.NEGATIVE_INFINITY
addEventListener('mouseover', ({ timeStamp }) => (pointed = timeStamp), true)
addEventListener('focusin', ({ timeStamp }) => (focused = timeStamp), true)

addEventListener(
  'mousedown',
  event => {
    // Who goes on clicking means what has been there for a while.
    if (event.detail < 2 || (event.detail > 2 && event.timeStamp - pointed > NOTICED)) first = met(event)
    strays = met(event) !== first
    // By the press alone a list would open, a text be marked, or the focus leave the field to which the first click led. Who
    // marks text has met no button.
    if (event.detail > 1 && first instanceof HTMLButtonElement) event.preventDefault()
  },
  true,
)
addEventListener(
  'click',
  event => {
    if (!strays || event.detail < 2) return
    event.preventDefault()
    event.stopImmediatePropagation()
  },
  true,
)

/**
 * A key that is held repeats itself, and many people press Enter twice. Both act only on what was pressed first, unless
 * something else was done in between, or the focus has been elsewhere for a while. What was pressed is held weakly: a thread that
 * the person has left since takes no memory.
 */
let held: WeakRef<EventTarget> | undefined
let since = Number.NEGATIVE_INFINITY
const somethingElse = () => {
  since = Number.NEGATIVE_INFINITY
}
addEventListener(
  'keydown',
  event => {
    if (event.key !== 'Enter') return somethingElse()
    const again = event.repeat || event.timeStamp - Math.min(since, focused) < NOTICED
    since = event.timeStamp
    if (!again) held = new WeakRef(event.target!)
    else if (event.target !== held?.deref()) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  },
  true,
)
for (const type of ['input', 'mousedown']) addEventListener(type, somethingElse, true)
