import './button.css'
import { fbAuthAvailable } from '../account/hosted'
import { frame } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html, nothing } from '../kernel/markup'
import { state } from '../kernel/state'

const open = async () => (await import('./dialog')).bugAbrir()

frame.float.add({
  name: 'reports',
  order: 5,
  // Reports go into the live database, which accounts of this device alone don't have, and which takes none from guests.
  view: () =>
    state.currentUser && !state.currentUser.guest && fbAuthAvailable()
      ? html`<button class="bug-button" id="bugFabBtn" title="Reportar um erro" aria-label="Reportar um erro" @click=${open}>
          ${icon('bug')}
        </button>`
      : nothing,
})
