import './button.css'
import { fbAuthAvailable } from '../account/firebase'
import { frame } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html, nothing } from '../kernel/markup'
import { state } from '../kernel/state'

const open = async () => (await import('./dialog')).bugAbrir()

frame.float.add({
  name: 'reports',
  order: 5,
  // Reports go to the live database, which refuses those of guests, and which accounts without a service don't have.
  view: () =>
    state.currentUser && !state.currentUser.guest && fbAuthAvailable()
      ? html`<button class="bug-button" id="bugFabBtn" title="Reportar um erro" aria-label="Reportar um erro" @click=${open}>
          ${icon('bug')}
        </button>`
      : nothing,
})
