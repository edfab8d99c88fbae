import { services } from '../kernel/services'
import type { ChatMessage } from './message'
import { saveThread } from './store'
import type { Thread } from './thread'

/**
 * Adds a message to a thread, or updates it there: saves and shows it, and sends it to the people in the thread's room. Pass
 * `room` if it was decided earlier: what somebody asked for alone isn't for a room that they have joined since.
 */
export const putMessage = (thread: Thread, message: ChatMessage, room?: string | null) => {
  if (!thread.messages.includes(message)) {
    services.coop?.coopTagOutgoing(thread, message, room)
    thread.messages.push(message)
  }
  services.coop?.publishMessage(thread, message)
  void saveThread(thread)
  return message
}
