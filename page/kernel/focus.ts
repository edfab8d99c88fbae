import { keepPresses } from './presses'
import { state } from './state'
import { isMidWord, isText } from './typing'

/*
 * Nothing takes the focus from somebody who is typing. Where the page moves it by itself, it does so with `leadFocus`; only what
 * a person's own click or key asks for focuses directly.
 */

type Field = HTMLInputElement | HTMLTextAreaElement

/** The field that takes what somebody types at this moment. */
const typedField = () => {
  const field = document.activeElement as Field | null
  return field && isText(field) ? field : null
}

/** Moves the focus for the person's convenience, and answers whether it is there. Whoever is in another field stays there. */
export const leadFocus = (to?: HTMLElement | null, options?: FocusOptions): boolean => {
  const field = typedField()
  if (!to || (field && field !== to)) return false
  to.focus(options)
  return document.activeElement === to
}

/** Whoever sends a text by its button writes on in the field. On a phone, the keyboard would cover the answer. */
export const writeOn = (field?: HTMLElement | null) => {
  if (matchMedia('(hover: hover)').matches) field?.focus()
}

/** What the keyboard reaches and nobody types into. */
const CONTROL = ':is(button, a[href], summary, select, input, [tabindex="0"]):not(:disabled)'

/** An element and all that it stands in, each with what stood right before it. */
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

/** Where whoever comes to a screen by key goes on: where they write, or at the first control. */
const beginning = () => {
  const main = document.querySelector('main') ?? document.body
  return main.querySelector<HTMLElement>('.text-box > textarea:enabled') ?? controlsIn(main)[0]
}

/**
 * The control that now stands where one stood that can't be used any more: the next one there, or else the one before. Whoever was
 * in something that lay over the page goes on with what the page is about.
 */
const heirOf = (place: ReturnType<typeof placeOf>) => {
  for (const [at, { element, before }] of place.entries()) {
    const around = place[at + 1]?.element as HTMLElement | undefined
    if (!around?.isConnected) continue
    if (around === document.body) return beginning()
    const controls = controlsIn(around)
    const mark = [element, before].find(one => one?.isConnected)
    const isBehind = (one: Element) =>
      !mark || (mark.compareDocumentPosition(one) & Node.DOCUMENT_POSITION_FOLLOWING && !mark.contains(one))
    const heir = controls.find(isBehind) ?? controls.at(-1) ?? (around.matches('[tabindex]') && around)
    if (heir) return heir
  }
}

/**
 * Notes where the focus is, and answers what brings it back there, or to what stands there by then, with a frame around it only
 * if it had one: whoever had clicked into a conversation sees none. Whoever has gone on elsewhere than in what closes stays there.
 */
export const noteFocus = () => {
  const noted = document.activeElement as HTMLElement | null
  const focusVisible = !!noted?.matches(':focus-visible')
  const place = noted && noted !== document.body ? placeOf(noted) : []
  return (closes = 'dialog:not([open])') => {
    // A dialog element gives the focus back by itself, and frames what has it.
    if (noted && !focusVisible && noted.matches(':focus-visible')) noted.blur()
    const now = document.activeElement
    if (now && now !== document.body && !now.closest(closes)) return
    const anew = noted?.id ? document.getElementById(noted.id) : null
    const back = noted?.isConnected ? noted : (anew ?? heirOf(place))
    back?.focus({ preventScroll: true, focusVisible })
  }
}

/** What can't be used for the moment, and what has the focus meanwhile. */
let resting: { from: HTMLButtonElement | Field; to: HTMLElement } | undefined

const giveBack = () => {
  if (!resting) return
  const { from, to } = resting
  // Whoever has gone on elsewhere stays there.
  const isFree = [from, to, document.body, null].includes(document.activeElement as HTMLElement)
  if (isFree && from.isConnected && from.disabled) return
  resting = undefined
  if (!isFree) return
  from.focus({ preventScroll: true })
  // Who pressed Enter while it rested meant it too.
  keepPresses(from)
}

/** The screen that was drawn last. */
let screen = state.view

/**
 * Draws. What has the focus and is made anew in another place keeps it, and in a field the letter where somebody was. Where it
 * goes away or rests, who uses the keyboard goes on from there.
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
  const anew = !isThere && focused!.id ? document.getElementById(focused!.id) : null
  const goOn = () => {
    anew?.focus({ preventScroll: true })
    if (!anew || document.activeElement !== anew) return false
    if (from != null) (anew as Field).setSelectionRange(from, to!)
    return true
  }
  if (goOn()) return
  // It stands in a dialog that opens in a moment, and would begin elsewhere.
  if (anew && field) return queueMicrotask(goOn)
  if (field && isThere) {
    resting = { from: field, to: document.body }
    return
  }
  // The rest of a word would press what comes next.
  if (field && isMidWord()) return
  const heir = isElsewhere ? beginning() : heirOf(place)
  if (!heir) return
  heir.focus({ preventScroll: true })
  keepPresses(focused!)
  if (isThere) resting = { from: focused as HTMLButtonElement, to: heir }
}
