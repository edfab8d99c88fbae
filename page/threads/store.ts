import { newEvent } from '../../common/event'
import { hashOf } from '../../common/hash'
import { now } from '../kernel/clock'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { changedFields, noteChanges, stampChanges } from './changes'
import { areThreadsLoaded, muteWriteNotice, onOtherWindowWrite, parseRecord, storageKey, write } from './device'
import { showFolders } from './folder'
import { deleteLeftovers, noteLeftovers } from './leftovers'
import { mergeThreads, overwriteThread } from './merge'
import type { ChatMessage } from './message'
import {
  extendSteps,
  parseStoredThread,
  readStoredThread,
  type Steps,
  type StoredThread,
  stepsKey,
  toStoredThread,
  writeRecords,
} from './records'
import { isVault, newId, type Thread, threadById } from './thread'
import { isVirginThread } from './virgin'

/** What this window knows of a thread's record on the device. */
interface RecordHome {
  key: string
  /** The version of the record that this window knows. If the device has another one, another window has written since. */
  revision?: string
  /** That version as JSON, without its messages. Where the thread differs from it, this window has changed it. */
  known?: string
  /** The thread was never written. Until then, another window may give the same id to another thread. */
  isNew?: boolean
}

/**
 * Each thread has a record of its own, so that windows don't overwrite each other's. The record's key names the account: a reply
 * that ends after a sign-out is still stored in the right one.
 */
const recordHomes = new WeakMap<Thread, RecordHome>()

/** Adds a new thread to the account, without writing it to the device yet. */
export const addThread = (thread: Thread) => {
  recordHomes.set(thread, { key: `${storageKey('pendrel-threads')}/${thread.id}`, isNew: true })
  state.threads.push(thread)
}

const remoteChanges = newEvent<[thread: Thread, gone: boolean]>()

/** Calls back when another device or window has changed or deleted a thread. */
export const onRemoteChange = remoteChanges.on

const jsonWithoutMessages = (thread: Thread) => JSON.stringify({ ...thread, messages: undefined })

const newRevision = () => Math.random().toString(36).slice(2)

/** Whether the record under a new thread's id belongs to another thread, which another window has created. */
const isIdTaken = (thread: Thread, stored: Thread) =>
  !!recordHomes.get(thread)?.isNew && (!thread.syncId || stored.syncId !== thread.syncId)

const hasStreamingMessage = (thread: Thread) => thread.messages.some(message => message.isStreaming)

/** Threads with changes that this window has yet to write: all of the thread, or only some of its messages. */
const unwrittenChanges = new WeakMap<Thread, 'whole' | Set<ChatMessage>>()

/** Whether a thread has changes that this window has yet to write. */
export const isUnwritten = (thread: Thread) => unwrittenChanges.has(thread)

/** The threads with unwritten changes, except unused ones, and whether they were never written at all. */
export const unwrittenThreads = () =>
  state.threads.flatMap(thread => {
    const home = unwrittenChanges.has(thread) && !isVirginThread(thread) && recordHomes.get(thread)
    return home ? [{ thread, isNew: !!home.isNew }] : []
  })

/** Call it before a change that is only saved a moment later, or loading another window's write may undo the change. */
export const markUnwritten = (thread: Thread) => void unwrittenChanges.set(thread, 'whole')

/** The record that the device has under a thread's key, if any. */
type Found = ReturnType<typeof parseStoredThread>

