import { isTextField, onWindowEvent } from './typing'

/*
 * Keys and clicks are meant for what the person saw when pressing. Repeated ones are dropped when they would hit something that
 * has only just appeared there, such as the next thread or a new dialog.
 */

/** How long people take to notice that something new is at their pointer or focus, in ms. */
const REACTION_MS = 300
let hoveredAt = Number.NEGATIVE_INFINITY
let focusedAt = Number.NEGATIVE_INFINITY
onWindowEvent('mouseover', ({ timeStamp }) => (hoveredAt = timeStamp))
onWindowEvent('focusin', ({ timeStamp }) => (focusedAt = timeStamp))

const drop = (event: Event) => {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** The clicked button or element. Many people click twice where once is enough: the second click only counts on the same one. */
const targetOf = ({ target }: Event) => (target as Element).closest?.('button') ?? target

let firstTarget: EventTarget | null = null
let isStray = false

onWindowEvent('mousedown', event => {
  // From the third click on, the person means what has been under the pointer for a while.
  if (event.detail < 2 || (event.detail > 2 && event.timeStamp - hoveredAt > REACTION_MS)) firstTarget = targetOf(event)
  isStray = targetOf(event) !== firstTarget
  // The press alone would open a select, mark text, or take the focus from a field that the first click opened. After a first
  // click on text it passes, since a double click marks a word.
  if (event.detail > 1 && firstTarget instanceof HTMLButtonElement) event.preventDefault()
})
onWindowEvent('click', event => isStray && event.detail > 1 && drop(event))

/**
 * Where Enter or the space bar was first pressed. While the key is held, it counts only there. So does a quick second press,
 * unless the person did something else in between or the focus has been elsewhere for a while. A weak reference, so that an
 * element that has left the page can be freed.
 */
let pressedOn: WeakRef<EventTarget> | undefined
let pressedAt = Number.NEGATIVE_INFINITY

/** Call it when the page itself moves the focus: keys pressed right after count only for `from`. */
export const reserveKeysFor = (from: HTMLElement) => {
  pressedOn = new WeakRef(from)
  pressedAt = performance.now()
}

const endPress = () => {
  pressedAt = Number.NEGATIVE_INFINITY
}
onWindowEvent('input', endPress)
onWindowEvent('mousedown', endPress)
onWindowEvent('keydown', event => {
  const { key, timeStamp, repeat } = event
  // The event's `target` is only the host of an editor's shadow root.
  const target = event.composedPath()[0] as Element
  if (key !== 'Enter' && (key !== ' ' || isTextField(target))) return endPress()
  const isRepeated = repeat || timeStamp - Math.min(pressedAt, focusedAt) < REACTION_MS
  pressedAt = timeStamp
  if (!isRepeated) pressedOn = new WeakRef(target)
  else if (target !== pressedOn?.deref()) drop(event)
})
