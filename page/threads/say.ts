import { services } from '../kernel/services'
import type { ChatMessage } from './message'
import { saveThread } from './store'
import type { Thread } from './thread'

/**
 * Says something in a thread: the message stands at its end, or stays where it is with what it says now; it is saved, shown
 * wherever the thread is, and told to the people in its room. `room` is whose it is, where that was settled before: what
 * somebody began alone isn't for a room that they have joined since.
 */
export const sayIn = (thread: Thread, message: ChatMessage, room?: string | null) => {
  if (!thread.messages.includes(message)) {
    services.coop?.coopTagOutgoing(thread, message, room)
    thread.messages.push(message)
  }
  services.coop?.coopSay(thread, message)
  void saveThread(thread)
  return message
}
