import { onAccount } from '../account/lifetime'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import type { Thread } from '../threads/thread'
import { coopEndSession, leaveSession } from './control'
import './messages'
import './people'
import { coopIsActive } from './session'
import { coopCanRequest, coopReleaseTurn } from './turn'
import { coopPublishTyping } from './typing'

const coop = {
  /** Whether a session runs on this thread. */
  coopIsActive,
  /** Whether this person may ask a model in it now: one at a time. */
  coopCanRequest,
  /** Something was answered, or could not be: the next participant may ask. */
  coopReleaseTurn,
  coopPublishTyping,
  coopParticipants: () => state.coopSession?.participants ?? [],
  /** The language that the replies of the open thread's room come in. */
  hostLang: () => (coopIsActive() ? state.coopSession?.meta.hostLang : undefined),
  /** Nothing of this thread may be shared any more. */
  withdraw(thread: Thread) {
    if (coopIsActive(thread)) coopEndSession()
    delete thread.coopGuest
  },
}

declare module '../kernel/services' {
  interface Services {
    /** Rooms, in which several people work on one thread. */
    coop?: typeof coop
  }
}
services.coop = coop

onAccount({ name: 'coop', order: 60, end: leaveSession })
