const nowhere = { field: null as Element | null, at: 0 }
let last = nowhere

/** Hears of what the person does before the page does. */
export const follow = <Type extends keyof WindowEventMap>(type: Type, then: (event: WindowEventMap[Type]) => unknown) =>
  globalThis.addEventListener?.(type, then, true)

const TEXT =
  'textarea, [contenteditable]:not([contenteditable="false"]), input:not([type=button], [type=submit], [type=checkbox], [type=radio], [type=file], [type=range], [type=color])'

/** Whether somebody can type there. */
export const isText = (element: Element) => element.matches(TEXT) && !(element as HTMLInputElement).readOnly

follow('input', event => {
  // Only text has one, and neither a ticked box nor a chosen file.
  if ((event as InputEvent).inputType) last = { field: event.target as Element, at: performance.now() }
})
// What comes after these is what the person wants.
follow('pointerdown', () => {
  last = nowhere
})
follow('keydown', ({ key, ctrlKey, metaKey }) => {
  if (ctrlKey || metaKey || ['Enter', 'Escape', 'Tab'].includes(key)) last = nowhere
})

/** How long nobody types before they look up, in ms. */
const REST = 1000

/** Whether somebody is in the middle of a word, wherever that goes. */
export const isMidWord = () => last !== nowhere && performance.now() - last.at < REST

/** Whether a field stands in the page, or was made anew in another place of it. */
const stands = ({ isConnected, id }: Element) => isConnected || (!!id && !!document.getElementById(id))

/** Whether somebody is in the middle of a word, in another field than the one with this id. */
export const isTyping = (own?: string) => !!last.field && stands(last.field) && last.field.id !== own && isMidWord()

/** Waits until nobody is any more. For what changes the page under their hands. */
export const restOfTyping = async (own: string) => {
  while (isTyping(own)) await new Promise(done => setTimeout(done, 100))
}
