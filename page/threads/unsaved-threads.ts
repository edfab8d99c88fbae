import { withLock } from '../kernel/lock'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { stampChanges } from './changes'
import { areThreadsLoaded, parseRecord, storageKey } from './device'
import { mergeThreads, overwriteThread } from './merge'
import { storedForm } from './message'
import { readStoredThread } from './records'
import { saveThread, threadFromDevice, unwrittenThreads } from './store'
import { type Thread, threadById, wholeThread } from './thread'

/*
 * A page that is being closed has no time to write a thread, since it would first have to read what other windows wrote. So it
 * stores a thread with unwritten changes separately, and the next page or another window merges that.
 */

/** A thread as a closing page has stored it. */
interface UnsavedThread extends Thread {
  /** The device never had the thread. Any other thread without a record was deleted since. */
  isNew: boolean
}

const PREFIX = 'pendrel-last-words:'
const prefix = () => `${PREFIX}${state.currentUser?.userId}/`

/** Where a closing page stores a thread. */
export const unsavedKey = (threadId: number) => `${prefix()}${threadId}`

/** `persisted`: the browser may show this page again. New threads are left out then, or they would be stored twice. */
export const storeUnsavedThreads = ({ persisted }: PageTransitionEvent) => {
  const unsaved = unwrittenThreads().filter(({ isNew }) => !isNew || !persisted)
  const record = ({ thread, isNew }: (typeof unsaved)[number]) => {
    const copy: UnsavedThread = { ...thread, messages: thread.messages.map(storedForm), isNew }
    return { key: unsavedKey(thread.id), value: JSON.stringify(copy) }
  }
  storage.putNow(unsaved.map(record))
}

const recover = async ({ isNew, ...fields }: UnsavedThread) => {
  const unsaved = wholeThread(fields as Thread)
  let thread = threadById(unsaved.id)
  if (!thread) {
    const key = `${storageKey('pendrel-threads')}/${unsaved.id}`
    const [record, steps] = await readStoredThread(key)
    // Another window may have just stored a new thread. One that was unused until then has a record, but wasn't loaded.
    if (!!record === isNew) return
    thread = threadFromDevice(key, record ?? JSON.stringify(unsaved), steps)
    if (!thread) return
    if (!state.threads.includes(thread)) state.threads.push(thread)
    redraw()
    if (isNew) return saveThread(thread)
  }
  stampChanges(unsaved, thread)
  const merged = mergeThreads(unsaved, thread)
  // The changes were written after all.
  if (!merged.unsent) return
  const { unsent, updatedTs } = thread
  overwriteThread(thread, { ...merged, unsent, updatedTs })
  redraw()
  return saveThread(thread)
}

const recoverAll = async () => {
  for (const { key, value } of await storage.all(prefix())) {
    if (!areThreadsLoaded() || !key.startsWith(prefix())) return
    const unsaved = parseRecord<UnsavedThread>(key, value)
    if (unsaved && (await recover(unsaved)) === false) continue
    await storage.delete(key)
  }
}

/** Merges what closing pages of this browser have stored. One window does so at a time, or a new thread would appear twice. */
export const recoverUnsavedThreads = () =>
  withLock('velmora-last-words', recoverAll).catch(error => {
    // The next start tries again.
    console.warn('[Velmora] Últimas palavras não lidas:', error)
  })

globalThis.addEventListener?.('storage', ({ key, newValue }) => {
  if (newValue && key?.startsWith(PREFIX) && areThreadsLoaded()) void recoverUnsavedThreads()
})