/** Merges what another window has stored since this one last read or wrote the record. Returns whether there was anything. */
const mergeRecord = (thread: Thread, { revision, record }: NonNullable<Found>): boolean => {
  const home = recordHomes.get(thread)
  if (!home || home.revision === revision) return false
  // The thread has a record, so it isn't deleted after all.
  awaitingRemoval.delete(thread)
  const { unsent, updatedTs } = record
  if (unwrittenChanges.has(thread) || hasStreamingMessage(thread)) {
    if (unwrittenChanges.has(thread)) stampChanges(thread, record)
    const fields = changedFields(thread, JSON.parse(home.known ?? '{}'))
    const joined = mergeThreads(thread, record, fields)
    // If the other window has just made the thread private, it stays private, whatever was chosen here at the same time.
    if (isVault(record) && fields.kind !== hashOf('cofre')) joined.kind = 'cofre'
    // The record's `unsent` includes all that this window has stored. `noteChanges` adds the rest.
    overwriteThread(thread, { ...joined, unsent, updatedTs })
  } else overwriteThread(thread, record)
  home.revision = revision
  home.known = jsonWithoutMessages(record)
  return true
}

/** Gives a new thread another id, since another window has used the present one for a thread, which is loaded here, too. */
const renumber = (thread: Thread) => {
  const { id } = thread
  const { key } = recordHomes.get(thread)!
  thread.id = newId()
  if (state.activeThreadId === id) state.activeThreadId = thread.id
  recordHomes.set(thread, { key: key.replace(/\d+$/, String(thread.id)), isNew: true })
  void loadChangedRecords({ keys: [key] })
}

/** Decides what to do with a thread, given the record that its write has found under this key. Changes nothing. */
const fateOf = (thread: Thread, key: string, found: Found, isUnread: boolean) => {
  const home = recordHomes.get(thread)
  // While the write waited, the thread got another id or was removed.
  if (home?.key !== key) return 'moved'
  if (found) return isIdTaken(thread, found.record) ? 'displaced' : 'written'
  if (!home.revision || isUnread) return 'written'
  // Another window has deleted the record. If the thread was changed here at the same time, it lives on as a new one. It doesn't if
  // it only waited for the end of its answer, if only an answer has begun, or if only the sync writes it.
  const changes = unwrittenChanges.get(thread)
  if (!changes || awaitingRemoval.has(thread)) return 'deleted'
  const hasNewMessage = changes !== 'whole' && [...changes].some(({ isStreaming }) => !isStreaming)
  return thread.unsent || hasNewMessage ? 'written' : 'deleted'
}

/** Merges what another window has stored, then notes this window's changes. Returns whether there was anything to merge. */
const mergeAndNoteChanges = (thread: Thread, found: Found) => {
  if (!found) {
    // Without a record, it is unknown what the cloud has, so the thread is uploaded whole.
    if (unwrittenChanges.has(thread)) {
      delete thread.sentTs
      thread.unsent ??= {}
    }
    return false
  }
  const { updatedTs } = thread
  const isMerged = mergeRecord(thread, found)
  noteChanges(thread, found.record)
  if (thread.unsent) thread.updatedTs = Math.max(updatedTs, thread.updatedTs)
  return isMerged
}

/** Marks a thread as written, with the name of this version. Returns how to undo that, since the device may refuse the write. */
const markWritten = (thread: Thread, name: string, isFirst: boolean) => {
  const home = recordHomes.get(thread)!
  const { revision, known } = home
  const isChanged = unwrittenChanges.delete(thread)
  Object.assign(home, { revision: name, known: jsonWithoutMessages(thread) })
  return () => {
    Object.assign(home, { revision, known, isNew: isFirst && !revision })
    if (isChanged) markUnwritten(thread)
  }
}

/**
 * Writes threads to the device in one transaction, and resolves to whether it took them. Notes first what this window has
 * changed. `changeFurther` may then change each thread, such as merge the cloud's copy into it, and returns whether it did.
 */
