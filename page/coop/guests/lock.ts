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

/** The participant whose guest this person is, once the service has said so: who let them in, whoever leads the room now. */
let ownHost: string | undefined

/** Whether that member is there. A guest who was made the host lets in nobody. */
const isInvited = ({ isOver, meta }: Session) => {
  const host = coopParticipant(ownHost ?? meta.host)
  return !isOver && !!host?.online && !host.guest
}

/** A guest asks the models only while the host is in the room. The service holds them to it too. */
export const coopGuestLockAtivo = () =>
  !!state.currentUser?.guest && !(state.coopSession && isInvited(state.coopSession))

let invitedAt = Number.NEGATIVE_INFINITY
let takeBack = () => {}

/** Invites the guest to make an account, at most every four seconds. */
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

/** Until it is settled, nobody knows which models the guest may ask. */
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

/** Follows the host's coming and going for a guest. */
const begin = (session: CoopSession, room: Room) => {
  if (!state.currentUser?.guest) return
  roomToJoin.set(room.code)
  ownHost = undefined
  let before: boolean | undefined
  /** Who was asked to let them in after their own host had left: a colleague of that one does. */
  let other: string | undefined
  const follow = () => {
    const { host } = session.meta
    // The room's description comes before its people.
    if (!session.isOver && !coopParticipant(host)) return
    const now = isInvited(session)
    if (now) other = undefined
    if (now === before || !state.currentUser?.guest) return
    if (!now && !session.isOver && host !== ownHost && host !== other && coopParticipant(host)?.online) {
      other = host
      entering = enter(room.code).catch(() => {}) // Then they may only read, which they are told now.
      return void entering.then(follow)
    }
    if (now) entering = enter(room.code).catch(error => coopToast(error.message))
    if (now && before === false) {
      takeBack()
      coopToast(t('O anfitrião voltou — você pode promptar de novo.'))
    }
    if (!now && session.isOver) coopGuestConviteConta()
    // A host who only reloads the page is back in a moment, and the guest goes on reading.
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
