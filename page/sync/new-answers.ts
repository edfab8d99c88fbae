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
const ignore = () => {}

const list = ({ live, at }: Session, key: string) => {
  const entry = at(`${PATH}/${key}`)
  // The database removes the entry if this device closes or loses its connection.
  live.onDisconnect(entry).remove().catch(ignore)
  live.set(entry, true).catch(ignore)
}

/** Tells the account's other devices that this one is writing a new answer in the place of `message`. */
export const noteNewAnswer = (session: Session, thread: Thread, message: ChatMessage) => {
  if (!isSyncable(thread)) return
  session.newAnswers.set(keyOf(message), thread)
  if (session.hasPulled && session.online) list(session, keyOf(message))
}

/** Takes finished answers off the list, unless their thread `isWaiting` for its upload. */
export const endNewAnswers = ({ live, at, newAnswers }: Session, isWaiting: (thread: Thread) => boolean) => {
  for (const [key, thread] of newAnswers) {
    if (state.answering === thread || isWaiting(thread)) continue
    newAnswers.delete(key)
    live.remove(at(`${PATH}/${key}`)).catch(ignore)
  }
}

/** Whether another device is writing a new answer in the place of this message. */
export const isAnsweredElsewhere = ({ newAnswers, answeredElsewhere }: Session, message: ChatMessage) =>
  answeredElsewhere.has(keyOf(message)) && !newAnswers.has(keyOf(message))

export const followNewAnswers = (session: Session) => {
  const listOwn = () => {
    for (const key of session.newAnswers.keys()) list(session, key)
  }
  listOwn()
  session.onOnline.push(listOwn)
  let listed: string[] = []
  return watchPath(session, PATH, async (found: Record<string, true> | null) => {
    const before = session.answeredElsewhere
    listed = Object.keys(found ?? {})
    session.answeredElsewhere = new Set([...before, ...listed])
    redraw()
    // A new answer that was just uploaded is still on its way here.
    await downloadMissing(session)
    session.answeredElsewhere = new Set(listed)
    redraw()
  })
}
