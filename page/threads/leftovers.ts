import { fileStorage } from '../kernel/files'
import { withLock } from '../kernel/lock'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { areThreadsLoaded, parseRecord, storageKey } from './device'
import { fileKeysOf } from './files'
import { isVault, type Thread, threadById } from './thread'

/** A removed thread's files, knowledge and public link. The device keeps this list until the thread can't come back. */
interface Leftovers extends Pick<Thread, 'id' | 'bornId' | 'syncId' | 'kind' | 'publicToken'> {
  /** Keys of the thread's files in the device's file store. */
  files: string[]
  /** The thread was removed on this device, so this device also deletes its knowledge. */
  isOwn: boolean
  /** Whether the service was asked to delete the knowledge. That request retries by itself, so it isn't made again. */
  isServiceAsked?: boolean
}

const prefix = () => `${storageKey('pendrel-remains')}/`

const leftoversOf = (thread: Thread, isOwn: boolean): Leftovers => {
  const { id, bornId, syncId, kind, publicToken } = thread
  return { id, bornId, syncId, kind, publicToken, files: fileKeysOf(thread), isOwn }
}

const warn = (error: unknown) => console.warn('[Velmora] Restou algo de uma thread:', error)

/** Notes what belongs to threads that are being removed. Only `deleteLeftovers` deletes that. */
export const noteLeftovers = async (threads: Thread[], isOwn = false) => {
  const all = threads.map(thread => leftoversOf(thread, isOwn))
  const leftovers = all.filter(({ files, publicToken }) => isOwn || files.length || publicToken)
  if (!leftovers.length) return
  const keys = leftovers.map(({ id }) => prefix() + id)
  // Another window may have noted the same removal, or the thread may have been removed and come back before.
  const mergeNote = (text: string | undefined, at: number) => {
    const known: Partial<Leftovers> = JSON.parse(text ?? '{}')
    const files = [...new Set([...leftovers[at].files, ...(known.files ?? [])])]
    return JSON.stringify({ ...leftovers[at], files, isOwn: isOwn || known.isOwn })
  }
  await storage.change(keys, known => known.map(mergeNote)).catch(warn)
}

/** Deletes a thread's cloud copy. Its files, knowledge and public link follow once that is certain and nothing needs them. */
export const deleteFromCloud = async (thread: Thread) => {
  const noteRemoval = async () => {
    // An analysis that still runs would store knowledge after the rest is deleted.
    await services.knowledge?.stopAnalyses(thread).catch(warn)
    await noteLeftovers([thread], true)
  }
  await Promise.all([noteRemoval(), services.sync?.removeThreadFromSync(thread)])
  void deleteLeftovers()
}

/** Time in ms after which all windows have surely loaded the drafts and threads that one has stored. */
const WINDOWS_KNOW_AFTER_MS = 500

export const untilWindowsKnow = () => new Promise(done => setTimeout(done, WINDOWS_KNOW_AFTER_MS))

/** Runs `work` after a deletion, once all windows know of that, and in one window at a time. */
export const afterDeletion = async (work: () => Promise<void>) => {
  const { currentUser: user } = state
  const workIfSignedIn = async () => (state.currentUser === user ? work() : undefined)
  await untilWindowsKnow()
  await withLock('velmora-clear-up', workIfSignedIn)
}

const bornId = ({ id, bornId = id }: Pick<Thread, 'id' | 'bornId'>) => bornId

const clear = async (leftovers: Leftovers, isGone: boolean, neededFiles: Set<string>) => {
  await Promise.all(leftovers.files.filter(key => !neededFiles.has(key)).map(fileStorage.delete))
  if (!leftovers.isOwn) return
  // The thread may live on here: made private, back from the cloud, or under another `syncId`.
  const successors = state.threads.filter(thread => bornId(thread) === bornId(leftovers))
  const atService = isGone && !leftovers.isServiceAsked && successors.every(isVault)
  leftovers.isServiceAsked ||= atService
  await services.knowledge?.forgetThread(leftovers as unknown as Thread, {
    onDevice: !successors.some(thread => isVault(thread) || !isVault(leftovers)),
    atService,
  })
}

const fateOf = ({ id, syncId }: Leftovers) => {
  // A thread that was deleted elsewhere stays here, with its files, until its answer has ended.
  if (threadById(id)?.messages.some(({ isStreaming }) => isStreaming)) return 'open'
  return (syncId && services.sync?.fateOf(syncId)) || 'gone'
}

const clearAll = async () => {
  if (!areThreadsLoaded()) return
  const notes = (await storage.all(prefix())).flatMap(({ key, value }) => {
    const one = parseRecord<Leftovers>(key, value)
    if (!one) return []
    const shown = threadById(one.id)
    return [{ key, value, one, fate: fateOf(one), shownFiles: shown && fileKeysOf(shown) }]
  })
  if (!notes.length) return
  const mustWait = (fate: string) => fate === 'open' || fate === 'deleted'
  const waiting = notes.filter(({ fate }) => mustWait(fate))
  const neededFiles = new Set([...state.threads.flatMap(fileKeysOf), ...waiting.flatMap(({ one }) => one.files)])
  for (const { key, value, one, fate, shownFiles } of notes) {
    // Deleting a thread also ends its public link, even if another device still writes in the thread.
    if (fate === 'gone' || fate === 'deleted') services.publishing?.withdraw(one as unknown as Thread)
    // If deleting fails, for example on a full disk, the note stays, and the next call tries again.
    const isClear = !mustWait(fate) && (await clear(one, fate === 'gone', neededFiles).then(() => true, warn))
    const note = JSON.stringify(one)
    if (!isClear && note === value) continue
    // This window may not know yet that another one has removed the thread, or replaced it by the cloud's copy. Its files then only
    // seemed to be needed, and the note stays for the next call.
    const isCurrent = (record?: string) =>
      !shownFiles || (!!record && shownFiles.every(file => record.includes(JSON.stringify(file))))
    const recordKey = key.replace('pendrel-remains', 'pendrel-threads')
    await storage.change([key, recordKey], ([now, record]) => {
      // The thread may also have come back and been removed again meanwhile.
      if (now !== value) return []
      return [isClear && isCurrent(record) ? null : note]
    })
  }
}

/** Deletes what belonged to threads that are gone for good. One that may come back loses at most its public link. */
export const deleteLeftovers = () => afterDeletion(clearAll).catch(warn)
