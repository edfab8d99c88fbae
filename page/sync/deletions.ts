import { orStopped } from '../../common/pause'
import { clock, now } from '../kernel/clock'
import { t } from '../kernel/language'
import { coopToast } from '../kernel/notice'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { clockOf } from '../threads/changes'
import { forgetDraft } from '../threads/drafts'
import { DEFAULT_FOLDERS } from '../threads/folder'
import { isUnwritten, storeThreads, threadGone } from '../threads/store'
import type { Thread } from '../threads/thread'
import { isApart, threadOf } from './incoming'
import { toCloud } from './record'
import { type Deletion, follow, type Known, type Session } from './session'

const TOMBSTONES = { threads: 'deletedThreads', folders: 'deletedFolders' }
/** Where it stands by thread what was known of those that were deleted, as JSON. */
const KNOWN = 'deletedMessages'

const keyOf = (account: string, { kind, id }: Deletion) => `pendrel-deletions:${account}/${kind}/${id}`

/** Keeps a deletion on the device until the cloud has confirmed it. */
export const rememberDeletion = (account: string, deletion: Deletion) =>
  storage.set(keyOf(account, deletion), JSON.stringify(deletion))

/** The deletions that an earlier session could not finish. */
export const readDeletions = async (session: Session) => {
  for (const { value } of await storage.all(`pendrel-deletions:${session.uid}/`)) {
    const deletion: Deletion = JSON.parse(value)
    const known = session.deleting.get(deletion.id)
    if (!known || known.at < deletion.at) session.deleting.set(deletion.id, deletion)
  }
}

/** Forgets a deletion, but not a later one of the same thread, which came back meanwhile. */
const settled = async (session: Session, deletion: Deletion) => {
  const { id, at } = deletion
  if (session.deleting.get(id)?.at === at) session.deleting.delete(id)
  const isIt = (stored?: string) => !!stored && (JSON.parse(stored) as Deletion).at === at
  await storage.change([keyOf(session.uid, deletion)], ([stored]) => [isIt(stored) ? null : undefined])
}

/** What somebody knows who has this copy of a thread, with what was taken out of it. */
export const knownOf = ({ messages, attachments, removed = {} }: Thread): Known => ({
  messages: { ...removed, ...Object.fromEntries(messages.map(message => [message.mid, clockOf(message)])) },
  files: [...Object.keys(removed), ...attachments.flatMap(({ fid }) => fid ?? [])],
})

/** Whether they knew all that another copy holds. What is still being written there is nothing yet. */
const isKnown = ({ messages, attachments }: Thread, { messages: clocks = {}, files }: Known) =>
  messages.every(one => one.greeting || one.isStreaming || clocks[one.mid] >= clockOf(one)) &&
  attachments.every(({ fid }) => !fid || !files || files.includes(fid))

/**
 * Deletes in the cloud and tells the other devices, in one write. With a thread its version ends, which fails when
 * somebody has written into it meanwhile.
 */
export const carryOut = async (session: Session, deletion: Deletion): Promise<void> => {
  const { live, at } = session
  const { kind, id } = deletion
  const changes: Record<string, number | null> = { [`${kind}/${id}`]: null, [`${TOMBSTONES[kind]}/${id}`]: deletion.at }
  const tree = kind === 'threads' && (await live.get(at(`threads/${id}`))).val()
  if (session.ended) return
  if (tree) {
    const thread = threadOf(id, tree)
    if (thread.updatedTs > deletion.at || !isKnown(thread, deletion)) {
      // Where it isn't a private thread, it is missing here now, and comes at the round's end.
      await settled(session, deletion)
      const text = deletion.isPrivate
        ? 'A cópia sincronizada de "{titulo}" mudou em outro aparelho e por isso continua na sua conta.'
        : '"{titulo}" mudou em outro aparelho e por isso não foi excluída.'
      return coopToast(t(text, { titulo: thread.title }))
    }
    changes[`versions/${id}`] = -tree.sentTs - 1
    // A full account may have no room for one more record, and is to be emptied all the same.
    await live.update(at(KNOWN), { [id]: JSON.stringify(knownOf(thread)) }).catch(() => {})
  }
  try {
    await live.update(at(), changes)
  } catch (error) {
    if (session.ended || !tree || !/permission/i.test((error as Error).message)) throw error
    const version = (await live.get(at(`versions/${id}`))).val()
    if (version === tree.sentTs) throw error
    return carryOut(session, deletion)
  }
  await settled(session, deletion)
}

/** The same thing under another name, which is the same on every device that needs one. */
const nextName = (name: string) => {
  const [, stem, number = 1] = name.match(/^(.*?)(?:-(\d+))?$/)!
  return `${stem}-${Number(number) + 1}`
}

/**
 * Sends a thread up again whole, under this name: the cloud has no copy of it any more. Another window of this browser
 * may have done so first.
 */
