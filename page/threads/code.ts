import { storeThread } from './store'
import type { Thread } from './thread'

/** Six characters for a text: its 32-bit FNV-1a hash in base 36. */
export const codeOf = (text: string) => {
  let hash = 2166136261
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16777619)
  return (hash >>> 0).toString(36).toUpperCase().padEnd(6, '0').slice(0, 6)
}

/**
 * The code that people see on a thread. Once given it stays and travels with the thread; two devices that give one at
 * the same time agree, since it comes from the identity that they share.
 */
export const threadCode = (thread: Thread): string => {
  if (!thread.code) {
    thread.code = codeOf(thread.syncId || Math.random().toString(36).slice(2) + Date.now())
    if (!thread.syncId) void storeThread(thread)
  }
  return thread.code
}
