import './profile-menu.css'
import { frame } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html } from '../kernel/markup'
import { newMenu } from '../kernel/menu'
import { coopInitials } from '../kernel/person'
import { state } from '../kernel/state'
import { accountHooks } from './lifecycle'
import { openProfileModal } from './profile'
import { doLogout } from './session'
import { photoStyle, shownName } from './user'

const menu = newMenu('.person')

const signOut = async () => {
  menu.toggle(false)
  for (const { mayEnd } of accountHooks.rows) if (mayEnd && !(await mayEnd())) return
  await doLogout()
}

const profileMenu = () => {
  const user = state.currentUser
  if (!user) return
  const name = shownName(user)
  return html`<div class="person">
    <button
      class="face"
      title=${name}
      aria-label=${name}
      aria-expanded=${menu.open}
      data-initials=${user.avatar ? '' : coopInitials(name)}
      style=${photoStyle(user.avatar)}
      @click=${() => menu.toggle()}
    ></button>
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
            <button @click=${signOut}>${icon('log-out')} Sair</button>
          </div>`
        : ''
    }
  </div>`
}
frame.corner.add({ name: 'person', order: 90, view: profileMenu })
