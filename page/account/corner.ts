import './corner.css'
import { addTo, frame } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { doLogout } from './session'
import { initials, shownName } from './user'

let open = false
const toggle = (to: boolean) => {
  open = to
  redraw()
}

/** A click or Escape anywhere else closes the menu. */
addEventListener('click', event => open && !(event.target as Element).closest?.('.person') && toggle(false))
addEventListener('keydown', event => open && event.key === 'Escape' && toggle(false))

addTo(frame.corner, 90, () => {
  const user = state.currentUser
  if (!user) return
  const name = shownName(user)
  return html`<div class="person">
    <button
      class="face"
      title=${name}
      aria-label=${name}
      aria-expanded=${open}
      style=${user.avatar ? `background-image: url("${user.avatar}")` : ''}
      @click=${() => toggle(!open)}
    >
      ${user.avatar ? '' : initials(name)}
    </button>
    ${
      open
        ? html`<div class="menu">
            <p><b class="cut">${name}</b><span class="cut muted">${user.email}</span></p>
            <button @click=${doLogout}>${icon('log-out')} Sair</button>
          </div>`
        : ''
    }
  </div>`
})
