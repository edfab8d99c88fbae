import './text-box.css'
import { live } from 'lit-html/directives/live.js'
import { fieldValue } from './fields'
import { html, redrawNow } from './markup'

interface TextBox {
  id: string
  /** The text, which the caller updates in `typed`. */
  text: string
  typed: (text: string) => void
  /** What Enter does. */
  send: () => void
  /** The placeholder. */
  hint: string
  label?: string
  disabled?: boolean
  /** The same text with highlights, drawn behind the field. */
  marked?: unknown
}

const sendOnEnter = (event: KeyboardEvent, send: TextBox['send']) => {
  // With an input method, this Enter accepts a suggestion.
  if (event.key !== 'Enter' || event.shiftKey || event.isComposing || event.keyCode === 229) return
  event.preventDefault()
  send()
}

const scrollAlong = ({ currentTarget }: Event) => {
  const { previousElementSibling: behind, scrollTop } = currentTarget as HTMLTextAreaElement
  behind!.scrollTop = scrollTop
}

/**
 * A field for writing something to send. The layer behind it holds the same text in the same font, and so gives the box its
 * height without measuring.
 */
export const textBox = ({ id, text, typed, send, hint, label = hint, disabled, marked = text }: TextBox) =>
  html`<div class="text-box">
    <div dir="auto" aria-hidden="true" data-hint=${text ? '' : hint}>${marked}\u200b</div>
    <textarea
      id=${id}
      rows="1"
      dir="auto"
      placeholder=${hint}
      aria-label=${label}
      ?disabled=${disabled}
      .value=${live(text)}
      @input=${(event: Event) => {
        typed(fieldValue(event))
        // Drawn in the same frame, so that the box never cuts off its text.
        redrawNow()
      }}
      @scroll=${scrollAlong}
      @keydown=${(event: KeyboardEvent) => sendOnEnter(event, send)}
    ></textarea>
  </div>`

/** Click handler for the area around a text box: focuses the field, unless the click was for another control. */
export const focusTextBox = ({ target, currentTarget }: Event) => {
  if ((target as Element).closest('button, select, textarea, .menu, [role="group"]')) return
  ;(currentTarget as Element).querySelector<HTMLElement>('.text-box > textarea')?.focus()
}
