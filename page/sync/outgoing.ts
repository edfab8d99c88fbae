import { hashOf } from '../../common/hash'
import { now } from '../kernel/clock'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { isEqual } from '../threads/changes'
import { needsKind } from '../threads/kind'
import { mergeThreads } from '../threads/merge'
import { storeThreads } from '../threads/store'
import { isVault, type Thread, wholeThread } from '../threads/thread'
import { toCloud } from './encoding'
import { fieldsChangedHere, mergeCloudThreads, threadFromCloud } from './incoming'
import { notStoredError, type Session } from './session'

/** Whether a thread may be uploaded. Before its kind is chosen, nothing of it is, not even a file's name. */
export const isSyncable = (thread: Thread) =>
  !isVault(thread) &&
  !needsKind(thread) &&
  // A copy of somebody else's thread is uploaded when this person leaves its room, by the save that follows.
  !(thread.coopGuest && services.coop?.coopIsActive(thread))

const syncIdFrom = (uid: string, time: number, suffix: string) =>
  `vx_${uid.slice(0, 6) || 'x'}_${time.toString(36)}_${suffix}`

const newSyncId = (uid: string) => syncIdFrom(uid, Date.now(), Math.random().toString(36).slice(2, 9))

/** A thread's first `syncId`. It is derived from the thread, so that another window, or a second try, comes to the same. */
const firstSyncId = (uid: string, { id, bornId = id, messages }: Thread) =>
  syncIdFrom(uid, bornId, hashOf(messages[0]?.mid))

/**
 * Gives a thread its `syncId`, the same in all windows of this browser. A thread that was private meanwhile keeps its old one
 * only if the cloud's copy hasn't changed since. Otherwise, that copy becomes a thread of its own.
 */
const assignSyncId = async (session: Session, thread: Thread) => {
  const { syncId, sentTs, code, unsent } = thread
  const isCloudUnchanged = !!sentTs && session.versions.get(syncId!) === sentTs
  const isStored = await storeThreads([thread], () => {
    if (thread.unsent?.apart && thread.syncId === syncId) {
      if (!isCloudUnchanged) {
        delete thread.syncId
        delete thread.code
      }
      delete thread.sentTs
      thread.unsent = {}
    }
    if (!thread.syncId) {
      thread.syncId = syncId ? newSyncId(session.uid) : firstSyncId(session.uid, thread)
      // From here on, changes are noted by field: the cloud may receive this state without a confirmation reaching this device.
      thread.unsent = { fields: {} }
    }
    thread.bornId ??= thread.id
    return true
  })
  // If the `syncId` isn't stored, the next start may upload the thread again under another one.
  if (!isStored) {
    Object.assign(thread, { syncId, sentTs, code, unsent })
    throw notStoredError()
  }
  return thread.syncId!
}

/** The thread as it is uploaded: without replies that are still being written. */
const copyOf = (thread: Thread): Thread =>
  wholeThread(
    JSON.parse(JSON.stringify({ ...thread, messages: thread.messages.filter(message => !message.isStreaming) })),
  )

/** The live database takes no text over 10 MB, and no write over 16. */
const isTooBig = (record: object) => {
  const text = JSON.stringify(record)
  return text.length > 3_000_000 && new TextEncoder().encode(text).length > 10_000_000
}

/** Notes the hashes of what is being sent, since the cloud may hold that from now on, even without a confirmation. */
const noteAttempt = (thread: Thread, sent: Thread) => {
  const { fields = {} } = thread.unsent ?? {}
  for (const field of Object.keys(fields)) {
    // What is merged with somebody else's is left out, or this device would replace it as if it were its own.
    const isCombined = typeof sent[field] === 'string' || ['tags', 'favorites', 'ratings'].includes(field)
    if (isCombined && !isEqual(sent[field], thread[field])) continue
    const hash = hashOf(sent[field])
    if (!fields[field].split(' ').includes(hash)) fields[field] += ` ${hash}`
  }
}

/** Uploads a thread, merged with what others have changed in the cloud's copy. */
export const sendThread = async (session: Session, thread: Thread): Promise<void> => {
  const { live, at, versions, uploading } = session
  const syncId = thread.syncId && !thread.unsent?.apart ? thread.syncId : await assignSyncId(session, thread)
  let version = versions.get(syncId) ?? 0
  const isBehind = version > 0 && version !== thread.sentTs
  const tree = isBehind && (await live.get(at(`threads/${syncId}`))).val()
  // The request may have taken long, and the thread may have been deleted or made private meanwhile.
  if (session.ended || !state.threads.includes(thread) || !isSyncable(thread)) return
  if (thread.unsent?.apart || thread.syncId !== syncId) return
  // The thread was deleted in the cloud. The end of this round removes it here.
  if (version < 0 || (isBehind && !tree)) return
  // Unfinished messages aren't uploaded. In the middle, that would shift all later indexes, so the thread waits for their end.
  const lastFinished = thread.messages.findLastIndex(message => !message.isStreaming)
  if (thread.messages.slice(0, lastFinished).some(message => message.isStreaming)) return
  const mine = copyOf(thread)
  let merged = mine
  if (tree) {
    const theirs = threadFromCloud(syncId, tree)
    merged = mergeThreads(mine, theirs, fieldsChangedHere(mine))
    if (!merged.unsent) return void (await mergeCloudThreads(session, [[syncId, tree]]))
    version = theirs.sentTs!
  }
  const { id, unsent, ...fields } = merged
  const sentTs = Math.max(now(), version + 1)
  // The cloud's access rules refuse the write if another version was stored meanwhile.
  const upload = { ...toCloud(fields), sentTs, fromTs: version || null }
  if (isTooBig(upload)) throw Object.assign(new Error('The thread is too big for one write'), { code: 'TOO_BIG' })
  noteAttempt(thread, merged)
  uploading.add(syncId)
  try {
    await live.update(at(), { [`threads/${syncId}`]: upload, [`versions/${syncId}`]: sentTs })
    if (!session.ended) await mergeCloudThreads(session, [[syncId, upload]])
  } catch (error) {
    if (session.ended || !/permission/i.test((error as Error).message)) throw error
    const current = (await live.get(at(`versions/${syncId}`))).val() ?? 0
    // The account was erased.
    if (mine.updatedTs <= session.wiped) return
    if (current === version) throw error
    // Another device or window was faster. The end of this round merges its version, and the next round uploads the result.
    services.sync?.sendSoon()
  } finally {
    uploading.delete(syncId)
  }
}
