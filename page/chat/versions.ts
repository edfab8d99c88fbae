import { services } from '../kernel/services'
import { clockOf } from '../threads/changes'
import { type ChatMessage, replaceFields } from '../threads/message'
import { sayIn } from '../threads/say'
import type { Thread } from '../threads/thread'

declare module '../threads/message' {
  interface ChatMessage {
    /** Other versions of this answer that can be brought back, the latest first. */
    earlier?: ChatMessage[]
  }
}

const MAX_VERSIONS = 3

/** The versions to keep when another answer replaces `message`. `had` is the message that holds the earlier ones. */
export const versions = (message: ChatMessage, had = message) => {
  const { earlier, ...now } = message
  const all = [now as ChatMessage, ...(had.earlier ?? [])]
  // The version that a room has is always kept, however often the person asks again alone.
  const shared = all.find(({ coopRoom, coopReplyTo }) => coopRoom || coopReplyTo)
  return all.filter((one, at) => at < MAX_VERSIONS || one === shared)
}

/** Brings back the latest other version. The present one moves to the end of the list, and is back after undoing all others. */
export const bringBack = (thread: Thread, message: ChatMessage) => {
  const { earlier: [last, ...others] = [], ...now } = message
  if (!last) return
  replaceFields(message, { ...last, changedTs: clockOf(message), earlier: [...others, now] })
  services.coop?.planChanged(message, true)
  sayIn(thread, message)
}
