import { fileStorage } from '../kernel/files'
import { inOneWindow } from '../kernel/one-window'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { ready, storageKey } from './device'
import { filesOf } from './files'
import { isVault, type Thread, threadById } from './thread'

/** A removed thread's files, knowledge and public link. The device keeps this list until the thread can't come back. */
interface Remains extends Pick<Thread, 'id' | 'bornId' | 'syncId' | 'kind' | 'publicToken'> {
  /** Keys of the thread's files in the device's file store. */
  files: string[]
  /** The thread was removed on this device, so this device also deletes its knowledge. */
  isOwn: boolean
}

const prefix = () => `${storageKey('pendrel-remains')}/`

const remainsOf = (thread: Thread, isOwn: boolean): Remains => {
  const { id, bornId, syncId, kind, publicToken } = thread
  return { id, bornId, syncId, kind, publicToken, files: filesOf(thread), isOwn }
}

const warn = (error: unknown) => console.warn('[Velmora] Restou algo de uma thread:', error)

/** Notes what belongs to threads that are being removed. Only `clearUp` deletes that. */
export const leaveBehind = async (threads: Thread[], isOwn = false) => {
  const all = threads.map(thread => remainsOf(thread, isOwn))
  const left = all.filter(({ files, publicToken }) => isOwn || files.length || publicToken)
  if (!left.length) return
  const keys = left.map(({ id }) => prefix() + id)
  // Another window may have noted the same removal, or the thread may have been removed and come back before.
  const join = (text: string | undefined, at: number) => {
    const known: Partial<Remains> = JSON.parse(text ?? '{}')
    const files = [...new Set([...left[at].files, ...(known.files ?? [])])]
    return JSON.stringify({ ...left[at], files, isOwn: isOwn || known.isOwn })
  }
  await storage.change(keys, known => known.map(join)).catch(warn)
}

/** Deletes a thread's copy in the cloud, and what belongs to it once that is certain and nothing needs it here. */
export const takeFromCloud = async (thread: Thread) => {
  const learnt = async () => {
    // An analysis that still runs would store knowledge after the rest is deleted.
    await services.knowledge?.stopAnalyses(thread).catch(warn)
    await leaveBehind([thread], true)
  }
  await Promise.all([learnt(), services.sync?.removeThreadFromSync(thread)])
  void clearUp()
}

/** Time in ms after which all windows surely know the drafts and threads that one has stored. */
const HEARD = 500

export const heard = () => new Promise(done => setTimeout(done, HEARD))

/** Runs `work` after a deletion, once all windows know of that, and in one window at a time. */
export const afterDeletion = async (work: () => Promise<void>) => {
  const { currentUser: user } = state
  const begin = async () => (state.currentUser === user ? work() : undefined)
  await heard()
  await inOneWindow('velmora-clear-up', begin)
}

const bornId = ({ id, bornId = id }: Pick<Thread, 'id' | 'bornId'>) => bornId

const clear = async (one: Remains, isGone: boolean, needed: Set<string>) => {
  await Promise.all(one.files.filter(key => !needed.has(key)).map(fileStorage.delete))
  if (!one.isOwn) return
  // The thread may live on here: made private, back from the cloud, or under another `syncId`.
  const heirs = state.threads.filter(heir => bornId(heir) === bornId(one))
  await services.knowledge?.forgetThread(one as unknown as Thread, {
    here: !heirs.some(heir => isVault(heir) || !isVault(one)),
    there: isGone && heirs.every(isVault),
  })
}

const fateOf = ({ id, syncId }: Remains) => {
  // A thread that was deleted elsewhere stays here, with its files, until its answer has ended.
  if (threadById(id)?.messages.some(({ isStreaming }) => isStreaming)) return 'open'
  return (syncId && services.sync?.fateOf(syncId)) || 'gone'
}

const clearAll = async () => {
  if (!ready()) return
  const left = (await storage.all(prefix())).map(({ key, value }) => {
    const one: Remains = JSON.parse(value)
    return { key, value, one, fate: fateOf(one) }
  })
  if (!left.length) return
  const waits = (fate: string) => fate === 'open' || fate === 'deleted'
  const waiting = left.filter(({ fate }) => waits(fate))
  const needed = new Set([...state.threads.flatMap(filesOf), ...waiting.flatMap(({ one }) => one.files)])
  for (const { key, value, one, fate } of left) {
    // Deleting a thread also ends its public link, even if another device still writes in the thread.
    if (fate === 'gone' || fate === 'deleted') services.publishing?.withdraw(one as unknown as Thread)
    // If deleting fails, for example on a full disk, the note stays, and the next call tries again.
    const isClear = !waits(fate) && (await clear(one, fate === 'gone', needed).then(() => true, warn))
    const rest = isClear ? null : JSON.stringify(one)
    // The thread may have come back and been removed again meanwhile.
    if (rest !== value) await storage.change([key], ([now]) => [now === value ? rest : undefined])
  }
}

/** Deletes what belonged to threads that are gone for good. A thread that may come back keeps everything. */
export const clearUp = () => afterDeletion(clearAll).catch(warn)
