import { fileStorage } from '../kernel/files'
import type { Thread } from './thread'

/** Keys in the file store of all files that a thread shows. A private branch shares the pictures of its origin. */
export const fileKeysOf = ({ attachments, messages }: Thread): string[] =>
  [...attachments.map(file => file.storageId), ...messages.flatMap(message => message.imageRefs)].filter(
    key => typeof key === 'string',
  )

/** Whether this device has the bytes of all files of a thread. They are never synced. */
export const hasAllFiles = async (thread: Thread) => {
  const found = await Promise.all(fileKeysOf(thread).map(key => fileStorage.load(key).catch(() => null)))
  return found.every(Boolean)
}
