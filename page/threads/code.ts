import { storeThread } from './store'
import type { Thread } from './thread'

/** Six characters for a text: its 32-bit FNV-1a hash in base 36. */
export const shortHash = (text: string) => {
  let hash = 2166136261
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16777619)
  return (hash >>> 0).toString(36).toUpperCase().padEnd(6, '0').slice(0, 6)
}

/**
 * The code that people see on a thread. It is stored and synced with the thread. Two devices that create it at the same time get
 * the same one, since it is derived from the `syncId` that they share.
 */
export const threadCode = (thread: Thread): string => {
  if (!thread.code) {
    thread.code = shortHash(thread.syncId || Math.random().toString(36).slice(2) + Date.now())
    if (!thread.syncId) void storeThread(thread)
  }
  return thread.code
}
