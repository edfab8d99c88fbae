import { reserveKeysFor } from './presses'
import { state } from './state'
import { hasJustTyped, isTextField } from './typing'

/*
 * The page never takes the focus from somebody who is typing. Code that moves it unasked uses `focusUnlessTyping`; `focus` itself
 * is only called for what the person's own click or key asked for.
 */

type Field = HTMLInputElement | HTMLTextAreaElement

/** The text field that has the focus. */
const focusedTextField = () => {
  const field = document.activeElement as Field | null
  return field && isTextField(field) ? field : null
}

/** Moves the focus, unless the person is in another text field. Returns whether it is at `to` afterwards. */
export const focusUnlessTyping = (to?: HTMLElement | null, options?: FocusOptions): boolean => {
  const field = focusedTextField()
  if (!to || (field && field !== to)) return false
  to.focus(options)
  return document.activeElement === to
}

/** Returns the focus to a field whose text was sent by a button. Not on phones, whose keyboard would cover the answer. */
export const refocusField = (field?: HTMLElement | null) => {
  if (matchMedia('(hover: hover)').matches) field?.focus()
}

/** What the Tab key reaches; `controlsIn` leaves text fields out. */
const CONTROL = ':is(button, a[href], summary, select, input, [tabindex="0"]):not(:disabled)'

/** An element and its ancestors, each with its previous sibling, for finding the same place after the element has gone. */
const placeOf = (element: Element) => {
  const place: { element: Element; before: Element | null }[] = []
  for (let current: Element | null = element; current; current = current.parentElement) {
    place.push({ element: current, before: current.previousElementSibling })
  }
  return place
}

const controlsIn = (container: Element) =>
  [...container.querySelectorAll<HTMLElement>(CONTROL)].filter(
    one => !isTextField(one) && !one.closest('[inert]') && one.checkVisibility(),
  )

/** Where keyboard users start on a new screen: in its prompt box, or else at its first control. */
const mainControl = () => {
  const main = document.querySelector('main') ?? document.body
  return main.querySelector<HTMLElement>('.text-box > textarea:enabled') ?? controlsIn(main)[0]
}

/**
 * What to focus in place of a control that has gone or is disabled: the next control at that place, or else the last one there.
 * If nothing is left of its surroundings, as with a closed overlay, it is the screen's main control.
 */
const controlNear = (place: ReturnType<typeof placeOf>) => {
  for (const [at, { element, before }] of place.entries()) {
    const container = place[at + 1]?.element as HTMLElement | undefined
    if (!container?.isConnected) continue
    if (container === document.body) return mainControl()
    const controls = controlsIn(container)
    const reference = [element, before].find(one => one?.isConnected)
    const isBehind = (one: Element) =>
      !reference ||
      (reference.compareDocumentPosition(one) & Node.DOCUMENT_POSITION_FOLLOWING && !reference.contains(one))
    const next = controls.find(isBehind) ?? controls.at(-1) ?? (container.matches('[tabindex]') && container)
    if (next) return next
  }
}

/**
 * Returns a function that brings the focus back to where it is now, or to what has taken that place, with a focus ring only if
 * there was one. It does nothing if another element has the focus by then, unless that is in the part that `closing` selects.
 */
export const rememberFocus = () => {
  const focused = document.activeElement as HTMLElement | null
  const focusVisible = !!focused?.matches(':focus-visible')
  const place = focused && focused !== document.body ? placeOf(focused) : []
  return (closing = 'dialog:not([open])') => {
    // A closing dialog returns the focus by itself, but with a focus ring.
    if (focused && !focusVisible && focused.matches(':focus-visible')) focused.blur()
    const now = document.activeElement
    if (now && now !== document.body && !now.closest(closing)) return
    const successor = focused?.id ? document.getElementById(focused.id) : null
    const target = focused?.isConnected ? focused : (successor ?? controlNear(place))
    target?.focus({ preventScroll: true, focusVisible })
  }
}

/** A disabled element that had the focus, and the one that has it meanwhile. */
let lentFocus: { from: HTMLButtonElement | Field; to: HTMLElement } | undefined

const returnFocus = () => {
  if (!lentFocus) return
  const { from, to } = lentFocus
  // If the person has gone on elsewhere, the focus stays there.
  const isFree = [from, to, document.body, null].includes(document.activeElement as HTMLElement)
  if (isFree && from.isConnected && from.disabled) return
  lentFocus = undefined
  if (!isFree) return
  from.focus({ preventScroll: true })
  // An Enter right after one that went to `to` would be dropped as a double press otherwise.
  reserveKeysFor(from)
}

/** The screen that was drawn last. */
let lastView = state.view

/**
 * Draws, and keeps the focus in text fields, and for people who use the keyboard. If the focused element is recreated elsewhere,
 * it gets the focus back, along with the caret. If it disappears or is disabled, people go on at the next control.
 */
export const keepingFocus = (draw: () => void) => {
  const focused = document.activeElement as HTMLElement | null
  const field = focusedTextField()
  const { selectionStart: from, selectionEnd: to } = field ?? {}
  const place = focused?.matches(':focus-visible') ? placeOf(focused) : []
  draw()
  const hasScreenChanged = lastView !== state.view
  lastView = state.view
  returnFocus()
  const isOnPage = !!focused?.isConnected
  if (!place.length) return
  if (![focused, document.body, null].includes(document.activeElement as HTMLElement)) return
  // An element that moves loses the focus on the way.
  if (isOnPage && !focused.matches(':disabled')) return focused.focus({ preventScroll: true })
  const successor = !isOnPage && focused!.id ? document.getElementById(focused!.id) : null
  const focusSuccessor = () => {
    successor?.focus({ preventScroll: true })
    if (!successor || document.activeElement !== successor) return false
    if (from != null) (successor as Field).setSelectionRange(from, to!)
    return true
  }
  if (focusSuccessor()) return
  // The field is in a dialog that opens in a moment, and would focus something else.
  if (successor && field) return queueMicrotask(focusSuccessor)
  if (field && isOnPage) {
    lentFocus = { from: field, to: document.body }
    return
  }
  // In the middle of a word, the next key would press the control that gets the focus.
  if (field && hasJustTyped()) return
  const next = hasScreenChanged ? mainControl() : controlNear(place)
  if (!next) return
  next.focus({ preventScroll: true })
  reserveKeysFor(focused!)
  if (isOnPage) lentFocus = { from: focused as HTMLButtonElement, to: next }
}
