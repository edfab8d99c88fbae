import { keepPresses } from './presses'
import { state } from './state'
import { isMidWord, isText } from './typing'

/*
 * The page never takes the focus from somebody who is typing. Code that moves it unasked uses `leadFocus`; calling `focus`
 * directly is for what the person's own click or key asked for.
 */

type Field = HTMLInputElement | HTMLTextAreaElement

/** The text field that has the focus. */
const typedField = () => {
  const field = document.activeElement as Field | null
  return field && isText(field) ? field : null
}

/** Moves the focus, unless the person is in another text field. Returns whether it is at `to` afterwards. */
export const leadFocus = (to?: HTMLElement | null, options?: FocusOptions): boolean => {
  const field = typedField()
  if (!to || (field && field !== to)) return false
  to.focus(options)
  return document.activeElement === to
}

/** Returns the focus to a field whose text was sent by a button. Not on phones, whose keyboard would cover the answer. */
export const writeOn = (field?: HTMLElement | null) => {
  if (matchMedia('(hover: hover)').matches) field?.focus()
}

/** What the Tab key reaches; `controlsIn` leaves text fields out. */
const CONTROL = ':is(button, a[href], summary, select, input, [tabindex="0"]):not(:disabled)'

/** An element and its ancestors, each with its previous sibling, for finding the same place after the element has gone. */
const placeOf = (element: Element) => {
  const place: { element: Element; before: Element | null }[] = []
  for (let one: Element | null = element; one; one = one.parentElement) {
    place.push({ element: one, before: one.previousElementSibling })
  }
  return place
}

const controlsIn = (around: Element) =>
  [...around.querySelectorAll<HTMLElement>(CONTROL)].filter(
    one => !isText(one) && !one.closest('[inert]') && one.checkVisibility(),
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
const heirOf = (place: ReturnType<typeof placeOf>) => {
  for (const [at, { element, before }] of place.entries()) {
    const around = place[at + 1]?.element as HTMLElement | undefined
    if (!around?.isConnected) continue
    if (around === document.body) return mainControl()
    const controls = controlsIn(around)
    const mark = [element, before].find(one => one?.isConnected)
    const isBehind = (one: Element) =>
      !mark || (mark.compareDocumentPosition(one) & Node.DOCUMENT_POSITION_FOLLOWING && !mark.contains(one))
    const heir = controls.find(isBehind) ?? controls.at(-1) ?? (around.matches('[tabindex]') && around)
    if (heir) return heir
  }
}

/**
 * Returns a function that brings the focus back to where it is now, or to what has taken that place, with a focus ring only if
 * there was one. It does nothing if another element has the focus by then, unless that is in the part that `closes` selects.
 */
export const noteFocus = () => {
  const noted = document.activeElement as HTMLElement | null
  const focusVisible = !!noted?.matches(':focus-visible')
  const place = noted && noted !== document.body ? placeOf(noted) : []
  return (closes = 'dialog:not([open])') => {
    // A closing dialog returns the focus by itself, but with a focus ring.
    if (noted && !focusVisible && noted.matches(':focus-visible')) noted.blur()
    const now = document.activeElement
    if (now && now !== document.body && !now.closest(closes)) return
    const successor = noted?.id ? document.getElementById(noted.id) : null
    const back = noted?.isConnected ? noted : (successor ?? heirOf(place))
    back?.focus({ preventScroll: true, focusVisible })
  }
}

/** A disabled element that had the focus, and the one that has it meanwhile. */
let resting: { from: HTMLButtonElement | Field; to: HTMLElement } | undefined

const giveBack = () => {
  if (!resting) return
  const { from, to } = resting
  // If the person has gone on elsewhere, the focus stays there.
  const isFree = [from, to, document.body, null].includes(document.activeElement as HTMLElement)
  if (isFree && from.isConnected && from.disabled) return
  resting = undefined
  if (!isFree) return
  from.focus({ preventScroll: true })
  // An Enter right after one that went to `to` would be dropped as a double press otherwise.
  keepPresses(from)
}

/** The screen that was drawn last. */
let screen = state.view

/**
 * Draws, and keeps the focus. If the focused element is recreated elsewhere, it gets the focus back, along with the caret. If it
 * disappears or is disabled, people who use the keyboard go on at the next control.
 */
export const keepingFocus = (draw: () => void) => {
  const focused = document.activeElement as HTMLElement | null
  const field = typedField()
  const { selectionStart: from, selectionEnd: to } = field ?? {}
  const place = focused?.matches(':focus-visible') ? placeOf(focused) : []
  draw()
  const isElsewhere = screen !== state.view
  screen = state.view
  giveBack()
  const isThere = !!focused?.isConnected
  if (!place.length) return
  if (![focused, document.body, null].includes(document.activeElement as HTMLElement)) return
  // An element that moves loses the focus on the way.
  if (isThere && !focused.matches(':disabled')) return focused.focus({ preventScroll: true })
  const successor = !isThere && focused!.id ? document.getElementById(focused!.id) : null
  const goOn = () => {
    successor?.focus({ preventScroll: true })
    if (!successor || document.activeElement !== successor) return false
    if (from != null) (successor as Field).setSelectionRange(from, to!)
    return true
  }
  if (goOn()) return
  // The field is in a dialog that opens in a moment, and would focus something else.
  if (successor && field) return queueMicrotask(goOn)
  if (field && isThere) {
    resting = { from: field, to: document.body }
    return
  }
  // In the middle of a word, the next key would press the control that gets the focus.
  if (field && isMidWord()) return
  const heir = isElsewhere ? mainControl() : heirOf(place)
  if (!heir) return
  heir.focus({ preventScroll: true })
  keepPresses(focused!)
  if (isThere) resting = { from: focused as HTMLButtonElement, to: heir }
}
