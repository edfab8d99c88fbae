import { untilAborted } from '../../common/delay'
import { clock, now } from '../kernel/clock'
import { t } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { coopToast } from '../kernel/toast'
import { changeTimeOf } from '../threads/changes'
import { parseRecord } from '../threads/device'
import { forgetDraft } from '../threads/drafts'
import { DEFAULT_FOLDERS } from '../threads/folder'
import { isUnwritten, removeDeletedThread, storeThreads } from '../threads/store'
import type { Thread } from '../threads/thread'
import { toCloud } from './encoding'
import { isLocalOnly, threadFromCloud } from './incoming'
import { type Deletion, type KnownContent, type Session, watchPath } from './session'

const TOMBSTONES = { threads: 'deletedThreads', folders: 'deletedFolders' }
/** The path where the cloud keeps what was in each deleted thread: a `KnownContent` as JSON. */
const KNOWN_PATH = 'deletedMessages'

const keyOf = (account: string, { kind, id }: Deletion) => `pendrel-deletions:${account}/${kind}/${id}`

/** Keeps a deletion on the device until the cloud has confirmed it. */
export const rememberDeletion = (account: string, deletion: Deletion) =>
  storage.set(keyOf(account, deletion), JSON.stringify(deletion))

/** Loads the deletions that the cloud has not confirmed. */
export const readDeletions = async (session: Session) => {
  for (const { key, value } of await storage.all(`pendrel-deletions:${session.uid}/`)) {
    const deletion = parseRecord<Deletion>(key, value)
    if (!deletion) continue
    const known = session.deleting.get(deletion.id)
    if (!known || known.at < deletion.at) session.deleting.set(deletion.id, deletion)
  }
}

/** Forgets a finished deletion, but not a later one of the same thread, which may have come back in between. */
const forgetDeletion = async (session: Session, deletion: Deletion) => {
  const { id, at } = deletion
  if (session.deleting.get(id)?.at === at) session.deleting.delete(id)
  const isSame = (stored?: string) => !!stored && (JSON.parse(stored) as Deletion).at === at
  await storage.change([keyOf(session.uid, deletion)], ([stored]) => [isSame(stored) ? null : undefined])
}

/** What a person can see in this copy of a thread, and what was deleted from it. */
export const knownContentOf = ({ messages, attachments, removed = {} }: Thread): KnownContent => ({
  messages: { ...removed, ...Object.fromEntries(messages.map(message => [message.mid, changeTimeOf(message)])) },
  files: [...Object.keys(removed), ...attachments.flatMap(({ fid }) => fid ?? [])],
})

/** Whether a person who knew this much has seen all that another copy holds. Unfinished messages don't count. */
const isKnown = ({ messages, attachments }: Thread, { messages: times = {}, files }: KnownContent) =>
  messages.every(one => one.greeting || one.isStreaming || times[one.mid] >= changeTimeOf(one)) &&
  attachments.every(({ fid }) => !fid || !files || files.includes(fid))

/**
 * Deletes a thread or folder in the cloud, and lists it as deleted for the other devices, in one write. For a thread, the write
 * also names the version that was read, so that the cloud refuses it if somebody has changed the thread since.
 */
export const carryOutDeletion = async (session: Session, deletion: Deletion): Promise<void> => {
  const { live, at } = session
  const { kind, id } = deletion
  const changes: Record<string, number | null> = { [`${kind}/${id}`]: null, [`${TOMBSTONES[kind]}/${id}`]: deletion.at }
  const tree = kind === 'threads' && (await live.get(at(`threads/${id}`))).val()
  if (session.ended) return
  if (tree) {
    const thread = threadFromCloud(id, tree)
    if (thread.updatedTs > deletion.at || !isKnown(thread, deletion)) {
      // The thread stays in the cloud. Unless it is private here, the end of this round downloads it again.
      await forgetDeletion(session, deletion)
      const text = deletion.isPrivate
        ? 'A cópia sincronizada de "{titulo}" mudou em outro aparelho e por isso continua na sua conta.'
        : '"{titulo}" mudou em outro aparelho e por isso não foi excluída.'
      return coopToast(t(text, { titulo: thread.title }))
    }
    changes[`versions/${id}`] = -tree.sentTs - 1
    // A full account may refuse this record, and has to be able to delete all the same.
    await live.update(at(KNOWN_PATH), { [id]: JSON.stringify(knownContentOf(thread)) }).catch(() => {})
  }
  try {
    await live.update(at(), changes)
  } catch (error) {
    if (session.ended || !tree || !/permission/i.test((error as Error).message)) throw error
    const version = (await live.get(at(`versions/${id}`))).val()
    if (version === tree.sentTs) throw error
    return carryOutDeletion(session, deletion)
  }
  await forgetDeletion(session, deletion)
}

/** The next `syncId` for a thread whose own was deleted. Every device that needs one finds the same. */
const nextSyncId = (syncId: string) => {
  const [, stem, number = 1] = syncId.match(/^(.*?)(?:-(\d+))?$/)!
  return `${stem}-${Number(number) + 1}`
}

/** Has a thread uploaded whole under this `syncId`, since the cloud lacks it. Does nothing if another window was faster. */
const uploadAgain = async (thread: Thread, syncId = thread.syncId) => {
  const before = thread.syncId
  await storeThreads([thread], () => {
    if (thread.syncId !== before) return false
    thread.syncId = syncId
    delete thread.sentTs
    thread.unsent = {}
    return true
  })
  services.sync?.sendSoon()
}

