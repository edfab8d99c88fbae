const noInput = { field: null as Element | null, at: 0 }
let lastInput = noInput

/** Adds a listener to the window that runs before those of the page. */
export const onWindowEvent = <Type extends keyof WindowEventMap>(
  type: Type,
  then: (event: WindowEventMap[Type]) => unknown,
) => globalThis.addEventListener?.(type, then, true)

const TEXT_FIELD =
  'textarea, [contenteditable]:not([contenteditable="false"]), input:not([type=button], [type=submit], [type=checkbox], [type=radio], [type=file], [type=range], [type=color])'

/** Whether an element accepts typed text. */
export const isTextField = (element: Element) => element.matches(TEXT_FIELD) && !(element as HTMLInputElement).readOnly

onWindowEvent('input', event => {
  // Only typing has an `inputType`, not ticking a box or choosing a file.
  if ((event as InputEvent).inputType) lastInput = { field: event.target as Element, at: performance.now() }
})
// After a click, a shortcut or one of these keys, the person expects the page to change.
onWindowEvent('pointerdown', () => {
  lastInput = noInput
})
onWindowEvent('keydown', ({ key, ctrlKey, metaKey }) => {
  if (ctrlKey || metaKey || ['Enter', 'Escape', 'Tab'].includes(key)) lastInput = noInput
})

/** After how long a pause people look up from typing, in ms. */
const TYPING_GAP_MS = 1000

/** Whether somebody is in the middle of typing, in whichever field. */
export const hasJustTyped = () => lastInput !== noInput && performance.now() - lastInput.at < TYPING_GAP_MS

/** Whether a field is on the page, or was recreated elsewhere on it. */
const isOnPage = ({ isConnected, id }: Element) => isConnected || (!!id && !!document.getElementById(id))

/** Whether somebody is in the middle of typing, in another field than the one with the id `own`. */
export const isTyping = (own?: string) =>
  !!lastInput.field && isOnPage(lastInput.field) && lastInput.field.id !== own && hasJustTyped()

/** Waits until `isTyping(own)` is false. For changes of the page that nobody asked for. */
export const waitWhileTyping = async (own: string) => {
  while (isTyping(own)) await new Promise(done => setTimeout(done, 100))
}
