import { redraw } from '../kernel/markup'

/**
 * Archiving and deleting hide behind a small trigger on the card. It shows while the pointer is over the card or the
 * focus in it; on touch, after a long press.
 */
const shown: Record<'trigger' | 'actions', number | null> = { trigger: null, actions: null }

const show = (what: keyof typeof shown, id: number | null) => {
  if (shown[what] === id) return
  shown[what] = id
  redraw()
}

export const hasTrigger = (id: number) => shown.trigger === id
export const hasActions = (id: number) => shown.actions === id

/** Puts the actions in the place of their trigger. */
export const toggleArchiveReveal = (id: number) => {
  show('actions', shown.actions === id ? null : id)
  redraw(() => document.querySelector<HTMLElement>('.archive-button')?.focus())
}

const inside = (event: Event, selector: string) => (event.target as Element).closest?.<HTMLElement>(selector)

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
