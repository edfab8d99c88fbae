import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { becomeThread, joinThreads } from '../threads/join'
import { addThread, readAgain, storeThreads, threadGone } from '../threads/store'
import { isVault, type Thread, threadById, wholeThread } from '../threads/thread'
import { isVirginThread } from '../threads/virgin'
import { fromCloud } from './record'
import type { Session } from './session'

/** A Vault thread never hears of the cloud, nor does one that was, until it has found its way back there. */
export const isApart = (thread: Thread) => isVault(thread) || !!thread.unsent?.apart

/** The thread that the cloud holds under this name. */
export const threadOf = (syncId: string, tree: unknown): Thread => {
  const { fromTs, ...record } = fromCloud(tree) as Partial<Thread>
  return wholeThread({ ...record, syncId })
}

/** The same for what is taken in: one record that nobody can read holds up no other. */
const readThread = (syncId: string, tree: unknown): Thread | null => {
  try {
    return threadOf(syncId, tree)
  } catch (error) {
    console.error('[Velmora sync] thread ilegível na nuvem, deixada como está:', syncId, error)
    return null
  }
}

/**
 * The fields that were changed here since the cloud last held the same; undefined when that never was. What is being saved
 * in this moment is not noted yet, and joined once it is.
 */
export const changedHere = ({ unsent, sentTs }: Thread) => (unsent && !sentTs ? unsent.fields : (unsent?.fields ?? {}))

/**
 * The number that a thread from the cloud gets here: each window of this browser gives it the same, so that it stands on the
 * device once.
 */
const firstNumber = ({ bornId, sentTs }: Thread) => bornId || sentTs!

/** The threads here by their names in the cloud. One that is apart has no news, and hides no other of the same name. */
export const threadsByName = () => {
  const [apart, others] = [true, false].map(wanted => state.threads.filter(thread => isApart(thread) === wanted))
  return new Map([...apart, ...others].map(thread => [thread.syncId, thread]))
}

/** Merges what the cloud holds into the threads of this device. Answers whether that is stored. */
export const takeThreads = async (session: Session, found: [syncId: string, tree: unknown][]): Promise<boolean> => {
  const records = new Map(found.map(([syncId, tree]) => [syncId, readThread(syncId, tree)]))
  const before = threadsByName()
  const births = new Set([...records].map(([syncId, record]) => !before.has(syncId) && record && firstNumber(record)))
  // One that seems to be new may have got its name from another window just now.
  await readAgain(state.threads.filter(({ id, bornId = id }) => births.has(bornId)))
  // Another account may be signed in by now.
  if (session.ended) return false
  const known = threadsByName()
  const taken = new Map<Thread, Thread>()
  for (const [syncId, record] of records) {
    if (session.buried.has(syncId) || session.deleting.has(syncId)) continue
    const thread = known.get(syncId)
    if (!record || (!thread && (record.updatedTs <= session.wiped || isVirginThread(record)))) {
      session.ignoredVersions.set(syncId, session.versions.get(syncId)!)
    } else if (!thread) {
      record.id = firstNumber(record)
      while (threadById(record.id)) record.id++
      const copy = structuredClone(record)
      addThread(copy)
      taken.set(copy, record)
    } else if (!isApart(thread)) taken.set(thread, record)
  }
  const isStored = await storeThreads([...taken.keys()], thread => {
    const record = taken.get(thread)!
    // Another window has just given it another name: these are not its news.
    if (thread.syncId !== record.syncId) return false
    const { sentTs = 0, unsent } = thread
    const isNew = !known.has(record.syncId)
    // After the account was erased, a thread may come back under a lower version than it had.
    const isLatest = record.sentTs! > sentTs || session.versions.get(record.syncId!) === record.sentTs
    const isNews = record.sentTs === sentTs ? unsent || isNew : isLatest
    if (!isNews || session.ended || isApart(thread)) return false
    // Where the cloud has gone back to a backup, what was written last stands.
    const changed = record.sentTs! < sentTs ? undefined : changedHere(thread)
    becomeThread(thread, { ...joinThreads(thread, record, changed), sentTs: record.sentTs })
    return true
  })
  // What the cloud lacks goes up, whoever was to send it.
  if ([...taken.keys()].some(({ unsent }) => unsent)) services.sync?.sendSoon()
  return isStored
}

/**
 * Makes one of threads that have the same name in the cloud: two windows took it up in the same moment, or two devices
 * went on with a thread that a third one had deleted.
 */
export const joinTwins = async () => {
  const known = new Map<string, Thread>()
  for (const thread of [...state.threads].sort((a, b) => a.id - b.id)) {
    if (!thread.syncId || isApart(thread)) continue
    const first = known.get(thread.syncId)
    if (!first) {
      known.set(thread.syncId, thread)
      continue
    }
    let isJoined = false
    // Both as they stand on the device now: another window may just have given one of them another name.
    const isStored = await storeThreads([thread, first], one => {
      const isAnswered = thread.messages.some(message => message.isStreaming)
      if (one !== first || first.syncId !== thread.syncId || isApart(first) || isAnswered) return false
      const { sentTs, ...joined } = joinThreads(first, thread)
      // Nobody can tell any more what the cloud has of it.
      becomeThread(first, { ...joined, unsent: {} } as Thread)
      isJoined = true
      return true
    })
    // On a full disk the second copy stays until the first holds its messages too.
    if (!isStored || !isJoined) continue
    threadGone(thread)
    services.sync?.sendSoon()
  }
}
