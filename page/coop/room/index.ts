import { addAccountHooks } from '../../account/lifecycle'
import { linkedRoomCode } from '../../account/room-link'
import { t } from '../../kernel/language'
import { services } from '../../kernel/services'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { onThreadAction } from '../../threads/actions'
import type { ChatMessage } from '../../threads/message'
import { onRemoteChange } from '../../threads/store'
import { isVault, type Thread } from '../../threads/thread'
import { isSameGuest } from '../guests/same-guest'
import { linkInQuestion, roomToJoin } from '../guests/tab-values'
import { coopEndSession, coopJoinRoomSmart, keepAndLeave, publishMembership, untilNoSession } from './lifecycle'
import './prompt-edge'
import { coopTagOutgoing, isInRoom, isUnshared, roomOf } from './message-rooms'
import { isReadByOthers, messagesForModel, readersOf } from './messages-for-model'
import { publishTitle } from './people'
import { afterPlanEdit, beforePlanEdit, planSharing } from './plans'
import './presence'
import { coopIsActive, openThreadSession } from './session'
import './room-chat'
import { coopCanRequest, coopClaimTurn, coopReleaseTurn, publishMessage, warnIfTurnTaken } from './turn'
import { coopPublishTyping } from './typing'

const coop = {
  /** Whether a session runs on this thread. */
  coopIsActive,
  /** Whether this person may ask a model in a thread now: in a session, one participant at a time does. */
  coopCanRequest,
  warnIfTurnTaken,
  coopClaimTurn,
  /** Call it when an answer has ended, in whatever way: the next participant may ask. */
  coopReleaseTurn,
  coopPublishTyping,
  publishMembership,
  untilNoSession,
  /** Whether this person may ask for a new version of an answer: in a session, only if the prompt was theirs. */
  mayAnswerAgain: (thread: Thread, { coopReplyTo, coopAuthor }: ChatMessage) =>
    !coopIsActive(thread) || [undefined, state.coopSession!.selfId].includes(coopReplyTo ?? coopAuthor),
  publishMessage,
  coopTagOutgoing,
  isUnshared,
  isInRoom,
  roomOf,
  readersOf,
  isReadByOthers,
  messagesForModel,
  coopParticipants: () => state.coopSession?.participants ?? [],
  /** The language of the model's replies in the open thread's room. */
  hostLang: () => openThreadSession()?.meta.hostLang,
  publishTitle,
  beforePlanEdit,
  afterPlanEdit,
  planSharing,
  /** Stops sharing a thread, because it was deleted or moved to the Vault. */
  withdraw(thread: Thread) {
    if (coopIsActive(thread)) coopEndSession()
    delete thread.coopGuest
  },
}

declare module '../../kernel/services' {
  interface Services {
    /** Rooms, in which several people work on one thread. */
    coop?: typeof coop
  }
}
services.coop = coop

/** Leaves the session of a thread that was archived, here or on another device. The room stays, as archiving can be undone. */
const leaveArchived = (thread: Thread) => {
  if (!thread.archived || !coopIsActive(thread)) return
  void keepAndLeave()
  coopToast(t('Thread arquivada: você saiu da sessão CO-OP dela, sem encerrar a sala.'))
}
onThreadAction(leaveArchived)
onRemoteChange(leaveArchived)

// Another window has moved the thread to the Vault. A joiner's copy may be private while its room goes on.
onRemoteChange(thread => isVault(thread) && !thread.coopGuest && coop.withdraw(thread))

/** The code of the room to join. It is removed from the address, or each reload would join again. */
let codeToJoin = linkedRoomCode || linkInQuestion.get()
if (codeToJoin) history.replaceState(null, '', location.pathname)

addAccountHooks({
  name: 'coop',
  order: 60,
  async shown(user) {
    // A guest's account is of no use outside of the room, so a reload joins it again.
    const code = codeToJoin || (user.guest && roomToJoin.get())
    codeToJoin = ''
    if (!code || !(await isSameGuest(code))) return
    // The room may be full, or its host late: then a reload tries again, too.
    if (user.guest) roomToJoin.set(code)
    await coopJoinRoomSmart(code)
  },
  end: () => keepAndLeave(),
})
