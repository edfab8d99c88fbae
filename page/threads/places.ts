import type { ChatMessage } from './message'
import type { Thread } from './thread'

/** Messages moved in their thread: what stands for single ones by their places goes with them. */
export const movePlaces = (thread: Thread, now: (place: number) => number) => {
  for (const entry of [...thread.activities, ...thread.favorites]) entry.messageIndex = now(entry.messageIndex)
  thread.ratings = Object.fromEntries(Object.entries(thread.ratings).map(([at, stars]) => [now(Number(at)), stars]))
}

/** Puts a message into the thread, before another one; at the end where that one has gone. */
export const insertBefore = (thread: Thread, message: ChatMessage, other?: ChatMessage) => {
  const at = other ? thread.messages.indexOf(other) : -1
  if (at < 0) return void thread.messages.push(message)
  thread.messages.splice(at, 0, message)
  movePlaces(thread, place => (place < at ? place : place + 1))
}
