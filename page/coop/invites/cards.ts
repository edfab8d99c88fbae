import './invites.css'
import type { Invitation } from '../../../common/coop'
import { firebaseReady, initFirebase } from '../../account/firebase'
import type { User } from '../../account/user'
import { announce } from '../../kernel/announce'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { ownState, state } from '../../kernel/state'
import { hostQuestion } from '../room/hosting'
import { coopJoinRoomSmart } from '../room/lifecycle'

/** Colleagues' invitations to rooms, by the room's code as the account stores it. */
const moduleState = ownState('coopInvites', () => ({ all: {} as Record<string, Invitation> }))

const invitesRef = async ({ userId }: User, room = '') => {
  const client = await initFirebase()
  return client && { live: client.live, place: client.live.ref(client.db, `users/${userId}/coopInvites/${room}`) }
}

/** Shows an account's invitations as they arrive. Resolves to a function that stops that. */
export const coopWatchInvites = async (user: User) => {
  const ref = firebaseReady() ? await invitesRef(user) : null
  if (!ref || state.currentUser !== user) return
  return ref.live.onValue(ref.place, invites => {
    const previous = moduleState.all
    moduleState.all = invites.val() ?? {}
    for (const [room, { deNome }] of Object.entries(moduleState.all)) {
      if (!previous[room]) announce(`${text(deNome) || t('Um colega')} ${t('convidou você para uma sessão CO-OP')}`)
    }
    redraw()
  })
}

/** Deletes an invitation from the account, so that its card also disappears on the person's other devices. */
const coopDispensarConvite = async (room: string) => {
  delete moduleState.all[room]
  redraw()
  const ref = await invitesRef(state.currentUser!, room)
  await ref?.live.remove(ref.place)
}

const codeOf = (room: string) =>
  room
    .replace(/[^a-z\d]/gi, '')
    .toUpperCase()
    .slice(0, 16)

const text = (value: unknown) => (typeof value === 'string' ? value.slice(0, 120) : '')

const card = ([room, { deNome, titulo }]: [string, Invitation]) => {
  const code = codeOf(room)
  const title = text(titulo)
  const accept = () => {
    void coopDispensarConvite(room)
    void coopJoinRoomSmart(code)
  }
  return html`<aside class="over coop-invite-card" id="coopInvite_${code}">
    <p>
      ${icon('users-round')}
      <span><strong>${text(deNome) || t('Um colega')}</strong> <span>convidou você para uma sessão CO-OP</span>
      ${title ? html`<em>“${title}”</em>` : nothing} (${code}).</span>
    </p>
    <div class="row">
      <button class="btn go small" @click=${accept}>Entrar na sala</button>
      <button class="btn quiet small" @click=${() => coopDispensarConvite(room)}>Dispensar</button>
    </div>
  </aside>`
}

export const coopInvites = () => {
  const invites = Object.entries(moduleState.all)
  const question = hostQuestion()
  return (invites.length || question !== nothing) && !state.gate.shown
    ? html`<div class="coop-invite-stack" id="coopInviteStack">${question}${invites.map(card)}</div>`
    : nothing
}
