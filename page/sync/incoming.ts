import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { mergeThreads, overwriteThread } from '../threads/merge'
import { addThread, reloadThreads, removeDeletedThread, storeThreads } from '../threads/store'
import { isVault, type Thread, threadById, wholeThread } from '../threads/thread'
import { isVirginThread } from '../threads/virgin'
import { fromCloud } from './encoding'
import type { Session } from './session'

/** Whether a thread ignores the cloud: a Vault thread does, and one that is Synced again until its next upload. */
export const isLocalOnly = (thread: Thread) => isVault(thread) || !!thread.unsent?.apart

/** Returns the thread that the cloud has stored as this tree. */
export const threadFromCloud = (syncId: string, tree: unknown): Thread => {
  const { fromTs, ...record } = fromCloud(tree) as Partial<Thread>
  return wholeThread({ ...record, syncId })
}

/** Like `threadFromCloud`, but null if the record is damaged, so that it doesn't hold up the others. */
const readThread = (syncId: string, tree: unknown): Thread | null => {
  try {
    return threadFromCloud(syncId, tree)
  } catch (error) {
    console.error('[Velmora sync] thread ilegível na nuvem, deixada como está:', syncId, error)
    return null
  }
}

/**
 * The fields that were changed here since the thread's last sync; undefined if it is unknown which. Changes that aren't saved yet
 * are merged later.
 */
export const fieldsChangedHere = ({ unsent, sentTs }: Thread) =>
  unsent && !sentTs ? unsent.fields : (unsent?.fields ?? {})

/** The id for a thread from the cloud: the same in each window of this browser, or the thread would be stored twice. */
const localId = ({ bornId, sentTs }: Thread) => bornId || sentTs!

/** This device's threads by `syncId`. Of two with the same one, a thread that ignores the cloud isn't listed. */
export const threadsBySyncId = () => {
  const [apart, others] = [true, false].map(isApart => state.threads.filter(thread => isLocalOnly(thread) === isApart))
  return new Map([...apart, ...others].map(thread => [thread.syncId, thread]))
}

/** Merges threads from the cloud into those of this device. Resolves to whether the device has stored them. */
export const mergeCloudThreads = async (
  session: Session,
  found: [syncId: string, tree: unknown][],
): Promise<boolean> => {
  const records = new Map(found.map(([syncId, tree]) => [syncId, readThread(syncId, tree)]))
  const before = threadsBySyncId()
  const newIds = new Set([...records].map(([syncId, record]) => !before.has(syncId) && record && localId(record)))
  // A thread that seems new may have just got its `syncId` from another window.
  await reloadThreads(state.threads.filter(({ id, bornId = id }) => newIds.has(bornId)))
  // Another account may be signed in by now.
  if (session.ended) return false
  const known = threadsBySyncId()
  const recordOf = new Map<Thread, Thread>()
  for (const [syncId, record] of records) {
    if (session.buried.has(syncId) || session.deleting.has(syncId)) continue
    const thread = known.get(syncId)
    if (!record || (!thread && (record.updatedTs <= session.wiped || isVirginThread(record)))) {
      session.ignoredVersions.set(syncId, session.versions.get(syncId)!)
    } else if (!thread) {
      record.id = localId(record)
      while (threadById(record.id)) record.id++
      const copy = structuredClone(record)
      addThread(copy)
      recordOf.set(copy, record)
    } else if (!isLocalOnly(thread)) recordOf.set(thread, record)
  }
  const isStored = await storeThreads([...recordOf.keys()], thread => {
    const record = recordOf.get(thread)!
    // Another window has just given the thread another `syncId`, so this record is about another thread.
    if (thread.syncId !== record.syncId) return false
    const { sentTs = 0, unsent } = thread
    const isNew = !known.has(record.syncId)
    // After the account was erased, a thread may come back under a lower version than it had.
    const isLatest = record.sentTs! > sentTs || session.versions.get(record.syncId!) === record.sentTs
    const mustMerge = record.sentTs === sentTs ? unsent || isNew : isLatest
    if (!mustMerge || session.ended || isLocalOnly(thread)) return false
    // If the cloud was restored from a backup, the later copy wins.
    const changed = record.sentTs! < sentTs ? undefined : fieldsChangedHere(thread)
    overwriteThread(thread, { ...mergeThreads(thread, record, changed), sentTs: record.sentTs })
    return true
  })
  // Uploads what the cloud lacks, whichever window has changed it.
  if ([...recordOf.keys()].some(({ unsent }) => unsent)) services.sync?.sendSoon()
  return isStored
}

/**
 * Merges threads with the same `syncId`. That happens if two windows download a thread at the same time, or if two devices go on
 * with a thread that a third one has deleted.
 */
export const mergeDuplicates = async () => {
  const known = new Map<string, Thread>()
  for (const thread of [...state.threads].sort((a, b) => a.id - b.id)) {
    if (!thread.syncId || isLocalOnly(thread)) continue
    const first = known.get(thread.syncId)
    if (!first) {
      known.set(thread.syncId, thread)
      continue
    }
    let isMerged = false
    // This also reads both again: another window may have just given one of them another `syncId`.
    const isStored = await storeThreads([thread, first], one => {
      const isAnswered = thread.messages.some(message => message.isStreaming)
      if (one !== first || first.syncId !== thread.syncId || isLocalOnly(first) || isAnswered) return false
      const { sentTs, ...merged } = mergeThreads(first, thread)
      // It is unknown what the cloud has of this, so all of it is uploaded.
      overwriteThread(first, { ...merged, unsent: {} } as Thread)
      isMerged = true
      return true
    })
    // On a full disk the second copy stays until the first holds its messages too.
    if (!isStored || !isMerged) continue
    removeDeletedThread(thread)
    services.sync?.sendSoon()
  }
}
