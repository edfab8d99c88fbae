import { state } from '../kernel/state'
import { becomeThread, joinThreads } from '../threads/join'
import { addThread, saveThread, storeThreads, threadGone } from '../threads/store'
import { getThreadKind, newId, type Thread, threadById, wholeThread } from '../threads/thread'
import { isVirginThread } from '../threads/virgin'
import { fromCloud } from './record'
import { notStored, type Session } from './session'

/** A Vault thread never hears of the cloud, nor does one that was, until it has found its way back there. */
export const isApart = (thread: Thread) => getThreadKind(thread) === 'cofre' || !!thread.unsent?.apart

/** The thread that the cloud holds under this name; null when it is just being deleted. */
export const threadOf = (syncId: string, tree: unknown): Thread | null => {
  const record = fromCloud(tree) as Partial<Thread> & { deletedTs?: number }
  return record.deletedTs ? null : wholeThread({ ...record, syncId })
}

/** The same for what is taken in: one record that nobody can read holds up no other. */
const readThread: typeof threadOf = (syncId, tree) => {
  try {
    return threadOf(syncId, tree)
  } catch (error) {
    console.error('[Velmora sync] thread ilegível na nuvem, deixada como está:', syncId, error)
    return null
  }
}

/** The fields that were changed here since the cloud last held the same; undefined when that never was. */
export const changedHere = ({ unsent }: Thread) => (unsent ? unsent.fields : {})

/** The thread to which another window has given this name just now, if the news of it have yet to come. */
const namedElsewhere = ({ bornId, messages: [first] }: Thread) => {
  const thread = threadById(bornId)
  return thread && !thread.syncId && thread.messages[0]?.mid === first?.mid ? thread : undefined
}

/**
 * Merges what the cloud holds into the threads of this device. Answers whether that is stored. `again` also takes
 * versions that the device should have, in case its copy was damaged.
 */
export const takeThreads = (
  session: Session,
  found: [syncId: string, tree: unknown][],
  again = false,
): Promise<boolean> => {
  // Another account may be signed in by now.
  if (session.ended) return Promise.resolve(false)
  const known = new Map(state.threads.map(thread => [thread.syncId, thread]))
  const taken = new Map<Thread, Thread>()
  for (const [syncId, tree] of found) {
    const record = readThread(syncId, tree)
    if (!record || session.buried.has(syncId) || session.deleting.has(syncId)) continue
    if (record.updatedTs <= session.progress.wiped) continue
    const thread = known.get(syncId) ?? namedElsewhere(record)
    if (thread) {
      if (!isApart(thread)) taken.set(thread, record)
    } else if (!isVirginThread(record)) {
      // Each window of this browser gives it the same number, so that it stands on the device once.
      record.id = record.bornId || newId()
      while (threadById(record.id)) record.id++
      addThread(record)
      taken.set(record, record)
    }
  }
  return storeThreads([...taken.keys()], thread => {
    const record = taken.get(thread)!
    if (record === thread) return true
    const { sentTs = 0, unsent } = thread
    const isNews = record.sentTs! > sentTs || (record.sentTs === sentTs && (again || unsent))
    if (!isNews || session.ended || isApart(thread)) return false
    becomeThread(thread, joinThreads(thread, record, changedHere(thread)))
    return true
  })
}

/** Merges a thread whose news were not taken in for a while. Rejects when that is not stored. */
export const takeCurrent = async (session: Session, syncId: string) => {
  const tree = (await session.live.get(session.at(`threads/${syncId}`))).val()
  if (tree && !(await takeThreads(session, [[syncId, tree]]))) throw notStored()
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
    if (first) {
      const { sentTs, unsent } = first
      becomeThread(first, { ...joinThreads(first, thread), sentTs, unsent })
      // On a full disk the second copy stays until the first holds its messages too.
      if (!(await saveThread(first))) continue
      threadGone(thread)
    } else known.set(thread.syncId, thread)
  }
}
