import { hasDraft } from './drafts'
import { isDefaultThreadTitle, type Thread } from './thread'

/** Nothing was done with it yet, but perhaps something written for it. */
export const isUnused = (thread: Thread) =>
  !thread.kind &&
  !thread.folderPath &&
  !thread.coopRoom &&
  !thread.messages.some(message => message.role === 'user') &&
  !thread.attachments.length &&
  !thread.tags.length &&
  !thread.desc?.trim() &&
  !thread.previews.length &&
  !thread.fav &&
  !thread.pinned &&
  !thread.rating &&
  isDefaultThreadTitle(thread.title)

/** Made and left unused: it goes when the person leaves it, instead of piling up. */
export const isVirginThread = (thread: Thread) => isUnused(thread) && !hasDraft(thread.id)