export const storeThreads = async (threads: Thread[], changeFurther = (_: Thread) => false): Promise<boolean> => {
  const present = threads.filter(thread => recordHomes.has(thread))
  if (!present.length) return true
  const updated = new Set<Thread>()
  /** Threads that got another id meanwhile, under which they still have to be written. */
  const moved: Thread[] = []
  const undo: (() => void)[] = []
  const keys = present.map(thread => recordHomes.get(thread)!.key)
  const replaceRecord = (thread: Thread, key: string, before: StoredThread, isUnread: boolean): StoredThread<null> => {
    const found = parseStoredThread(key, ...before)
    const fate = fateOf(thread, key, found, isUnread)
    if (fate === 'displaced') renumber(thread)
    if (fate === 'displaced' || fate === 'moved') {
      moved.push(thread)
      return []
    }
    // The record reserves the id for this thread.
    recordHomes.get(thread)!.isNew = false
    if (fate === 'deleted') return []
    if (mergeAndNoteChanges(thread, found)) updated.add(thread)
    if (changeFurther(thread)) updated.add(thread)
    const name = newRevision()
    undo.push(markWritten(thread, name, !found))
    return toStoredThread(thread, name)
  }
  const stored = await writeRecords(keys, (before, at, isUnread) =>
    replaceRecord(present[at], keys[at], before, isUnread),
  )
  if (!stored) {
    for (const step of undo) step()
    storeLater(present)
  }
  for (const thread of updated) remoteChanges.tell(thread, false)
  // An answer that began before a sign-out goes into an old object of its thread: update the one that is shown by now.
  const outdated = present.filter(thread => threadById(thread.id) !== thread)
  if (outdated.length) void loadChangedRecords({ keys: outdated.flatMap(thread => recordHomes.get(thread)?.key ?? []) })
  return (await storeThreads(moved, changeFurther)) && stored
}

const refused = new Set<Thread>()

/** Whether a change of this thread is being written to the device. */
export const isBeingStored = (thread: Thread) => isUnwritten(thread) && !refused.has(thread)

/** Tries again in 10 seconds to write threads that the device has refused, without another notice. */
const storeLater = (threads: Thread[]) => {
  if (!refused.size) {
    setTimeout(() => {
      muteWriteNotice()
      const again = [...refused]
      refused.clear()
      for (const thread of again) void storeAndSend(thread)
    }, 10_000)
  }
  for (const thread of threads) refused.add(thread)
}

const awaitingRemoval = new WeakSet<Thread>()

/** Removes a thread that another device or window has deleted. If it is being answered, it stays until the answer has ended. */
export const removeDeletedThread = (thread: Thread) => {
  if (hasStreamingMessage(thread)) return void awaitingRemoval.add(thread)
  remoteChanges.tell(thread, true)
  // If the record has a later change, that may have followed the deletion. The thread then reappears, and the sync decides anew.
  const { updatedTs } = thread
  void removeThreadsFromDevice([thread], stored => stored.updatedTs > updatedTs)
  redraw()
}

/**
 * Writes only the changed messages. Resolves to false if the thread has to be written whole: more has changed, another window has
 * written it since, or it isn't being answered.
 */
const storeSteps = async (thread: Thread): Promise<boolean> => {
  const home = recordHomes.get(thread)
  // An answer that began before a sign-out has an old object of its thread. `storeThreads` also updates the one that is shown.
  if (!home || unwrittenChanges.get(thread) === 'whole' || threadById(thread.id) !== thread) return false
  const key = stepsKey(home.key)
  let { revision } = home
  let isDone = false
  const addSteps = (before?: string) => {
    revision = home.revision
    const messages = unwrittenChanges.get(thread)
    const steps = before && parseRecord<Steps>(key, before)
    // If nothing is left to write, the thread was written whole meanwhile.
    isDone = !messages
    if (!messages || messages === 'whole' || !steps || steps.copy !== home.revision) return undefined
    isDone = true
    unwrittenChanges.delete(thread)
    home.revision = newRevision()
    return JSON.stringify(extendSteps(steps, thread, messages, home.revision))
  }
  if (await write([key], ([before]) => [addSteps(before)], [home.key])) return isDone
  home.revision = revision
  markUnwritten(thread)
  return false
}

