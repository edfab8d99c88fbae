import { NAMING_CHARS } from '../../common/side-jobs'
import { runSideJob } from '../chat/client'
import { requestFor } from '../chat/request'
import { conversationForModel, transcript } from '../chat/transcript'
import { t } from '../kernel/language'
import { state } from '../kernel/state'
import { giveTitle } from '../threads/actions'
import { saveThread } from '../threads/store'
import { isDefaultThreadTitle, type Thread } from '../threads/thread'
import { maySideJobStart, sideJobSignal } from './side-jobs'

/** Whether a thread still has the default title, perhaps with something added, as when it began with files. */
const isUnnamed = ({ title }: Thread) => {
  const text = title.trim().toLowerCase()
  const hasDefaultStart = ['nova thread', t('Nova Thread').toLowerCase()].some(one => text.startsWith(one))
  // The thread may have been created in another language.
  return !text || hasDefaultStart || isDefaultThreadTitle(title)
}

/** How many messages a thread had when a name was last requested. Without new ones, there is no second try. */
const tried = new WeakMap<Thread, number>()
const busy = new WeakSet<Thread>()

/** Gives a thread the title, description and tags that it lacks. A failure changes nothing, and the next answer tries again. */
export const maybeUpdateThreadDescription = async (thread: Thread) => {
  const messages = conversationForModel(thread)
  const unnamed = isUnnamed(thread)
  if ((!unnamed && thread.desc.trim()) || !maySideJobStart(thread)) return
  if (busy.has(thread) || tried.get(thread) === messages.length || !messages.some(({ role }) => role === 'user')) return
  busy.add(thread)
  tried.set(thread, messages.length)
  try {
    const request = requestFor(thread)
    const text = transcript(messages.slice(0, 6), NAMING_CHARS).slice(0, NAMING_CHARS)
    const meta = await runSideJob({ job: 'name', said: text }, request, sideJobSignal(request))
    if (!meta || !state.threads.includes(thread)) return
    // The person may have written some of it meanwhile.
    if (!thread.desc.trim()) thread.desc = meta.desc
    if (unnamed) {
      if (meta.title && isUnnamed(thread)) giveTitle(thread, meta.title)
      const knownTags = new Set(thread.tags.map(tag => tag.toLowerCase()))
      thread.tags = [...thread.tags, ...meta.tags.filter(tag => !knownTags.has(tag))].slice(
        0,
        Math.max(6, thread.tags.length),
      )
    }
    void saveThread(thread)
  } catch (error) {
    console.warn('[thread-meta] batismo automatico falhou:', (error as Error).message)
  } finally {
    busy.delete(thread)
  }
}
