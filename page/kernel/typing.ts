const nowhere = { field: null as Element | null, at: 0 }
let last = nowhere

/** Adds a listener to the window that runs before those of the page. */
export const follow = <Type extends keyof WindowEventMap>(type: Type, then: (event: WindowEventMap[Type]) => unknown) =>
  globalThis.addEventListener?.(type, then, true)

const TEXT =
  'textarea, [contenteditable]:not([contenteditable="false"]), input:not([type=button], [type=submit], [type=checkbox], [type=radio], [type=file], [type=range], [type=color])'

/** Whether an element accepts typed text. */
export const isText = (element: Element) => element.matches(TEXT) && !(element as HTMLInputElement).readOnly

follow('input', event => {
  // Only typing has an `inputType`, not ticking a box or choosing a file.
  if ((event as InputEvent).inputType) last = { field: event.target as Element, at: performance.now() }
})
// After a click, a shortcut or one of these keys, the person expects the page to change.
follow('pointerdown', () => {
  last = nowhere
})
follow('keydown', ({ key, ctrlKey, metaKey }) => {
  if (ctrlKey || metaKey || ['Enter', 'Escape', 'Tab'].includes(key)) last = nowhere
})

/** After how long a pause people look up from typing, in ms. */
const REST = 1000

/** Whether somebody is in the middle of typing, in whichever field. */
export const isMidWord = () => last !== nowhere && performance.now() - last.at < REST

/** Whether a field is on the page, or was recreated elsewhere on it. */
const isOnPage = ({ isConnected, id }: Element) => isConnected || (!!id && !!document.getElementById(id))

/** Whether somebody is in the middle of typing, in another field than the one with the id `own`. */
export const isTyping = (own?: string) => !!last.field && isOnPage(last.field) && last.field.id !== own && isMidWord()

/** Waits until `isTyping(own)` is false. For changes of the page that nobody asked for. */
export const restOfTyping = async (own: string) => {
  while (isTyping(own)) await new Promise(done => setTimeout(done, 100))
}
