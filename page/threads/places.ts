import type { ChatMessage } from './message'
import type { Thread } from './thread'

/** Call it when messages have moved, to update the stars, favourites and prompts that refer to them by index. */
export const movePlaces = (thread: Thread, newPlace: (place: number) => number) => {
  for (const entry of [...thread.activities, ...thread.favorites]) entry.messageIndex = newPlace(entry.messageIndex)
  thread.ratings = Object.fromEntries(
    Object.entries(thread.ratings).map(([at, stars]) => [newPlace(Number(at)), stars]),
  )
}

/** Inserts a message before another one, or at the end if that one is missing. */
export const insertBefore = (thread: Thread, message: ChatMessage, other?: ChatMessage) => {
  const at = other ? thread.messages.indexOf(other) : -1
  if (at < 0) return void thread.messages.push(message)
  thread.messages.splice(at, 0, message)
  movePlaces(thread, place => (place < at ? place : place + 1))
}
