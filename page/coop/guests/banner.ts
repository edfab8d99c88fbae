import './banner.css'
import { icon } from '../../kernel/icon'
import { html, nothing, redraw } from '../../kernel/markup'
import { ownState, state } from '../../kernel/state'
import { bannerOff } from './tab-values'
import { coopGuestOpenUpgrade } from './upgrade'

/** Whether the guest has closed the reminder that their access is temporary. */
const moduleState = ownState('guestBanner', () => ({ isOff: !!bannerOff.get() }))

export const showBanner = (shown = true) => {
  moduleState.isOff = !shown
  bannerOff.set(shown ? '' : '1')
  redraw()
}

/** Reminds guests that their access is temporary, and offers them an account. */
export const banner = () => {
  const user = state.currentUser
  if (!user?.guest || moduleState.isOff || state.gate.shown) return nothing
  return html`<aside class="over guest-banner" id="coopGuestBanner">
    <strong>${icon('user-round-cog')} <span>Você está com acesso temporário de convidado</span></strong>
    <p class="muted">
      ${user.email && `${user.email} · `}<span>Sua entrada vale enquanto o anfitrião estiver na sala.</span>
    </p>
    <div class="row">
      ${
        // The service only makes members of guests who have been in a room.
        state.threads.some(({ coopRoom }) => coopRoom)
          ? html`<button class="btn go small" id="coopGuestUpgradeBtn" @click=${coopGuestOpenUpgrade}>Criar minha conta</button>`
          : nothing
      }
      <button class="btn quiet small" id="coopGuestLaterBtn" @click=${() => showBanner(false)}>Depois</button>
    </div>
  </aside>`
}