const waitingWrites = new Map<Thread, Promise<boolean>>()
const lastWrites = new WeakMap<Thread, Promise<unknown>>()

/** A thread has one write at a time. Whatever changes before the next one begins goes into it. */
const storeChanges = (thread: Thread, what: 'whole' | ChatMessage[]): Promise<boolean> => {
  if (awaitingRemoval.has(thread)) {
    removeDeletedThread(thread)
    return Promise.resolve(false)
  }
  if (!recordHomes.has(thread)) return Promise.resolve(false)
  const before = unwrittenChanges.get(thread)
  unwrittenChanges.set(thread, what === 'whole' || before === 'whole' ? 'whole' : new Set([...(before ?? []), ...what]))
  let stored = waitingWrites.get(thread)
  if (!stored) {
    const work = async () => {
      waitingWrites.delete(thread)
      const isStored = (await storeSteps(thread)) || (await storeThreads([thread]))
      // The thread may have been deleted meanwhile.
      return isStored && recordHomes.has(thread) && !awaitingRemoval.has(thread)
    }
    stored = (lastWrites.get(thread) ?? Promise.resolve()).then(work, work)
    waitingWrites.set(thread, stored)
    lastWrites.set(thread, stored)
  }
  return stored
}

/** Writes one whole thread to the device, without syncing it. */
export const storeThread = (thread: Thread) => storeChanges(thread, 'whole')

/** Writes only these messages, if nothing else was changed: fast enough for each step of an answer in a long thread. */
export const storeMessages = (thread: Thread, messages: ChatMessage[]) => storeChanges(thread, messages)

/** Syncs only after the write, which notes what the cloud lacks. */
const storeAndSend = async (thread: Thread) => {
  const stored = await storeThread(thread)
  if (areThreadsLoaded()) services.sync?.sendSoon()
  return stored
}

/**
 * Call it after every change of a thread. Redraws, sets the time of the change, writes the thread to the device and has it
 * synced. Resolves to whether the device has stored it.
 */
export const saveThread = (thread: Thread): Promise<boolean> => {
  // Later than the last change, even if this device's clock is slow.
  thread.updatedTs = Math.max(now(), thread.updatedTs + 1)
  thread.unsent ??= {}
  redraw()
  return storeAndSend(thread)
}

/** Keys of records that this window is removing. Until that is done, other windows' writes to them are ignored. */
const keysBeingRemoved = new Set<string>()

/** How many records are removed at a time. */
const BATCH = 100

/** Whether the device has a message or a file that this window has never shown, since another one has stored it. */
const hasUnseenContent = (stored: Thread, { messages, attachments, removed = {} }: Thread) => {
  const files = [...attachments.map(({ fid }) => fid), ...Object.keys(removed)]
  const known = new Set([...messages.map(({ mid }) => mid), ...files])
  return stored.messages.some(({ mid }) => !known.has(mid)) || stored.attachments.some(({ fid }) => !known.has(fid))
}

/**
 * Removes threads from this device. One to which another window has just added something stays, and reappears here. So does one
 * for whose record `mustStay` returns true.
 */
export const removeThreadsFromDevice = async (threads: Thread[], mustStay = (_: Thread) => false) => {
  const removed = new Set(threads)
  const remaining = threads.flatMap(thread => {
    const home = recordHomes.get(thread)
    recordHomes.delete(thread)
    return home ? [{ thread, home }] : []
  })
  state.threads = state.threads.filter(one => !removed.has(one))
  for (const thread of threads) services.coop?.withdraw(thread)
  for (const { home } of remaining) keysBeingRemoved.add(home.key)
  const noted = noteLeftovers(threads)
  while (remaining.length) {
    const batch = remaining.splice(0, BATCH)
    const keys = batch.map(({ home }) => home.key)
    await Promise.all(batch.map(({ thread }) => waitingWrites.get(thread)))
    await writeRecords(keys, (before, at) => {
      const found = parseStoredThread(keys[at], ...before)
      const stays = found && (hasUnseenContent(found.record, batch[at].thread) || mustStay(found.record))
      return stays ? [] : [null, null]
    })
    for (const key of keys) keysBeingRemoved.delete(key)
    await loadChangedRecords({ keys })
  }
  await noted
  void deleteLeftovers()
}

