import './corner.css'
import { addTo, frame } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html } from '../kernel/markup'
import { newMenu } from '../kernel/menu'
import { state } from '../kernel/state'
import { openProfileModal } from './profile'
import { doLogout } from './session'
import { initials, photoStyle, shownName } from './user'

const menu = newMenu('.person')

addTo(frame.corner, 90, () => {
  const user = state.currentUser
  if (!user) return
  const name = shownName(user)
  return html`<div class="person">
    <button
      class="face"
      title=${name}
      aria-label=${name}
      aria-expanded=${menu.open}
      style=${photoStyle(user.avatar)}
      @click=${() => menu.toggle()}
    >
      ${user.avatar ? '' : initials(name)}
    </button>
    ${
      menu.open
        ? html`<div class="menu">
            <p><b class="cut">${name}</b><span class="cut muted">${user.email}</span></p>
            <button
              @click=${() => {
                menu.toggle(false)
                openProfileModal()
              }}
            >${icon('circle-user')} Meu perfil</button>
            <button @click=${doLogout}>${icon('log-out')} Sair</button>
          </div>`
        : ''
    }
  </div>`
})
