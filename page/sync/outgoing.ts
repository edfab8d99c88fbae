import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { joinThreads } from '../threads/join'
import { storeThreads } from '../threads/store'
import { getThreadKind, type Thread, wholeThread } from '../threads/thread'
import { isVirginThread } from '../threads/virgin'
import { bury, sendAnew } from './deletions'
import { leaveCopy } from './following'
import { changedHere, takeThreads, threadOf } from './incoming'
import { toCloud } from './record'
import { notStored, type Session } from './session'

/** Whether a thread goes to the cloud. What was only typed does not count: other devices don't have it. */
export const isSyncable = (thread: Thread) =>
  getThreadKind(thread) !== 'cofre' &&
  !isVirginThread({ ...thread, id: 0 }) &&
  // A guest's copy of somebody else's room goes up with the save that ends the session.
  !(thread.coopGuest && services.coop?.coopIsActive(thread))

const random = (length: number) =>
  Math.random()
    .toString(36)
    .slice(2, 2 + length)

const newSyncId = (uid: string) => `vx_${uid.slice(0, 6) || 'x'}_${Date.now().toString(36)}_${random(7)}`

/**
 * Gives a thread its name in the cloud, the same in all windows of this browser. One that was a Vault thread meanwhile
 * keeps its old name only if the cloud's copy still is the one that it left there; else that comes as a thread of its own.
 */
const nameThread = async (session: Session, thread: Thread) => {
  const { syncId, sentTs, code, unsent } = thread
  const present = syncId && (await session.live.get(session.at(`threads/${syncId}/sentTs`))).val()
  const kept = !!present && present === sentTs
  if (present && !kept) await leaveCopy(session, syncId)
  const isStored = await storeThreads([thread], () => {
    if (thread.unsent?.apart && thread.syncId === syncId) {
      if (!kept) {
        delete thread.syncId
        delete thread.code
      }
      delete thread.sentTs
      thread.unsent = {}
    }
    thread.syncId ??= newSyncId(session.uid)
    thread.bornId ??= thread.id
    return true
  })
  // Without its name on the device, it would go up once more under another one after the next start.
  if (!isStored) {
    Object.assign(thread, { syncId, sentTs, code, unsent })
    throw notStored()
  }
  return thread.syncId!
}

/** The thread as it goes up: a reply that still arrives follows when it is whole. */
const copyOf = (thread: Thread): Thread =>
  wholeThread(
    JSON.parse(JSON.stringify({ ...thread, messages: thread.messages.filter(message => !message.isStreaming) })),
  )

/** The live database takes no text over 10 MB, and no write over 16. */
const isTooBig = (record: object) => {
  const text = JSON.stringify(record)
  return text.length > 3_000_000 && new TextEncoder().encode(text).length > 10_000_000
}

/** Brings one thread up to date in the cloud, joined with what others have done to it there. */
export const sendThread = async (session: Session, thread: Thread): Promise<void> => {
  // Left out of the middle, the reply would move the places of all that follows. Its end sends the thread.
  if (thread.messages.slice(0, -1).some(message => message.isStreaming)) return
  const syncId = thread.syncId && !thread.unsent?.apart ? thread.syncId : await nameThread(session, thread)
  // Meanwhile it may have been deleted, or made private.
  if (session.ended || !state.threads.includes(thread) || !isSyncable(thread)) return
  const { live, at } = session
  const { sentTs } = thread
  const mine = copyOf(thread)
  // A slow clock must not make it older than an erasure that it comes after.
  mine.updatedTs = Math.max(mine.updatedTs, session.progress.wiped + 1)
  const record = ({ id, unsent, ...fields }: Thread) => ({ ...toCloud(fields), sentTs: live.serverTimestamp() })
  let tooBig = false
  const change = (tree: unknown) => {
    if (session.ended) return undefined
    // Also the client's first guess: where there was a copy, it finds out at no cost that there is one.
    if (tree === null && sentTs) return null
    const theirs = tree === null ? undefined : threadOf(syncId, tree)
    const joined = theirs ? joinThreads(mine, theirs, changedHere(mine)) : mine
    // It is being deleted, or has all that is here.
    if (theirs === null || (theirs && !joined.unsent)) return undefined
    const next = record(joined)
    tooBig = isTooBig(next)
    return tooBig ? undefined : next
  }
  // A deleted thread has a tombstone, and its listener knows what to do.
  const isBuried = async () => (await live.get(at(`deletedThreads/${syncId}`))).exists()
  try {
    const { committed, snapshot } = await live.runTransaction(at(`threads/${syncId}`), change, { applyLocally: false })
    if (session.ended) return
    if (tooBig) throw Object.assign(new Error('The thread is too big for one write'), { name: 'TooBig' })
    const deletedTs = snapshot.child('deletedTs').val()
    // Whoever is deleting it may have gone in the middle.
    if (deletedTs) await bury(session, { kind: 'threads', id: syncId, at: deletedTs })
    else if (!committed) await takeThreads(session, [[syncId, snapshot.val()]])
    else if (!snapshot.exists() && !(await isBuried())) await sendAnew(thread)
  } catch (error) {
    if (!/permission/i.test((error as Error).message) || !(await isBuried())) throw error
  }
}
