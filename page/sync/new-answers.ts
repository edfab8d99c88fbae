import { hashOf } from '../../common/hash'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'
import { downloadMissing } from './downloads'
import { isSyncable } from './outgoing'
import { type Session, watchPath } from './session'

/*
 * A message isn't uploaded while it is being written. So a failed answer that one device asks for again still looks failed on the
 * others, where people would ask, and pay, a second time. The account lists such answers until the new ones have been uploaded.
 */

const PATH = 'newAnswers'
const keyOf = ({ mid }: ChatMessage) => hashOf(mid)
/** For changes to the list: without them, the other devices only offer to ask again, too. */
const ignore = () => {}

const list = ({ live, at }: Session, key: string) => {
  const entry = at(`${PATH}/${key}`)
  // The database removes the entry if this device closes or loses its connection.
  live.onDisconnect(entry).remove().catch(ignore)
  live.set(entry, true).catch(ignore)
}

const unlist = ({ live, at }: Session, key: string) => {
  const entry = at(`${PATH}/${key}`)
  live.remove(entry).catch(ignore)
  // Another device may list the same answer later, and this one's end must not remove that.
  live.onDisconnect(entry).cancel().catch(ignore)
}

/** Tells the account's other devices that this one is writing a new answer in the place of `message`. */
export const noteNewAnswer = (session: Session, thread: Thread, message: ChatMessage) => {
  if (!isSyncable(thread)) return
  session.newAnswers.set(keyOf(message), thread)
  if (session.hasPulled && session.online) list(session, keyOf(message))
}

/** Takes finished answers off the list, unless their thread `isWaiting` for its upload. */
export const endNewAnswers = (session: Session, isWaiting: (thread: Thread) => boolean) => {
  for (const [key, thread] of session.newAnswers) {
    if (state.answering === thread || isWaiting(thread)) continue
    session.newAnswers.delete(key)
    unlist(session, key)
  }
}

/** Whether another device is writing a new answer in the place of this message. */
export const isAnsweredElsewhere = ({ answeredElsewhere }: Session, message: ChatMessage) =>
  answeredElsewhere.has(keyOf(message))

export const followNewAnswers = (session: Session) => {
  const forOwn = (act: typeof list) => () => {
    for (const key of session.newAnswers.keys()) act(session, key)
  }
  forOwn(list)()
  session.onOnline.push(forOwn(list))
  // A sign-out ends the answers, but not the connection.
  session.onEnd.push(forOwn(unlist))
  let listed: string[] = []
  const show = (found: Record<string, true> | null) => {
    listed = Object.keys(found ?? {}).filter(key => !session.newAnswers.has(key))
    session.answeredElsewhere = new Set([...session.answeredElsewhere, ...listed])
    redraw()
    // A new answer that was just uploaded is still on its way here.
    void downloadMissing(session).then(() => {
      session.answeredElsewhere = new Set(listed)
      redraw()
    })
  }
  // If this fails, the whole sync starts again.
  watchPath(session, PATH, show).catch(ignore)
}
