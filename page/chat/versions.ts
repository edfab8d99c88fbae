import { services } from '../kernel/services'
import { clockOf } from '../threads/changes'
import { type ChatMessage, replaceFields } from '../threads/message'
import { sayIn } from '../threads/say'
import type { Thread } from '../threads/thread'

declare module '../threads/message' {
  interface ChatMessage {
    /** What an answer also said, the last version first: another took its place, or broke off and gave way to it. */
    earlier?: ChatMessage[]
  }
}

const MOST = 3

/** An answer that gives its place to another one, and those that `had` it earlier. */
export const versions = (message: ChatMessage, had = message) => {
  const { earlier, ...now } = message
  const all = [now as ChatMessage, ...(had.earlier ?? [])]
  // What a room knows of it isn't lost, however often its person asks anew alone.
  const shared = all.find(({ coopRoom, coopReplyTo }) => coopRoom || coopReplyTo)
  return all.filter((one, at) => at < MOST || one === shared)
}

/** Brings the last of them back, and keeps the one that stood there: undone as often as there are versions, it is back too. */
export const bringBack = (thread: Thread, message: ChatMessage) => {
  const { earlier: [last, ...others] = [], ...now } = message
  if (!last) return
  replaceFields(message, { ...last, changedTs: clockOf(message), earlier: [...others, now] })
  services.coop?.planChanged(message, true)
  sayIn(thread, message)
}