export const removeThreadFromDevice = (thread: Thread) => removeThreadsFromDevice([thread])

/** Keys that other windows have written while this one was still loading. */
const missedKeys = new Set<string>()

/** Returns the thread of a record that was read from the device, ready to be written again; undefined if it is damaged. */
export const threadFromDevice = (key: string, value: string, steps?: string): Thread | undefined => {
  const stored = parseStoredThread(key, value, steps)
  if (!stored) return
  // A thread that is already loaded stays the same object: a reply may be writing into it.
  const thread = threadById(stored.record.id) ?? stored.record
  if (!recordHomes.has(thread))
    recordHomes.set(thread, { key, revision: stored.revision, known: jsonWithoutMessages(thread) })
  return thread
}

/** Loads what other windows have written while this one was still loading. */
export const loadMissedChanges = () => {
  void loadChangedRecords({ keys: [...missedKeys] })
  missedKeys.clear()
}

/** Loads records that another window has written. */
const loadChangedRecords = async ({ keys }: { keys: string[] }) => {
  const prefix = `${storageKey('pendrel-threads')}/`
  for (const key of keys) {
    if (!areThreadsLoaded()) {
      missedKeys.add(key)
      continue
    }
    if (keysBeingRemoved.has(key) || !(key.startsWith(prefix) || key === storageKey('pendrel-folders'))) continue
    const stored = await readStoredThread(key).catch(() => null)
    if (!areThreadsLoaded()) return
    // A record that can't be read isn't deleted. The thread's next write merges it.
    if (!stored) continue
    const [value, steps] = stored
    if (keysBeingRemoved.has(key)) continue
    if (!key.startsWith(prefix)) {
      if (value) showFolders(value)
      services.sync?.sendSoon()
      continue
    }
    const thread = threadById(Number(key.slice(prefix.length)))
    const found = parseStoredThread(key, value, steps)
    // A thread with unwritten changes is merged when it is written, or gets another id then.
    if (thread && (unwrittenChanges.has(thread) || (found && isIdTaken(thread, found.record)))) continue
    if (found && thread) {
      if (mergeRecord(thread, found)) remoteChanges.tell(thread, false)
    } else if (found && !isVirginThread(found.record)) {
      recordHomes.set(found.record, { key, revision: found.revision, known: jsonWithoutMessages(found.record) })
      state.threads.push(found.record)
    } else if (thread && !value && !recordHomes.get(thread)?.isNew) removeDeletedThread(thread)
    // The other window may have closed before it could sync this.
    services.sync?.sendSoon()
  }
  redraw()
}

/** Loads what other windows have changed in these threads, in case their message about it hasn't arrived yet. */
export const reloadThreads = async (threads: Thread[]) => {
  await loadChangedRecords({ keys: threads.flatMap(one => recordHomes.get(one)?.key ?? []) })
  // A thread with unwritten changes merges them when it is written.
  await storeThreads(threads.filter(isUnwritten))
}

/** Writes the record of an unused thread again if the thread is open here: the start of another window has removed it. */
const restoreUnused = (key: string) => {
  const thread = state.threads.find(one => recordHomes.get(one)?.key === key)
  const revision = thread && recordHomes.get(thread)!.revision
  if (!revision) return
  void write([key], ([record], isUnread) => [record || isUnread ? undefined : toStoredThread(thread, revision)[0]], [])
}

onOtherWindowWrite(event => {
  if (event.unusedKey) restoreUnused(event.unusedKey)
  void loadChangedRecords(event)
})
