import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'

/** A list of messages in one place of the page. */
export interface List<Message extends object = object> {
  thread?: Thread
  /**
   * The list as markup, wherever it is to stand. It scrolls itself and fills what is left of a column (`display: flex;
   * flex-direction: column; height: 100%`). It begins at its newest message, and ends when its place goes.
   */
  view(): unknown
  /** Keeps to the end from the next change on. */
  followEnd(): void
  /** Something is about to be added that nobody waits for: what is in sight stays where it is. */
  standStill(): void
  /** That was added: its end comes back into sight where it was. */
  settle(): void
  /** Leads the reader through a message that is being written. */
  lead(message: Message): void
  /** Brings a message into sight, and answers its place. */
  goTo(message: Message): Element | undefined
}

/** The lists on the page. */
const shown = new Set<List>()

export const addList = (list: List) => void shown.add(list)
export const removeList = (list: List) => void shown.delete(list)

/** The lists that show a thread's conversation right now. */
export const listsOf = (thread: Thread) => [...shown].filter(list => list.thread === thread)

/** The same wherever a thread's conversation is seen. */
const inAll = (act: 'followEnd' | 'standStill' | 'settle') => (thread: Thread) => {
  for (const list of listsOf(thread)) list[act]()
}
export const followEnd = inAll('followEnd')
export const standStill = inAll('standStill')
export const settle = inAll('settle')

/** The person has answered what a reply asked of them, and is led on to it. */
export const leadOn = (thread: Thread) => {
  const last = thread.messages.at(-1)
  if (!last?.isStreaming) return
  for (const list of listsOf(thread)) {
    list.followEnd()
    list.lead(last)
  }
}

/** Brings a message of a thread into sight. */
export const goTo = (thread: Thread, message: ChatMessage) => listsOf(thread).map(list => list.goTo(message))
