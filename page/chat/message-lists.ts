import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'

/** A list of messages in one place of the page. */
export interface MessageList<Message extends object = object> {
  thread?: Thread
  /**
   * Renders the list, which starts at its newest message. It scrolls by itself, and fills the rest of a column (`display: flex;
   * flex-direction: column; height: 100%`).
   */
  view(): unknown
  /** Follows the end of the list from the next change on. */
  followEnd(): void
  /** To be called before something is added unasked: the visible part stays where it is. */
  holdScroll(): void
  /** To be called after something was added unasked: if the end of the list was visible before, it is again. */
  settleScroll(): void
  /** Follows a message that is being written, at reading pace. */
  followMessage(message: Message): void
  /** Scrolls to a message, and returns its element. */
  goTo(message: Message): Element | undefined
}

/** The lists on the page. */
const shownLists = new Set<MessageList>()

export const addList = (list: MessageList) => void shownLists.add(list)
export const removeList = (list: MessageList) => void shownLists.delete(list)

/** The lists that show a thread's conversation right now. */
export const listsOf = (thread: Thread) => [...shownLists].filter(list => list.thread === thread)

/** Calls a method of all lists that show a thread. */
const inAll = (act: 'followEnd' | 'holdScroll' | 'settleScroll') => (thread: Thread) => {
  for (const list of listsOf(thread)) list[act]()
}
export const followEnd = inAll('followEnd')
export const holdScroll = inAll('holdScroll')
export const settleScroll = inAll('settleScroll')

/** To be called when the person has answered a question of a reply: the lists follow that reply again. */
export const followReplyAgain = (thread: Thread) => {
  const last = thread.messages.at(-1)
  if (!last?.isStreaming) return
  for (const list of listsOf(thread)) {
    list.followEnd()
    list.followMessage(last)
  }
}

/** Scrolls to a message in all lists that show its thread. */
export const scrollToMessage = (thread: Thread, message: ChatMessage) => listsOf(thread).map(list => list.goTo(message))
