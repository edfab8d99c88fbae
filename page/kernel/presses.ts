import { follow, isText } from './typing'

/*
 * Keys and clicks are meant for what the person saw when pressing. Repeated ones are dropped when they would hit something that
 * has only just appeared there, such as the next thread or a new dialog.
 */

/** How long people take to notice that something new is at their pointer or focus, in ms. */
const NOTICED = 300
let pointed = Number.NEGATIVE_INFINITY
let focused = Number.NEGATIVE_INFINITY
follow('mouseover', ({ timeStamp }) => (pointed = timeStamp))
follow('focusin', ({ timeStamp }) => (focused = timeStamp))

const drop = (event: Event) => {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** The clicked button or element. Many people click twice where once is enough: the second click only counts on the same one. */
const targetOf = ({ target }: Event) => (target as Element).closest?.('button') ?? target

let first: EventTarget | null = null
let isStray = false

follow('mousedown', event => {
  // From the third click on, the person means what has been under the pointer for a while.
  if (event.detail < 2 || (event.detail > 2 && event.timeStamp - pointed > NOTICED)) first = targetOf(event)
  isStray = targetOf(event) !== first
  // The press alone would open a select, mark text, or take the focus from a field that the first click opened. After a first
  // click on text it passes, since a double click marks a word.
  if (event.detail > 1 && first instanceof HTMLButtonElement) event.preventDefault()
})
follow('click', event => isStray && event.detail > 1 && drop(event))

/**
 * Where Enter or the space bar was first pressed. Repeats, by holding the key or pressing twice, count only there, unless the
 * person did something else in between or the focus has been elsewhere for a while. A weak reference, so that a thread that the
 * person has left can be freed.
 */
let held: WeakRef<EventTarget> | undefined
let since = Number.NEGATIVE_INFINITY

/** Call it when the page itself moves the focus: keys pressed right after count only for `from`. */
export const keepPresses = (from: HTMLElement) => {
  held = new WeakRef(from)
  since = performance.now()
}

const endPress = () => {
  since = Number.NEGATIVE_INFINITY
}
follow('input', endPress)
follow('mousedown', endPress)
follow('keydown', event => {
  const { key, timeStamp, repeat } = event
  // The event's `target` is only the host of an editor's shadow root.
  const target = event.composedPath()[0] as Element
  if (key !== 'Enter' && (key !== ' ' || isText(target))) return endPress()
  const again = repeat || timeStamp - Math.min(since, focused) < NOTICED
  since = timeStamp
  if (!again) held = new WeakRef(target)
  else if (target !== held?.deref()) drop(event)
})
