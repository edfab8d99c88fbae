import { newNotice } from '../../common/notice'
import { printOf } from '../../common/print'
import { now } from '../kernel/clock'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { changedFields, noteChanges, stampChanges } from './changes'
import { hush, onNews, parsed, ready, storageKey, write } from './device'
import { takeFolders } from './folder'
import { becomeThread, joinThreads } from './join'
import type { ChatMessage } from './message'
import { clearUp, leaveBehind } from './remains'
import {
  furtherSteps,
  readRecord,
  readStored,
  type Steps,
  type Stored,
  stepsKey,
  wholeRecord,
  writeWhole,
} from './steps'
import { isVault, newId, type Thread, threadById } from './thread'
import { isVirginThread } from './virgin'

/** What this window knows of a thread's record on the device. */
interface Home {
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
const homes = new WeakMap<Thread, Home>()

/** Adds a new thread to the account, without writing it to the device yet. */
export const addThread = (thread: Thread) => {
  homes.set(thread, { key: `${storageKey('pendrel-threads')}/${thread.id}`, isNew: true })
  state.threads.push(thread)
}

const news = newNotice<[thread: Thread, gone: boolean]>()

/** Calls back when another device or window has changed or deleted a thread. */
export const onNewsOf = news.on

const withoutMessages = (thread: Thread) => JSON.stringify({ ...thread, messages: undefined })

const newRevision = () => Math.random().toString(36).slice(2)

/** Whether the record under a new thread's id belongs to another thread, which another window has created. */
const hasOthersNumber = (thread: Thread, stored: Thread) =>
  !!homes.get(thread)?.isNew && (!thread.syncId || stored.syncId !== thread.syncId)

const isAnswered = (thread: Thread) => thread.messages.some(message => message.isStreaming)

/** Threads with changes that this window has yet to write: all of the thread, or only some of its messages. */
const changed = new WeakMap<Thread, 'whole' | Set<ChatMessage>>()

/** Whether a thread has changes that this window has yet to write. */
export const isUnwritten = (thread: Thread) => changed.has(thread)

/** The threads with unwritten changes, and whether they were never written at all. */
export const unwrittenThreads = () =>
  state.threads.flatMap(thread => {
    const home = changed.has(thread) && !isVirginThread(thread) && homes.get(thread)
    return home ? [{ thread, isNew: !!home.isNew }] : []
  })

/** Call it before a change that is saved only a moment later, or news from another window may overwrite it. */
export const willSave = (thread: Thread) => void changed.set(thread, 'whole')

/** The record that the device has under a thread's key, if any. */
type Found = ReturnType<typeof readRecord>

/** Merges what another window has stored since this one last read or wrote the record. Returns whether there was anything. */
const catchUp = (thread: Thread, { revision, record }: NonNullable<Found>): boolean => {
  const home = homes.get(thread)
  if (!home || home.revision === revision) return false
  // The thread has a record, so it isn't deleted after all.
  leaving.delete(thread)
  const { unsent, updatedTs } = record
  if (changed.has(thread) || isAnswered(thread)) {
    if (changed.has(thread)) stampChanges(thread, record)
    const fields = changedFields(thread, JSON.parse(home.known ?? '{}'))
    const joined = joinThreads(thread, record, fields)
    // If the other window has just made the thread private, it stays private, whatever was chosen here at the same time.
    if (isVault(record) && fields.kind !== printOf('cofre')) joined.kind = 'cofre'
    // The record's `unsent` includes all that this window has stored. `noteChanges` adds the rest.
    becomeThread(thread, { ...joined, unsent, updatedTs })
  } else becomeThread(thread, record)
  home.revision = revision
  home.known = withoutMessages(record)
  return true
}

/** Gives a new thread another id, since another window has used the present one for a thread, which is loaded here, too. */
const renumber = (thread: Thread) => {
  const { id } = thread
  const { key } = homes.get(thread)!
  thread.id = newId()
  if (state.activeThreadId === id) state.activeThreadId = thread.id
  homes.set(thread, { key: key.replace(/\d+$/, String(thread.id)), isNew: true })
  void takeNews({ keys: [key] })
}

/** Decides what to do with a thread, given the record that its write has found under this key. Changes nothing. */
const fateOf = (thread: Thread, key: string, found: Found, isUnread: boolean) => {
  const home = homes.get(thread)
  // While the write waited, the thread got another id or was removed.
  if (home?.key !== key) return 'moved'
  if (found) return hasOthersNumber(thread, found.record) ? 'displaced' : 'written'
  if (!home.revision || isUnread) return 'written'
  // Another window has deleted the record. If the person changed the thread here at the same time, it lives on as a new one. It
  // doesn't if it only waited for the end of its answer, or if only the sync writes it.
  return thread.unsent && changed.has(thread) && !leaving.has(thread) ? 'written' : 'deleted'
}

/** Merges what another window has stored, then notes this window's changes. Returns whether there was anything to merge. */
const noteHere = (thread: Thread, found: Found) => {
  if (!found) {
    // Without a record, it is unknown what the cloud has, so the thread is uploaded whole.
    if (changed.has(thread)) delete thread.sentTs
    return false
  }
  const { updatedTs } = thread
  const isRenewed = catchUp(thread, found)
  noteChanges(thread, found.record)
  if (thread.unsent) thread.updatedTs = Math.max(updatedTs, thread.updatedTs)
  return isRenewed
}

/** Marks a thread as written, with the name of this version. Returns how to undo that, since the device may refuse the write. */
const noteWritten = (thread: Thread, name: string, isFirst: boolean) => {
  const home = homes.get(thread)!
  const { revision, known } = home
  const isChanged = changed.delete(thread)
  Object.assign(home, { revision: name, known: withoutMessages(thread) })
  return () => {
    Object.assign(home, { revision, known, isNew: isFirst && !revision })
    if (isChanged) willSave(thread)
  }
}

/**
 * Writes threads to the device in one transaction, and resolves to whether it took them. Notes first what this window has
 * changed. `takeIn` may then merge what came from elsewhere into each thread, and returns whether it did.
 */
export const storeThreads = async (threads: Thread[], takeIn = (_: Thread) => false): Promise<boolean> => {
  const kept = threads.filter(thread => homes.has(thread))
  if (!kept.length) return true
  const renewed = new Set<Thread>()
  /** Threads that got another id meanwhile, under which they still have to be written. */
  const moved: Thread[] = []
  const undo: (() => void)[] = []
  const keys = kept.map(thread => homes.get(thread)!.key)
  const record = (thread: Thread, key: string, before: Stored, isUnread: boolean): Stored<null> => {
    const found = readRecord(key, ...before)
    const fate = fateOf(thread, key, found, isUnread)
    if (fate === 'displaced') renumber(thread)
    if (fate === 'displaced' || fate === 'moved') {
      moved.push(thread)
      return []
    }
    // The record reserves the id for this thread.
    homes.get(thread)!.isNew = false
    if (fate === 'deleted') return []
    if (noteHere(thread, found)) renewed.add(thread)
    if (takeIn(thread)) renewed.add(thread)
    const name = newRevision()
    undo.push(noteWritten(thread, name, !found))
    return wholeRecord(thread, name)
  }
  const stored = await writeWhole(keys, (before, at, isUnread) => record(kept[at], keys[at], before, isUnread))
  if (!stored) {
    for (const step of undo) step()
    storeLater(kept)
  }
  for (const thread of renewed) news.tell(thread, false)
  // An answer that began before a sign-out goes into an old object of its thread: update the one that is shown by now.
  const old = kept.filter(thread => threadById(thread.id) !== thread)
  if (old.length) void takeNews({ keys: old.flatMap(thread => homes.get(thread)?.key ?? []) })
  return (await storeThreads(moved, takeIn)) && stored
}

const refused = new Set<Thread>()

/** Whether a change of this thread is being written to the device. */
export const isBeingStored = (thread: Thread) => isUnwritten(thread) && !refused.has(thread)

/** Tries again in 10 seconds to write threads that the device has refused, without another notice. */
const storeLater = (threads: Thread[]) => {
  if (!refused.size) {
    setTimeout(() => {
      hush()
      const again = [...refused]
      refused.clear()
      for (const thread of again) void storeAndSend(thread)
    }, 10_000)
  }
  for (const thread of threads) refused.add(thread)
}

const leaving = new WeakSet<Thread>()

/** Removes a thread that another device or window has deleted. If it is being answered, it stays until the answer has ended. */
export const threadGone = (thread: Thread) => {
  if (isAnswered(thread)) return void leaving.add(thread)
  news.tell(thread, true)
  void dropThread(thread)
  redraw()
}

/**
 * Writes only the changed messages. Resolves to false if the thread has to be written whole: more has changed, another window has
 * written it since, or it isn't being answered.
 */
const storeSteps = async (thread: Thread): Promise<boolean> => {
  const home = homes.get(thread)
  // An answer that began before a sign-out has an old object of its thread. `storeThreads` also updates the one that is shown.
  if (!home || changed.get(thread) === 'whole' || threadById(thread.id) !== thread) return false
  const key = stepsKey(home.key)
  let { revision } = home
  let isDone = false
  const step = (before?: string) => {
    revision = home.revision
    const messages = changed.get(thread)
    const steps = before && parsed<Steps>(key, before)
    // If nothing is left to write, the thread was written whole meanwhile.
    isDone = !messages
    if (!messages || messages === 'whole' || !steps || steps.copy !== home.revision) return undefined
    isDone = true
    changed.delete(thread)
    home.revision = newRevision()
    return JSON.stringify(furtherSteps(steps, thread, messages, home.revision))
  }
  if (await write([key], ([before]) => [step(before)], [home.key])) return isDone
  home.revision = revision
  willSave(thread)
  return false
}

const waiting = new Map<Thread, Promise<boolean>>()
const latest = new WeakMap<Thread, Promise<unknown>>()

/** A thread has one write at a time. Whatever changes before the next one begins goes into it. */
const storeChanges = (thread: Thread, what: 'whole' | ChatMessage[]): Promise<boolean> => {
  if (leaving.has(thread)) {
    threadGone(thread)
    return Promise.resolve(false)
  }
  if (!homes.has(thread)) return Promise.resolve(false)
  const before = changed.get(thread)
  changed.set(thread, what === 'whole' || before === 'whole' ? 'whole' : new Set([...(before ?? []), ...what]))
  let stored = waiting.get(thread)
  if (!stored) {
    const work = async () => {
      waiting.delete(thread)
      const isStored = (await storeSteps(thread)) || (await storeThreads([thread]))
      // The thread may have been deleted meanwhile.
      return isStored && homes.has(thread) && !leaving.has(thread)
    }
    stored = (latest.get(thread) ?? Promise.resolve()).then(work, work)
    waiting.set(thread, stored)
    latest.set(thread, stored)
  }
  return stored
}

/** Writes one thread to the device as it stands. */
export const storeThread = (thread: Thread) => storeChanges(thread, 'whole')

/** Writes only these messages, if nothing else was changed: fast enough for each step of an answer in a long thread. */
export const storeMessages = (thread: Thread, messages: ChatMessage[]) => storeChanges(thread, messages)

/** The write notes what was changed, so the sync comes after it. */
const storeAndSend = async (thread: Thread) => {
  const stored = await storeThread(thread)
  if (ready()) services.sync?.sendSoon()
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

/** Keys of records that this window is removing. Until that is done, news of them from other windows is ignored. */
const dropping = new Set<string>()

/** How many records are removed at a time. */
const BATCH = 100

/** Whether the device has a message or a file that this window has never shown, since another one has stored it. */
const saysMore = (stored: Thread, { messages, attachments, removed = {} }: Thread) => {
  const files = [...attachments.map(({ fid }) => fid), ...Object.keys(removed)]
  const known = new Set([...messages.map(({ mid }) => mid), ...files])
  return stored.messages.some(({ mid }) => !known.has(mid)) || stored.attachments.some(({ fid }) => !known.has(fid))
}

/** Removes threads from this device. One to which another window has just added something stays, and reappears here. */
export const dropThreads = async (threads: Thread[]) => {
  const gone = new Set(threads)
  const left = threads.flatMap(thread => {
    const home = homes.get(thread)
    homes.delete(thread)
    return home ? [{ thread, home }] : []
  })
  state.threads = state.threads.filter(one => !gone.has(one))
  for (const thread of threads) services.coop?.withdraw(thread)
  for (const { home } of left) dropping.add(home.key)
  const noted = leaveBehind(threads)
  while (left.length) {
    const some = left.splice(0, BATCH)
    const keys = some.map(({ home }) => home.key)
    await Promise.all(some.map(({ thread }) => waiting.get(thread)))
    await writeWhole(keys, (before, at) => {
      const found = readRecord(keys[at], ...before)
      return found && saysMore(found.record, some[at].thread) ? [] : [null, null]
    })
    for (const key of keys) dropping.delete(key)
    await takeNews({ keys })
  }
  await noted
  void clearUp()
}

export const dropThread = (thread: Thread) => dropThreads([thread])

/** Keys that other windows have written while this one was still loading. */
const missed = new Set<string>()

/** Returns the thread of a record that was read from the device, ready to be written again; undefined if it is damaged. */
export const adopt = (key: string, value: string, steps?: string): Thread | undefined => {
  const stored = readRecord(key, value, steps)
  if (!stored) return
  // A thread that is already loaded stays the same object: a reply may be writing into it.
  const thread = threadById(stored.record.id) ?? stored.record
  if (!homes.has(thread)) homes.set(thread, { key, revision: stored.revision, known: withoutMessages(thread) })
  return thread
}

/** Loads what other windows have written while this one was still loading. */
export const followMissed = () => {
  void takeNews({ keys: [...missed] })
  missed.clear()
}

/** Loads records that another window has written. */
const takeNews = async ({ keys }: { keys: string[] }) => {
  const prefix = `${storageKey('pendrel-threads')}/`
  for (const key of keys) {
    if (!ready()) {
      missed.add(key)
      continue
    }
    if (dropping.has(key) || !(key.startsWith(prefix) || key === storageKey('pendrel-folders'))) continue
    const stored = await readStored(key).catch(() => null)
    if (!ready()) return
    // A record that can't be read isn't deleted. The thread's next write merges it.
    if (!stored) continue
    const [value, steps] = stored
    if (dropping.has(key)) continue
    if (!key.startsWith(prefix)) {
      if (value) takeFolders(value)
      services.sync?.sendSoon()
      continue
    }
    const thread = threadById(Number(key.slice(prefix.length)))
    const found = readRecord(key, value, steps)
    // A thread with unwritten changes is merged when it is written, or gets another id then.
    if (thread && (changed.has(thread) || (found && hasOthersNumber(thread, found.record)))) continue
    if (found && thread) {
      if (catchUp(thread, found)) news.tell(thread, false)
    } else if (found && !isVirginThread(found.record)) {
      homes.set(found.record, { key, revision: found.revision, known: withoutMessages(found.record) })
      state.threads.push(found.record)
    } else if (thread && !value && !homes.get(thread)?.isNew) threadGone(thread)
    // The other window may have closed before it could sync this.
    services.sync?.sendSoon()
  }
  redraw()
}

/** Loads what other windows have changed in these threads, in case the news of it hasn't arrived yet. */
export const readAgain = async (threads: Thread[]) => {
  await takeNews({ keys: threads.flatMap(one => homes.get(one)?.key ?? []) })
  // A thread with unwritten changes merges them when it is written.
  await storeThreads(threads.filter(isUnwritten))
}

onNews(takeNews)
