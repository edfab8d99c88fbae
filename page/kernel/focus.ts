/*
 * Nothing takes the focus from somebody who is typing. Where the page moves it by itself, it does so with `leadFocus`; only what
 * a person's own click or key asks for focuses directly.
 */

const TEXT =
  'textarea, [contenteditable]:not([contenteditable="false"]), input:not([type=button], [type=submit], [type=checkbox], [type=radio], [type=file], [type=range], [type=color])'

type Field = HTMLInputElement | HTMLTextAreaElement

/** The field that takes what somebody types at this moment. */
const typedField = () => {
  const field = document.activeElement as Field | null
  return field?.matches(TEXT) && !field.readOnly ? field : null
}

/** Moves the focus for the person's convenience, and answers whether it is there. Whoever is in another field stays there. */
export const leadFocus = (to?: HTMLElement | null, options?: FocusOptions): boolean => {
  const field = typedField()
  if (!to || (field && field !== to)) return false
  to.focus(options)
  return document.activeElement === to
}

/** Draws. Whoever is in a field that this makes anew in another place goes on there, at the letter where they were. */
export const whileTyping = (draw: () => void) => {
  const field = typedField()
  const { id, selectionStart: from, selectionEnd: to } = field ?? {}
  draw()
  if (!id || field!.isConnected) return
  const anew = document.getElementById(id) as Field | null
  anew?.focus({ preventScroll: true })
  if (from != null) anew?.setSelectionRange(from, to!)
}