const sendAnew = async (thread: Thread, syncId = thread.syncId) => {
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

/** Whether a thread that was deleted on another device was changed here since, or holds what nobody knew there. */
const saysMore = async ({ live, at, buried }: Session, thread: Thread) => {
  const { unsent, messages, sentTs, updatedTs, syncId } = thread
  if (!unsent) return false
  if (isUnwritten(thread) || updatedTs > buried.get(syncId!)!) return true
  // What left here may have arrived without an answer, and have been read there.
  const known = (await live.get(at(`${KNOWN}/${syncId}`))).val()
  if (known) return !isKnown(thread, JSON.parse(known))
  return !sentTs || messages.some(({ mid, isStreaming }) => !isStreaming && unsent.messages?.includes(mid))
}

/** Takes away threads that were deleted on another device. One that says more here goes on under another name. */
export const buryThreads = async (session: Session) => {
  const { deleting, versions, wiped } = session
  const isBuried = ({ syncId }: Thread) => session.buried.has(syncId!)
  for (const thread of state.threads) {
    if (isApart(thread) || thread.updatedTs > wiped) continue
    forgetDraft(thread.id)
    threadGone(thread)
  }
  const present = state.threads.filter(thread => !isApart(thread))
  if (session.isThinned) {
    session.isThinned = false
    const isForgotten = (thread: Thread) => thread.sentTs && !versions.has(thread.syncId!) && !isBuried(thread)
    for (const thread of present.filter(isForgotten)) await sendAnew(thread)
  }
  // A deletion of this device's own may still fail.
  const threads = present.filter(thread => isBuried(thread) && !deleting.has(thread.syncId!))
  // Notes what was changed here up to now.
  await storeThreads(threads)
  for (const thread of threads) {
    const stays = await saysMore(session, thread)
    // Meanwhile it may have become a Vault thread, or have left with another window.
    if (session.ended || !isBuried(thread) || isApart(thread) || !state.threads.includes(thread)) continue
    if (!stays) threadGone(thread)
    else {
      // Whoever deleted it has ended its public link.
      services.publishing?.withdraw(thread)
      // An earlier one that went on may have been deleted too.
      let name = nextName(thread.syncId!)
      while (session.buried.has(name)) name = nextName(name)
      await sendAnew(thread, name)
    }
  }
}

const wipedKey = ({ uid }: Session) => `pendrel-sync:${uid}`

/** Everything in the cloud was erased: the Synced threads of that time go from this device too, and so do its folders. */
const obey = async (session: Session, wiped: number) => {
  if (session.ended || !(wiped > session.wiped)) return
  session.wiped = wiped
  clock.least = wiped + 1
  services.sync?.sendSoon()
  // At the start it is not known yet what the cloud has.
  if (session.begun) await buryThreads(session)
  await storage.set(wipedKey(session), JSON.stringify({ wiped }))
}

/** What is written from now on is later than the last erasure of the account that this device knows of. */
export const recallWipe = async (session: Session) => {
  const stored = await storage.get(wipedKey(session))
  if (stored) session.wiped = JSON.parse(stored.value).wiped
  clock.least = session.wiped + 1
}

/** Follows the erasing of the whole account. Resolves when the last one has been carried out here. */
export const followWipes = (session: Session) =>
  follow(session, 'wipedTs', (wiped: number | null) => obey(session, wiped ?? 0))

/**
 * Erases the account's threads and folders in the cloud, and leaves the time for every device to follow. Rejects unless
 * the cloud has confirmed it.
 */
export const wipe = async ({ live, at }: Session) => {
  // Some may have a time that is yet to come, from a device whose clock is fast.
  const time = Math.max(now(), ...[...state.threads, ...state.folders].map(({ updatedTs = 0 }) => updatedTs + 1))
  const signal = AbortSignal.timeout(15_000)
  // A transaction, unlike a plain write, is not sent later on, when the person has been told that it failed.
  // It is never set back either: devices that heard of a later time would follow nothing of what comes after this one.
  const mark = (last: number | null) => (signal.aborted ? undefined : Math.max(time, (last ?? 0) + 1))
  const { snapshot } = await orStopped(live.runTransaction(at('wipedTs'), mark, { applyLocally: false }), signal)
  const wipedTs = snapshot.val()
  // The time goes along: sent again after a broken connection, it is too old, and nothing newer is erased.
  const nothing = {
    wipedTs,
    versions: null,
    threads: null,
    deletedThreads: null,
    [KNOWN]: null,
    folders: Object.fromEntries(DEFAULT_FOLDERS.map(one => [one.id, toCloud({ ...one, updatedTs: wipedTs + 1 })])),
    deletedFolders: null,
  }
  await orStopped(live.update(at(), nothing), signal)
}
