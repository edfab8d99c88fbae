import { enterAsGuest } from '../../../common/coop'
import { ask } from '../../account/ask'
import { promptGates } from '../../chat/send'
import { t } from '../../kernel/language'
import { coopToast } from '../../kernel/notice'
import { services } from '../../kernel/services'
import { state } from '../../kernel/state'
import type { Room } from '../room/room'
import { type CoopSession, coopParticipant, type Session, sessionParts } from '../room/session'
import { showBanner } from './banner'
import { roomToJoin } from './tab'
import { coopGuestOpenUpgrade } from './upgrade'

/** The participant who admitted this guest, as the service tells. Somebody else may be the room's host by now. */
let ownHost: string | undefined

/** Whether the member who admitted this guest is online. A host who is a guest too can't admit anybody. */
const isInvited = ({ isOver, meta }: Session) => {
  const host = coopParticipant(ownHost ?? meta.host)
  return !isOver && !!host?.online && !host.guest
}

/** Guests can only ask models while the host is in the room. The service enforces that too. */
export const coopGuestLockAtivo = () =>
  !!state.currentUser?.guest && !(state.coopSession && isInvited(state.coopSession))

let invitedAt = Number.NEGATIVE_INFINITY
let takeBack = () => {}

/** Offers the guest an account, at most every four seconds. */
const coopGuestConviteConta = () => {
  if (performance.now() - invitedAt < 4000) return
  invitedAt = performance.now()
  showBanner()
  takeBack = coopGuestOpenUpgrade() ?? takeBack
}

export const coopGuestBloqueiaPrompt = () => {
  const locked = coopGuestLockAtivo()
  if (locked) coopGuestConviteConta()
  return locked
}

/** Settles when the service has admitted or refused the guest. Only then is it known which models they may ask. */
let entering = Promise.resolve()

const enter = async (code: string) => {
  ownHost = (await ask(enterAsGuest, { code })).host
  await services.models?.invalidateUserFeatures()
}

promptGates.add({
  name: 'guests',
  order: 10,
  async keeps() {
    await entering
    return coopGuestBloqueiaPrompt() && t('Crie sua conta gratuita para continuar a conversar')
  },
})

/** Tells a guest whenever the host leaves or returns, which decides whether the guest can ask models. */
const begin = (session: CoopSession, room: Room) => {
  if (!state.currentUser?.guest) return
  roomToJoin.set(room.code)
  ownHost = undefined
  let before: boolean | undefined
  /** The new host whose guest this person tried to become after their own had left. That works if the two are colleagues. */
  let other: string | undefined
  const follow = () => {
    const { host } = session.meta
    // `meta` arrives before `participants`.
    if (!session.isOver && !coopParticipant(host)) return
    const now = isInvited(session)
    if (now) other = undefined
    if (now === before || !state.currentUser?.guest) return
    if (!now && !session.isOver && host !== ownHost && host !== other && coopParticipant(host)?.online) {
      other = host
      entering = enter(room.code).catch(() => {}) // The guest may then only read, as `follow` tells them.
      return void entering.then(follow)
    }
    if (now) entering = enter(room.code).catch(error => coopToast(error.message))
    if (now && before === false) {
      takeBack()
      coopToast(t('O anfitrião voltou — você pode promptar de novo.'))
    }
    if (!now && session.isOver) coopGuestConviteConta()
    // Only a banner, not the dialog: a host who reloads the page is back in a moment.
    else if (!now) {
      coopToast(t('O anfitrião saiu da sala. Você pode continuar lendo, mas para promptar crie sua conta gratuita.'))
      showBanner()
    }
    before = now
  }
  room.follow('participants', follow)
  room.follow('meta', follow)
  room.onEnd.push(follow, () => roomToJoin.set(''))
}
sessionParts.add({ name: 'guests', order: 50, begin })