/** Whether a thread that another device has deleted was changed here since, or holds something that wasn't known there. */
const hasNewContent = async ({ live, at, buried }: Session, thread: Thread) => {
  const { unsent, messages, sentTs, updatedTs, syncId } = thread
  if (!unsent) return false
  if (isUnwritten(thread) || updatedTs > buried.get(syncId!)!) return true
  // An upload may have arrived, and been seen there, without a confirmation reaching this device.
  const known = (await live.get(at(`${KNOWN_PATH}/${syncId}`))).val()
  if (known) return !isKnown(thread, JSON.parse(known))
  return !sentTs || messages.some(({ mid, isStreaming }) => !isStreaming && unsent.messages?.includes(mid))
}

/**
 * Removes threads that another device has deleted, and those from before an erasure of the account's cloud data. A deleted thread
 * that holds more here goes on under another `syncId`. Threads that the cloud has lost are uploaded again.
 */
export const removeDeletedThreads = async (session: Session) => {
  const { deleting, versions, wiped } = session
  const isBuried = ({ syncId }: Thread) => session.buried.has(syncId!)
  for (const thread of state.threads) {
    if (isLocalOnly(thread) || thread.updatedTs > wiped) continue
    forgetDraft(thread.id)
    removeDeletedThread(thread)
  }
  const present = state.threads.filter(thread => !isLocalOnly(thread))
  if (session.mayCloudLackThreads) {
    session.mayCloudLackThreads = false
    const isForgotten = (thread: Thread) => thread.sentTs && !versions.has(thread.syncId!) && !isBuried(thread)
    for (const thread of present.filter(isForgotten)) await uploadAgain(thread)
  }
  // This device's own deletions may still fail, so their threads are left out.
  const threads = present.filter(thread => isBuried(thread) && !deleting.has(thread.syncId!))
  // Has each thread's `unsent` include all that was changed here until now.
  await storeThreads(threads)
  for (const thread of threads) {
    const stays = await hasNewContent(session, thread)
    // Meanwhile the thread may have become private, or been removed by another window.
    if (session.ended || !isBuried(thread) || isLocalOnly(thread) || !state.threads.includes(thread)) continue
    if (!stays) removeDeletedThread(thread)
    else {
      // Deleting the thread has ended its public link.
      services.publishing?.withdraw(thread)
      // A thread that went on under the next `syncId` may have been deleted too.
      let syncId = nextSyncId(thread.syncId!)
      while (session.buried.has(syncId)) syncId = nextSyncId(syncId)
      await uploadAgain(thread, syncId)
    }
  }
}

const wipedKey = ({ uid }: Session) => `pendrel-sync:${uid}`

/** Carries out an erasure of the account's cloud data: removes the Synced threads and folders from before it. */
const carryOutWipe = async (session: Session, wiped: number) => {
  if (session.ended || !(wiped > session.wiped)) return
  session.wiped = wiped
  clock.least = wiped + 1
  services.sync?.sendSoon()
  // Before the first pull, it is unknown what the cloud has.
  if (session.hasPulled) await removeDeletedThreads(session)
  await storage.set(wipedKey(session), JSON.stringify({ wiped }))
}

/** Has all new times lie after the last known erasure of the account, or a slow clock would make new threads look erased. */
export const loadLastWipe = async (session: Session) => {
  const stored = await storage.get(wipedKey(session))
  if (stored) session.wiped = parseRecord<{ wiped: number }>(stored.key, stored.value)?.wiped ?? 0
  clock.least = session.wiped + 1
}

/**
 * Carries out all erasures of the account's cloud data. Resolves when the last one so far is known; the rest of the first pull
 * then removes what it has erased.
 */
export const followWipes = (session: Session) =>
  watchPath(session, 'wipedTs', (wiped: number | null) => carryOutWipe(session, wiped ?? 0))

/**
 * Erases the account's threads and folders in the cloud, and stores the time there, so that every device removes its own. Rejects
 * unless the cloud has confirmed it.
 */
export const wipe = async ({ live, at }: Session) => {
  // A device with a fast clock may have given some of them a time in the future.
  const time = Math.max(now(), ...[...state.threads, ...state.folders].map(({ updatedTs = 0 }) => updatedTs + 1))
  const signal = AbortSignal.timeout(15_000)
  // A transaction, unlike a plain write, isn't sent later, after the person was told that it failed. The time never decreases:
  // devices that know a later one would ignore this erasure.
  const nextWipeTime = (last: number | null) => (signal.aborted ? undefined : Math.max(time, (last ?? 0) + 1))
  const { snapshot } = await untilAborted(
    live.runTransaction(at('wipedTs'), nextWipeTime, { applyLocally: false }),
    signal,
  )
  const wipedTs = snapshot.val()
  // With `wipedTs` in it, a write that is repeated after a broken connection is refused as too old, and erases nothing newer.
  const emptied = {
    wipedTs,
    versions: null,
    threads: null,
    deletedThreads: null,
    [KNOWN_PATH]: null,
    folders: Object.fromEntries(DEFAULT_FOLDERS.map(one => [one.id, toCloud({ ...one, updatedTs: wipedTs + 1 })])),
    deletedFolders: null,
  }
  await untilAborted(live.update(at(), emptied), signal)
}
