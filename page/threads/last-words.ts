import { redraw } from '../kernel/markup'
import { inOneWindow } from '../kernel/one-window'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { stampChanges } from './changes'
import { parsed, ready, storageKey } from './device'
import { becomeThread, joinThreads } from './join'
import { storedForm } from './message'
import { readStored } from './steps'
import { adopt, saveThread, unwrittenThreads } from './store'
import { type Thread, threadById, wholeThread } from './thread'

/*
 * A page that is being closed has no time to write a thread, since it would first have to read what other windows wrote. So it
 * stores a thread with unwritten changes separately, and the next page or another window merges that.
 */

/** A thread as a closing page has stored it. */
interface Left extends Thread {
  /** The device never had the thread. Any other thread without a record was deleted since. */
  isNew: boolean
}

const PREFIX = 'pendrel-last-words:'
const prefix = () => `${PREFIX}${state.currentUser?.userId}/`

/** `persisted`: the browser may show this page again. New threads are left out then, or they would be stored twice. */
export const keepLastWords = ({ persisted }: PageTransitionEvent) => {
  const left = unwrittenThreads().filter(({ isNew }) => !isNew || !persisted)
  const record = ({ thread, isNew }: (typeof left)[number]) => {
    const words: Left = { ...thread, messages: thread.messages.map(storedForm), isNew }
    return { key: `${prefix()}${thread.id}`, value: JSON.stringify(words) }
  }
  storage.putNow(left.map(record))
}

const takeUp = async ({ isNew, ...fields }: Left) => {
  const left = wholeThread(fields as Thread)
  const thread = threadById(left.id)
  if (!thread) {
    const key = `${storageKey('pendrel-threads')}/${left.id}`
    // Another window may have just stored it.
    if (!isNew || (await readStored(key))[0]) return
    const begun = adopt(key, JSON.stringify(left))!
    state.threads.push(begun)
    redraw()
    return saveThread(begun)
  }
  stampChanges(left, thread)
  const joined = joinThreads(left, thread)
  // The changes were written after all.
  if (!joined.unsent) return
  const { unsent, updatedTs } = thread
  becomeThread(thread, { ...joined, unsent, updatedTs })
  redraw()
  return saveThread(thread)
}

const takeAll = async () => {
  for (const { key, value } of await storage.all(prefix())) {
    if (!ready() || !key.startsWith(prefix())) return
    const left = parsed<Left>(key, value)
    if (left && (await takeUp(left)) === false) continue
    await storage.delete(key)
  }
}

/** Merges what closing pages of this browser have stored. One window does so at a time, or a new thread would appear twice. */
export const takeLastWords = () =>
  inOneWindow('velmora-last-words', takeAll).catch(error => {
    // The next start tries again.
    console.warn('[Velmora] Últimas palavras não lidas:', error)
  })

globalThis.addEventListener?.('storage', ({ key, newValue }) => {
  if (newValue && key?.startsWith(PREFIX) && ready()) void takeLastWords()
})
