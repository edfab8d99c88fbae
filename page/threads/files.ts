import type { Thread } from './thread'

const keysOf = (thread: Thread) =>
  [...thread.attachments.map(file => file.storageId), ...thread.messages.flatMap(message => message.imageRefs)].filter(
    key => typeof key === 'string',
  )

/**
 * Keys of the stored files that no other thread of this device shows: what may go with this one. A private branch
 * shows the pictures of its origin.
 */
export const filesOnlyIn = (thread: Thread, threads: Thread[]): string[] => {
  const own = new Set(keysOf(thread))
  if (own.size) for (const other of threads) if (other !== thread) for (const key of keysOf(other)) own.delete(key)
  return [...own]
}
