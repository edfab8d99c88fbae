import { services } from '../kernel/services'
import { changeTimeOf } from '../threads/changes'
import { type ChatMessage, replaceFields } from '../threads/message'
import { putMessage } from '../threads/put-message'
import type { Thread } from '../threads/thread'

declare module '../threads/message' {
  interface ChatMessage {
    /** Other versions of this answer that can be brought back, the latest first. */
    earlier?: ChatMessage[]
  }
}

export const MAX_VERSIONS = 3
/** Pictures take little room, since only their addresses are stored, and people compare many. */
const MAX_PICTURES = 20

/** The versions to keep when another answer replaces `message`. `holder` is the message that has the earlier ones. */
export const versions = (message: ChatMessage, holder = message) => {
  const { earlier, ...current } = message
  const all = [current as ChatMessage, ...(holder.earlier ?? [])]
  // The version that a room has is always kept, however often the person asks again alone.
  const shared = all.find(({ coopRoom, coopReplyTo }) => coopRoom || coopReplyTo)
  return all.filter((one, at) => at < (one.genImageUrl ? MAX_PICTURES : MAX_VERSIONS) || one === shared)
}

/** Brings back the latest other version. The present one moves to the end of the list, and is back after undoing all others. */
export const restoreVersion = (thread: Thread, message: ChatMessage) => {
  const { earlier: [last, ...others] = [], ...current } = message
  if (!last) return
  replaceFields(message, { ...last, changedTs: changeTimeOf(message), earlier: [...others, current] })
  services.coop?.afterPlanEdit(message, true)
  putMessage(thread, message)
}
