import { redraw } from '../kernel/markup'

/**
 * Which card shows what the others hide. On touch, the one that somebody is at has `fields` that a finger hits. Archiving and
 * deleting, its `actions`, hide behind a small trigger, which shows while the pointer is over the card or the focus in it;
 * on touch, after a long press too (`trigger`).
 */
const shown: Record<'fields' | 'trigger' | 'actions', number | null> = { fields: null, trigger: null, actions: null }

const show = (what: keyof typeof shown, id: number | null) => {
  if (shown[what] === id) return
  shown[what] = id
  redraw()
}

const touch = matchMedia('(pointer: coarse)')
export const hasFields = (id: number) => touch.matches && shown.fields === id
export const hasTrigger = (id: number) => shown.trigger === id
export const hasActions = (id: number) => shown.actions === id

/** Puts the actions in the place of their trigger. */
export const toggleArchiveReveal = (id: number) => {
  show('actions', shown.actions === id ? null : id)
  redraw(() => document.querySelector<HTMLElement>('.archive-button')?.focus())
}

const inside = (event: Event, selector: string) => (event.target as Element).closest?.<HTMLElement>(selector)

const idAt = (event: Event) => {
  const card = inside(event, '.card[data-id]')
  return card ? Number(card.dataset.id) : null
}

// Whoever is on the way to the foot wants to open the thread: the card stays as it is until that is done.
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
  // A question that one of the actions asked is answered first, and gives the focus back to it.
  if (event.key !== 'Escape' || document.querySelector('dialog[open]')) return
  const card = inside(event, '.archive-button, .delete-button-tile')?.closest('.card')
  show('actions', null)
  if (card) redraw(() => card.querySelector<HTMLElement>('.archive-trigger')?.focus())
})

const LONG = 500
const STILL = 10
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
    }, LONG)
  },
  { passive: true },
)
addEventListener(
  'touchmove',
  ({ touches: [{ clientX, clientY }] }) => {
    if (Math.max(Math.abs(clientX - from.clientX), Math.abs(clientY - from.clientY)) > STILL) cancel()
  },
  { passive: true },
)
for (const end of ['touchend', 'touchcancel']) addEventListener(end, cancel, { passive: true })
