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

/** Whether a member leads the room and is there. A guest who was made the host lets in nobody. */
const isInvited = ({ isOver, meta }: Session) => {
  const host = coopParticipant(meta.host)
  return !isOver && !!host?.online && !host.guest
}

/** A guest asks the models only while the host is in the room. The service holds them to it too. */
export const coopGuestLockAtivo = () =>
  !!state.currentUser?.guest && !(state.coopSession && isInvited(state.coopSession))

let invitedAt = Number.NEGATIVE_INFINITY

/** Invites the guest to make an account, at most every four seconds. */
const coopGuestConviteConta = () => {
  if (performance.now() - invitedAt < 4000) return
  invitedAt = performance.now()
  showBanner()
  coopGuestOpenUpgrade()
}

export const coopGuestBloqueiaPrompt = () => {
  const locked = coopGuestLockAtivo()
  if (locked) coopGuestConviteConta()
  return locked
}

/** Until it is settled, nobody knows which models the guest may ask. */
let entering = Promise.resolve()

const enter = async (code: string) => {
  try {
    await ask(enterAsGuest, { code })
    await services.models?.invalidateUserFeatures()
  } catch (error) {
    coopToast((error as Error).message)
  }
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
const begin = (session: CoopSession, { code, live, at, onEnd }: Room) => {
  if (!state.currentUser?.guest) return
  roomToJoin.set(code)
  let before: boolean | undefined
  const follow = () => {
    // The room's description comes before its people.
    if (!session.isOver && !coopParticipant(session.meta.host)) return
    const now = isInvited(session)
    if (now === before || !state.currentUser?.guest) return
    if (now) entering = enter(code)
    if (now && before === false) coopToast(t('O anfitrião voltou — você pode promptar de novo.'))
    if (!now) {
      coopToast(
        session.isOver
          ? t(
              'O anfitrião encerrou a sessão CO-OP. Você pode continuar lendo, mas para promptar crie sua conta gratuita.',
            )
          : t('O anfitrião saiu da sala. Você pode continuar lendo, mas para promptar crie sua conta gratuita.'),
      )
      coopGuestConviteConta()
    }
    before = now
  }
  onEnd.push(live.onValue(at('participants'), follow), live.onValue(at('meta'), follow), follow, () =>
    roomToJoin.set(''),
  )
}
sessionParts.add({ name: 'guests', order: 50, begin })
