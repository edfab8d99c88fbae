import { BEGINNING } from '../../common/asides'
import { askAside } from '../chat/client'
import { fixRequest } from '../chat/request'
import { heardIn, transcript } from '../chat/transcript'
import { t } from '../kernel/language'
import { state } from '../kernel/state'
import { giveTitle } from '../threads/actions'
import { saveThread } from '../threads/store'
import { isDefaultThreadTitle, type Thread } from '../threads/thread'
import { endOf, hasTime } from './aside'

/** Whether a thread still has the default title, perhaps with something added, as when it began with files. */
const isUnnamed = ({ title }: Thread) => {
  const text = title.trim().toLowerCase()
  const begins = ['nova thread', t('Nova Thread').toLowerCase()].some(one => text.startsWith(one))
  // The thread may have been created in another language.
  return !text || begins || isDefaultThreadTitle(title)
}

/** How many messages a thread had when a name was last requested. Without new ones, there is no second try. */
const tried = new WeakMap<Thread, number>()
const busy = new WeakSet<Thread>()

/** Gives a thread the title, description and tags that it lacks. A failure changes nothing, and the next answer tries again. */
export const maybeUpdateThreadDescription = async (thread: Thread) => {
  const said = heardIn(thread)
  const unnamed = isUnnamed(thread)
  if ((!unnamed && thread.desc.trim()) || !hasTime(thread)) return
  if (busy.has(thread) || tried.get(thread) === said.length || !said.some(({ role }) => role === 'user')) return
  busy.add(thread)
  tried.set(thread, said.length)
  try {
    const request = fixRequest(thread)
    const text = transcript(said.slice(0, 6), BEGINNING).slice(0, BEGINNING)
    const meta = await askAside({ job: 'name', said: text }, request, endOf(request))
    if (!meta || !state.threads.includes(thread)) return
    // The person may have written some of it meanwhile.
    if (!thread.desc.trim()) thread.desc = meta.desc
    if (unnamed) {
      if (meta.title && isUnnamed(thread)) giveTitle(thread, meta.title)
      const known = new Set(thread.tags.map(tag => tag.toLowerCase()))
      thread.tags = [...thread.tags, ...meta.tags.filter(tag => !known.has(tag))].slice(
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
