import type { ChatMessage } from './message'
import type { Thread } from './thread'

/** Call it when messages have moved, to update the stars, favourites and prompts that refer to them by index. */
export const updateIndexes = (thread: Thread, newIndex: (index: number) => number) => {
  for (const entry of [...thread.activities, ...thread.favorites]) entry.messageIndex = newIndex(entry.messageIndex)
  thread.ratings = Object.fromEntries(
    Object.entries(thread.ratings).map(([at, stars]) => [newIndex(Number(at)), stars]),
  )
}

/** Inserts a message before another one, or at the end if that one is missing. */
export const insertBefore = (thread: Thread, message: ChatMessage, other?: ChatMessage) => {
  const at = other ? thread.messages.indexOf(other) : -1
  if (at < 0) return void thread.messages.push(message)
  thread.messages.splice(at, 0, message)
  updateIndexes(thread, index => (index < at ? index : index + 1))
}
