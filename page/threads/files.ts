import { fileStorage } from '../kernel/files'
import type { Thread } from './thread'

/** Keys of the stored files that a thread shows. A private branch shows the pictures of its origin. */
export const filesOf = ({ attachments, messages }: Thread): string[] =>
  [...attachments.map(file => file.storageId), ...messages.flatMap(message => message.imageRefs)].filter(
    key => typeof key === 'string',
  )

/** Whether the bytes of all that a thread shows lie on this device. They stay where they were added, and never travel. */
export const holdsFiles = async (thread: Thread) => {
  const found = await Promise.all(filesOf(thread).map(key => fileStorage.load(key).catch(() => null)))
  return found.every(Boolean)
}
