import { redraw } from '../kernel/markup'

/**
 * The ids of the cards that show more than others. `fields`: on touch screens, the card in use, whose fields are as high as a
 * finger. `actions`: archive and delete, in the place of a small button. `trigger`: that button after a long press; without one,
 * it shows while the pointer or the focus is on the card.
 */
const shown: Record<'fields' | 'trigger' | 'actions', number | null> = { fields: null, trigger: null, actions: null }

const show = (part: keyof typeof shown, id: number | null) => {
  if (shown[part] === id) return
  shown[part] = id
  redraw()
}

const touch = matchMedia('(pointer: coarse)')
export const hasFields = (id: number) => touch.matches && shown.fields === id
export const hasTrigger = (id: number) => shown.trigger === id
export const hasActions = (id: number) => shown.actions === id

/** Shows the actions of a card, or hides them. */
export const toggleArchiveReveal = (id: number) => {
  show('actions', shown.actions === id ? null : id)
  redraw(() => document.querySelector<HTMLElement>('.archive-button')?.focus())
}

const inside = (event: Event, selector: string) => (event.target as Element).closest?.<HTMLElement>(selector)

const idAt = (event: Event) => {
  const card = inside(event, '.card[data-id]')
  return card ? Number(card.dataset.id) : null
}

// A press on the footer opens the thread. The card must not change its height before that is done.
addEventListener('focusin', event => {
  const id = idAt(event)
  if (id !== shown.fields) show('fields', inside(event, 'footer') ? null : id)
})
addEventListener('click', event => show('fields', inside(event, 'footer') ? null : idAt(event)), true)

addEventListener(
  'click',
  event => inside(event, '.archive-trigger, .archive-button, .delete-button-tile') || show('actions', null),
  true,
)
addEventListener('keydown', event => {
  // Escape first closes a dialog that one of the actions has opened.
  if (event.key !== 'Escape' || document.querySelector('dialog[open]')) return
  const card = inside(event, '.archive-button, .delete-button-tile')?.closest('.card')
  show('actions', null)
  if (card) redraw(() => card.querySelector<HTMLElement>('.archive-trigger')?.focus())
})

const LONG_PRESS_MS = 500
const MAX_MOVE_PX = 10
let timer = 0
let from = { clientX: 0, clientY: 0 }
const cancel = () => clearTimeout(timer)

addEventListener(
  'touchstart',
  event => {
    cancel()
    const card = inside(event, '.card[data-id]')
    if (!card) return show('trigger', null)
    if (inside(event, 'textarea, input, select, button, [contenteditable]')) return
    from = event.touches[0]
    timer = window.setTimeout(() => {
      show('trigger', Number(card.dataset.id))
      navigator.vibrate?.(12)
    }, LONG_PRESS_MS)
  },
  { passive: true },
)
addEventListener(
  'touchmove',
  ({ touches: [{ clientX, clientY }] }) => {
    if (Math.max(Math.abs(clientX - from.clientX), Math.abs(clientY - from.clientY)) > MAX_MOVE_PX) cancel()
  },
  { passive: true },
)
for (const end of ['touchend', 'touchcancel']) addEventListener(end, cancel, { passive: true })
