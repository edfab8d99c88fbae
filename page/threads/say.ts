import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import type { ChatMessage } from './message'
import { saveThread } from './store'
import type { Thread } from './thread'

/**
 * Says something in a thread: the message stands at its end, or stays where it is with what it says now; it is saved, shown
 * wherever the thread is, and told to the people in its room. `began` is when the work began whose result this is: what
 * somebody began alone isn't for a room that they have joined since.
 */
export const sayIn = (thread: Thread, message: ChatMessage, began?: number) => {
  if (!thread.messages.includes(message)) thread.messages.push(message)
  services.coop?.coopSay(thread, message, began)
  void saveThread(thread)
  redraw()
  return message
}
