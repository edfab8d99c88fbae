import { follow, isText } from './typing'

/*
 * Keys and clicks are for what the person saw when they made them. Whatever has come to that place since gets none: the next
 * thread, or a dialog that has just opened.
 */

/** How long people take to notice what has come to where they are, in ms. */
const NOTICED = 300
let pointed = Number.NEGATIVE_INFINITY
let focused = Number.NEGATIVE_INFINITY
follow('mouseover', ({ timeStamp }) => (pointed = timeStamp))
follow('focusin', ({ timeStamp }) => (focused = timeStamp))

const drop = (event: Event) => {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Many people click twice where once is enough: the second click acts only on what the first one met. */
const met = ({ target }: Event) => (target as Element).closest?.('button') ?? target

let first: EventTarget | null = null
let strays = false

follow('mousedown', event => {
  // Who goes on clicking means what has been there for a while.
  if (event.detail < 2 || (event.detail > 2 && event.timeStamp - pointed > NOTICED)) first = met(event)
  strays = met(event) !== first
  // By the press alone a list would open, a text be marked, or the focus leave the field to which the first click led. Who
  // marks text has met no button.
  if (event.detail > 1 && first instanceof HTMLButtonElement) event.preventDefault()
})
follow('click', event => strays && event.detail > 1 && drop(event))

/**
 * A key that is held repeats itself, and many people press Enter twice. Both act only on what was pressed first, unless
 * something else was done in between, or the focus has been elsewhere for a while. What was pressed is held weakly: a thread that
 * the person has left since takes no memory.
 */
let held: WeakRef<EventTarget> | undefined
let since = Number.NEGATIVE_INFINITY

/** The page takes the focus from there: a key that comes right after was meant for it, as if it had been pressed before. */
export const keepPresses = (from: HTMLElement) => {
  held = new WeakRef(from)
  since = performance.now()
}

const somethingElse = () => {
  since = Number.NEGATIVE_INFINITY
}
follow('input', somethingElse)
follow('mousedown', somethingElse)
follow('keydown', event => {
  const { key, timeStamp, repeat } = event
  // An editor shows no more of itself than its frame.
  const target = event.composedPath()[0] as Element
  if (key !== 'Enter' && (key !== ' ' || isText(target))) return somethingElse()
  const again = repeat || timeStamp - Math.min(since, focused) < NOTICED
  since = timeStamp
  if (!again) held = new WeakRef(target)
  else if (target !== held?.deref()) drop(event)
})
