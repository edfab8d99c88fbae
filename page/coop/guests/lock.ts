import { enterAsGuest } from '../../../common/coop'
import { callService } from '../../account/call-service'
import { promptGates } from '../../chat/send'
import { t } from '../../kernel/language'
import { services } from '../../kernel/services'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import type { Room } from '../room/room'
import { type CoopSession, coopParticipant, type Session, sessionParts } from '../room/session'
import { showBanner } from './banner'
import { roomToJoin } from './tab-values'
import { coopGuestOpenUpgrade } from './upgrade'

/** The participant who admitted this guest, as the service tells. Somebody else may be the room's host by now. */
let admittingHost: string | undefined

/** Whether the member who admitted this guest is online. A host who is a guest too can't admit anybody. */
const isHostPresent = ({ isOver, meta }: Session) => {
  const host = coopParticipant(admittingHost ?? meta.host)
  return !isOver && !!host?.online && !host.guest
}

/** Guests can only ask models while the host is in the room. The service enforces that too. */
export const coopGuestLockAtivo = () =>
  !!state.currentUser?.guest && !(state.coopSession && isHostPresent(state.coopSession))

let offeredAt = Number.NEGATIVE_INFINITY
let closeUpgrade = () => {}

/** Offers the guest an account, at most every four seconds. */
const coopGuestConviteConta = () => {
  if (performance.now() - offeredAt < 4000) return
  offeredAt = performance.now()
  showBanner()
  closeUpgrade = coopGuestOpenUpgrade() ?? closeUpgrade
}

export const coopGuestBloqueiaPrompt = () => {
  const locked = coopGuestLockAtivo()
  if (locked) coopGuestConviteConta()
  return locked
}

/** Settles when the service has admitted or refused the guest. Only then is it known which models they may ask. */
let admission = Promise.resolve()

const requestAdmission = async (code: string) => {
  admittingHost = (await callService(enterAsGuest, { code })).host
  await services.models?.invalidateUserFeatures()
}

promptGates.add({
  name: 'guests',
  order: 10,
  async check() {
    await admission
    return coopGuestBloqueiaPrompt() && t('Crie sua conta gratuita para continuar a conversar')
  },
})

/** Tells a guest whenever the host leaves or returns, which decides whether the guest can ask models. */
const followHost = (session: CoopSession, room: Room) => {
  if (!state.currentUser?.guest) return
  roomToJoin.set(room.code)
  admittingHost = undefined
  let wasPresent: boolean | undefined
  /** The new host whose guest this person tried to become after their own had left. That works if both hosts are colleagues. */
  let askedHost: string | undefined
  const update = () => {
    const { host } = session.meta
    // `meta` arrives before `participants`.
    if (!session.isOver && !coopParticipant(host)) return
    const isPresent = isHostPresent(session)
    if (isPresent) askedHost = undefined
    if (isPresent === wasPresent || !state.currentUser?.guest) return
    if (
      !isPresent &&
      !session.isOver &&
      host !== admittingHost &&
      host !== askedHost &&
      coopParticipant(host)?.online
    ) {
      askedHost = host
      admission = requestAdmission(room.code).catch(() => {}) // The guest may then only read, as `update` tells them.
      return void admission.then(update)
    }
    if (isPresent) admission = requestAdmission(room.code).catch(error => coopToast(error.message))
    if (isPresent && wasPresent === false) {
      closeUpgrade()
      coopToast(t('O anfitrião voltou — você pode promptar de novo.'))
    }
    if (!isPresent && session.isOver) coopGuestConviteConta()
    // Only a banner, not the dialog: a host who reloads the page is back in a moment.
    else if (!isPresent) {
      coopToast(t('O anfitrião saiu da sala. Você pode continuar lendo, mas para promptar crie sua conta gratuita.'))
      showBanner()
    }
    wasPresent = isPresent
  }
  room.follow('participants', update)
  room.follow('meta', update)
  room.onEnd.push(update, () => roomToJoin.set(''))
}
sessionParts.add({ name: 'guests', order: 50, begin: followHost })
