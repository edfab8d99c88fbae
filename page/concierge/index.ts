import './button.css'
import { frame } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html, nothing } from '../kernel/markup'
import { state } from '../kernel/state'
import { aiModes } from '../models/modes'

/**
 * The program's own assistant: it answers how things are done, and does them. This file is all that a start loads of it: the
 * button, and its key.
 */
const alternarConcierge = async () => (await import('./panel')).alternarConcierge()

const isMac = /Mac|iP/.test(navigator.platform)

frame.corner.add({
  name: 'concierge',
  order: 3,
  view: () =>
    state.currentUser
      ? html`<button
          class="btn quiet concierge-button"
          id="concLancAgente"
          title=${`Concierge (${isMac ? '⌘ K' : 'Ctrl K'})`}
          aria-label="Concierge"
          @click=${alternarConcierge}
        >${icon('sparkles')}<span>Concierge</span><kbd>${isMac ? '⌘ K' : 'Ctrl K'}</kbd></button>`
      : nothing,
})

addEventListener('keydown', event => {
  if (event.key.toLowerCase() !== 'k' || !(event.ctrlKey || event.metaKey) || event.altKey) return
  if (!state.currentUser || document.querySelector('.app[inert]')) return
  event.preventDefault()
  void alternarConcierge()
})

aiModes.add({ name: 'concierge', order: 30, label: 'Concierge' })
