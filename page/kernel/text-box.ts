import './text-box.css'
import { live } from 'lit-html/directives/live.js'
import { fieldValue } from './fields'
import { html, redrawNow } from './markup'

interface TextBox {
  id: string
  /** Where its text stands between two drawings. */
  text: string
  typed: (text: string) => void
  /** What Enter does. */
  send: () => void
  /** What can be written there. */
  hint: string
  label?: string
  disabled?: boolean
  /** The text with its marks, which shine through from behind. */
  marked?: unknown
}

const key = (event: KeyboardEvent, send: TextBox['send']) => {
  // The Enter that takes over a suggestion of the input method is not ours.
  if (event.key !== 'Enter' || event.shiftKey || event.isComposing || event.keyCode === 229) return
  event.preventDefault()
  send()
}

const scrollAlong = ({ currentTarget }: Event) => {
  const { previousElementSibling: behind, scrollTop } = currentTarget as HTMLTextAreaElement
  behind!.scrollTop = scrollTop
}

/**
 * Where people write what they then send. The layer behind the field holds the same text in the same type: it gives the box its
 * height without anything being measured.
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
        // In this same frame, so that the box never shows its text cut.
        redrawNow()
      }}
      @scroll=${scrollAlong}
      @keydown=${(event: KeyboardEvent) => key(event, send)}
    ></textarea>
  </div>`

/** A click beside the text leads into it, but one on something that has a use of its own. */
export const intoText = ({ target, currentTarget }: Event) => {
  if ((target as Element).closest('button, select, textarea, .menu, [role="group"]')) return
  ;(currentTarget as Element).querySelector<HTMLElement>('.text-box > textarea')?.focus()
}
