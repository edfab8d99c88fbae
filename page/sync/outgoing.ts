import { printOf } from '../../common/print'
import { now } from '../kernel/clock'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { joinThreads } from '../threads/join'
import { needsKind } from '../threads/kind'
import { storeThreads } from '../threads/store'
import { isVault, type Thread, wholeThread } from '../threads/thread'
import { changedHere, takeThreads, threadOf } from './incoming'
import { toCloud } from './record'
import { notStored, type Session } from './session'

/** Whether a thread goes to the cloud. Until its person has chosen that, nothing of it does: neither files nor a name. */
export const isSyncable = (thread: Thread) =>
  !isVault(thread) &&
  !needsKind(thread) &&
  // A guest's copy of somebody else's room goes up with the save that ends the session.
  !(thread.coopGuest && services.coop?.coopIsActive(thread))

const nameOf = (uid: string, time: number, rest: string) => `vx_${uid.slice(0, 6) || 'x'}_${time.toString(36)}_${rest}`

const newName = (uid: string) => nameOf(uid, Date.now(), Math.random().toString(36).slice(2, 9))

/**
 * The first name of a thread, which is the same whoever gives it: two windows may do so in one moment, and a full device may
 * forget it.
 */
const firstName = (uid: string, { id, bornId = id, messages }: Thread) => nameOf(uid, bornId, printOf(messages[0]?.mid))

/**
 * Gives a thread its name in the cloud, the same in all windows of this browser. One that was a Vault thread meanwhile
 * keeps its old name only if the cloud's copy still is the one that it left there; else that comes as a thread of its own.
 */
const nameThread = async (session: Session, thread: Thread) => {
  const { syncId, sentTs, code, unsent } = thread
  const kept = !!sentTs && session.versions.get(syncId!) === sentTs
  const isStored = await storeThreads([thread], () => {
    if (thread.unsent?.apart && thread.syncId === syncId) {
      if (!kept) {
        delete thread.syncId
        delete thread.code
      }
      delete thread.sentTs
      thread.unsent = {}
    }
    if (!thread.syncId) {
      thread.syncId = syncId ? newName(session.uid) : firstName(session.uid, thread)
      // Whatever the cloud will hold under it begins with this state, even if nobody hears that it has arrived.
      thread.unsent = { fields: {} }
    }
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

/** From now on the cloud may hold what is being sent, even if this device never hears of it. */
const noteAttempt = (thread: Thread, sent: Thread) => {
  const { fields = {} } = thread.unsent ?? {}
  for (const field of Object.keys(fields)) {
    // A text that others have a part in isn't this device's to replace.
    if (typeof sent[field] === 'string' && sent[field] !== thread[field]) continue
    const print = printOf(sent[field])
    if (!fields[field].split(' ').includes(print)) fields[field] += ` ${print}`
  }
}

/** Brings one thread up to date in the cloud, joined with what others have done to it there. */
export const sendThread = async (session: Session, thread: Thread): Promise<void> => {
  const { live, at, versions, writing } = session
  const syncId = thread.syncId && !thread.unsent?.apart ? thread.syncId : await nameThread(session, thread)
  let version = versions.get(syncId) ?? 0
  const isBehind = version > 0 && version !== thread.sentTs
  const tree = isBehind && (await live.get(at(`threads/${syncId}`))).val()
  // Meanwhile, which may be long, it may have been deleted, or made private.
  if (session.ended || !state.threads.includes(thread) || !isSyncable(thread)) return
  if (thread.unsent?.apart || thread.syncId !== syncId) return
  // It was deleted there, which the round's end sees to.
  if (version < 0 || (isBehind && !tree)) return
  // Left out of the middle, what is being written would move the places of all that follows. Its end sends the thread.
  const whole = thread.messages.findLastIndex(message => !message.isStreaming)
  if (thread.messages.slice(0, whole).some(message => message.isStreaming)) return
  const mine = copyOf(thread)
  let joined = mine
  if (tree) {
    const theirs = threadOf(syncId, tree)
    joined = joinThreads(mine, theirs, changedHere(mine))
    if (!joined.unsent) return void (await takeThreads(session, [[syncId, tree]]))
    version = theirs.sentTs!
  }
  const { id, unsent, ...fields } = joined
  const sentTs = Math.max(now(), version + 1)
  // The access rules refuse it when another version has come in between.
  const next = { ...toCloud(fields), sentTs, fromTs: version || null }
  if (isTooBig(next)) throw Object.assign(new Error('The thread is too big for one write'), { code: 'TOO_BIG' })
  noteAttempt(thread, joined)
  writing.add(syncId)
  try {
    await live.update(at(), { [`threads/${syncId}`]: next, [`versions/${syncId}`]: sentTs })
    if (!session.ended) await takeThreads(session, [[syncId, next]])
  } catch (error) {
    if (session.ended || !/permission/i.test((error as Error).message)) throw error
    const present = (await live.get(at(`versions/${syncId}`))).val() ?? 0
    // The account was erased.
    if (mine.updatedTs <= session.wiped) return
    if (present === version) throw error
    // Somebody was faster. What they wrote comes at the round's end, and the next one sends both joined.
    services.sync?.sendSoon()
  } finally {
    writing.delete(syncId)
  }
}
