import { invitedTo } from '../../account/invited'
import { onAccount } from '../../account/lifetime'
import { t } from '../../kernel/language'
import { coopToast } from '../../kernel/notice'
import { services } from '../../kernel/services'
import { state } from '../../kernel/state'
import { onAction } from '../../threads/actions'
import type { ChatMessage } from '../../threads/message'
import { onNewsOf } from '../../threads/store'
import type { Thread } from '../../threads/thread'
import { roomToJoin } from '../guests/tab'
import { coopEndSession, coopJoinRoomSmart, keepAndLeave, nowMember, outside } from './control'
import './edge'
import { heard, othersRead, readersOf } from './heard'
import { coopTagOutgoing, isInRoom, isOwn, roomOf } from './marks'
import { tellTitle } from './people'
import { planChanged, planChanges, planSharing } from './plans'
import './presence'
import { coopIsActive, openSession } from './session'
import './talk'
import { coopCanRequest, coopClaimTurn, coopHoldsUp, coopReleaseTurn, coopSay } from './turn'
import { coopPublishTyping } from './typing'

const coop = {
  /** Whether a session runs on this thread. */
  coopIsActive,
  /** Whether this person may ask a model in it now: one at a time. */
  coopCanRequest,
  coopHoldsUp,
  coopClaimTurn,
  /** Something was answered, or could not be: the next participant may ask. */
  coopReleaseTurn,
  coopPublishTyping,
  nowMember,
  outside,
  /** Whether this person may put a new answer in the place of this one: only where they have asked themselves. */
  mayAnswerAgain: (thread: Thread, { coopReplyTo, coopAuthor }: ChatMessage) =>
    !coopIsActive(thread) || [undefined, state.coopSession!.selfId].includes(coopReplyTo ?? coopAuthor),
  coopSay,
  coopTagOutgoing,
  isOwn,
  isInRoom,
  roomOf,
  readersOf,
  othersRead,
  heard,
  coopParticipants: () => state.coopSession?.participants ?? [],
  /** The language that the replies of the open thread's room come in. */
  hostLang: () => openSession()?.meta.hostLang,
  tellTitle,
  planChanges,
  planChanged,
  planSharing,
  /** Nothing of this thread may be shared any more. */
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

/** Whoever archives a thread, here or on another device, has left its session. They can take that back, so the room stays. */
const leaveArchived = (thread: Thread) => {
  if (!thread.archived || !coopIsActive(thread)) return
  void keepAndLeave()
  coopToast(t('Thread arquivada: você saiu da sessão CO-OP dela, sem encerrar a sala.'))
}
onAction(leaveArchived)
onNewsOf(leaveArchived)

/** The room to join. It leaves the address, or each reload would join again. */
let invited = invitedTo
if (invited) history.replaceState(null, '', location.pathname)

onAccount({
  name: 'coop',
  order: 60,
  shown(user) {
    // A guest has nothing but the room: a reload comes back to it.
    const code = invited || (user.guest && roomToJoin.get())
    if (code) void coopJoinRoomSmart(code)
    invited = ''
  },
  end: () => keepAndLeave(),
})
