import { hasDraft } from './drafts'
import { isDefaultThreadTitle, type Thread } from './thread'

/** Whether nothing was done with a thread yet. It may have a draft. */
export const isUnused = (thread: Thread) =>
  !thread.kind &&
  !thread.folderPath &&
  !thread.coopRoom &&
  !thread.messages.some(message => message.role === 'user') &&
  !thread.attachments.length &&
  !thread.tags.length &&
  !thread.desc?.trim() &&
  !thread.directive &&
  !thread.autoResumo &&
  !thread.previews.length &&
  !thread.fav &&
  !thread.pinned &&
  !thread.rating &&
  isDefaultThreadTitle(thread.title)

/** Whether a thread is unused and has no draft. It is removed when the person leaves it. */
export const isVirginThread = (thread: Thread) => isUnused(thread) && !hasDraft(thread.id)
