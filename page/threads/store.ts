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

/** Where a thread's record stands on the device. */
interface Home {
  key: string
  /** Names the state there that this window knows. Another name means that another window has written since. */
  revision?: string
  /** The thread without its messages in that state, as JSON: whatever differs was changed in this window. */
  known?: string
  /** Until its first write, another window may have given the same number to another thread. */
  isNew?: boolean
}

/**
 * Each thread's own record on the device. A reply that ends after a logout still finds the account that it belongs to,
 * and two windows never write each other's threads.
 */
const homes = new WeakMap<Thread, Home>()

/** Puts a new thread among the account's. */
export const addThread = (thread: Thread) => {
  homes.set(thread, { key: `${storageKey('pendrel-threads')}/${thread.id}`, isNew: true })
  state.threads.push(thread)
}

const news = newNotice<[thread: Thread, gone: boolean]>()

/** Calls back when a thread was changed or deleted from elsewhere: another device, or another window. */
export const onNewsOf = news.on

const withoutMessages = (thread: Thread) => JSON.stringify({ ...thread, messages: undefined })

const newRevision = () => Math.random().toString(36).slice(2)

/** Whether another window has given the number of this new thread to another one. */
const hasOthersNumber = (thread: Thread, stored: Thread) =>
  !!homes.get(thread)?.isNew && (!thread.syncId || stored.syncId !== thread.syncId)

const isAnswered = (thread: Thread) => thread.messages.some(message => message.isStreaming)

/** What was changed here since this window last wrote it: the whole thread, or only some of its messages. */
const changed = new WeakMap<Thread, 'whole' | Set<ChatMessage>>()

/** Whether a thread was changed here since this window last wrote it. */
export const isUnwritten = (thread: Thread) => changed.has(thread)

/** The threads that were changed here since, and whether they were ever written. */
export const unwrittenThreads = () =>
  state.threads.flatMap(thread => {
    const home = changed.has(thread) && !isVirginThread(thread) && homes.get(thread)
    return home ? [{ thread, isNew: !!home.isNew }] : []
  })

/** Says that a thread is being changed, and saved in a moment: until then, no news from elsewhere take its place. */
export const willSave = (thread: Thread) => void changed.set(thread, 'whole')

/** What stands on the device in a thread's place, if anything does. */
type Found = ReturnType<typeof readRecord>

/** Takes up what another window stored since this one last knew the record. Answers whether there was something. */
const catchUp = (thread: Thread, { revision, record }: NonNullable<Found>): boolean => {
  const home = homes.get(thread)
  if (!home || home.revision === revision) return false
  // It is there again, or still is.
  leaving.delete(thread)
  const { unsent, updatedTs } = record
  if (changed.has(thread) || isAnswered(thread)) {
    if (changed.has(thread)) stampChanges(thread, record)
    const fields = changedFields(thread, JSON.parse(home.known ?? '{}'))
    const joined = joinThreads(thread, record, fields)
    // Whatever was chosen here in the same moment: what went into the Vault stays there.
    if (isVault(record) && fields.kind !== printOf('cofre')) joined.kind = 'cofre'
    // The other window's marks include those that this one has stored.
    becomeThread(thread, { ...joined, unsent, updatedTs })
  } else becomeThread(thread, record)
  home.revision = revision
  home.known = withoutMessages(record)
  return true
}

/** Gives a new thread another number: the one that it has stands for another thread, which had no place here until now. */
const renumber = (thread: Thread) => {
  const { id } = thread
  const { key } = homes.get(thread)!
  thread.id = newId()
  if (state.activeThreadId === id) state.activeThreadId = thread.id
  homes.set(thread, { key: key.replace(/\d+$/, String(thread.id)), isNew: true })
  void takeNews({ keys: [key] })
}

/** What becomes of a thread by what its write has found under this key. Decides, and changes nothing. */
const fateOf = (thread: Thread, key: string, found: Found, isUnread: boolean) => {
  const home = homes.get(thread)
  // While this waited, it got another number, or was taken away.
  if (home?.key !== key) return 'moved'
  if (found) return hasOthersNumber(thread, found.record) ? 'displaced' : 'written'
  if (!home.revision || isUnread) return 'written'
  // Another window deleted it just now. What was changed here in the same moment goes on as a new thread, but one that only
  // waits for the end of its answer does not, nor one of which only the sync has something to note.
  return thread.unsent && changed.has(thread) && !leaving.has(thread) ? 'written' : 'deleted'
}

/** Notes what was changed here, on top of what another window has stored. Answers whether there was anything of the other's. */
const noteHere = (thread: Thread, found: Found) => {
  if (!found) {
    // Nobody can tell any more what the cloud has of it, so it goes up whole.
    if (changed.has(thread)) delete thread.sentTs
    return false
  }
  const { updatedTs } = thread
  const isRenewed = catchUp(thread, found)
  noteChanges(thread, found.record)
  if (thread.unsent) thread.updatedTs = Math.max(updatedTs, thread.updatedTs)
  return isRenewed
}

/** Takes a thread for written, in a state of this name. Answers how to take that back, since the device may refuse it. */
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
 * Writes threads to the device, all at once. What was changed since the last time is noted first; `takeIn` may then
 * change each of them by what came from elsewhere, and answers whether it did.
 */
export const storeThreads = async (threads: Thread[], takeIn = (_: Thread) => false): Promise<boolean> => {
  const kept = threads.filter(thread => homes.has(thread))
  if (!kept.length) return true
  const renewed = new Set<Thread>()
  /** Whoever was about to write these under their old numbers does so under the new ones. */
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
    // Nobody else can have its number from now on.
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
  // A reply that began before a logout writes into a record of its own: the one that is shown now hears of it here.
  const old = kept.filter(thread => threadById(thread.id) !== thread)
  if (old.length) void takeNews({ keys: old.flatMap(thread => homes.get(thread)?.key ?? []) })
  return (await storeThreads(moved, takeIn)) && stored
}

const refused = new Set<Thread>()

/** Whether a change of this thread is on its way to the device. */
export const isBeingStored = (thread: Thread) => isUnwritten(thread) && !refused.has(thread)

/** Tries again, without another word, what the device refused to take. */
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

/** Takes away a thread that was deleted elsewhere. While a reply is written into it, it stays until that has ended. */
export const threadGone = (thread: Thread) => {
  if (isAnswered(thread)) return void leaving.add(thread)
  news.tell(thread, true)
  void dropThread(thread)
  redraw()
}

/**
 * Writes only what was changed in single messages. Answers false where the thread has to be written whole: more was changed,
 * another window has written it since, or nobody is answering it.
 */
const storeSteps = async (thread: Thread): Promise<boolean> => {
  const home = homes.get(thread)
  // Where an answer began before a logout, another record is shown by now, and hears of the whole.
  if (!home || changed.get(thread) === 'whole' || threadById(thread.id) !== thread) return false
  const key = stepsKey(home.key)
  let { revision } = home
  let isDone = false
  const step = (before?: string) => {
    revision = home.revision
    const messages = changed.get(thread)
    const steps = before && parsed<Steps>(key, before)
    // Whatever wrote the thread meanwhile wrote this too.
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

/** A thread has one write at a time: all that is changed in one turn, or during a write, is the next. */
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
      // It may have been deleted meanwhile.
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

/** Writes messages of a thread that is being answered, where nothing else of it was changed: a long one takes its time. */
export const storeMessages = (thread: Thread, messages: ChatMessage[]) => storeChanges(thread, messages)

/** The sync hears of it once it is noted what was changed. */
const storeAndSend = async (thread: Thread) => {
  const stored = await storeThread(thread)
  if (ready()) services.sync?.sendSoon()
  return stored
}

/**
 * Follows every change of a thread: shows it, stamps its clock, writes it to the device and lets the sync take it up. The
 * answer says whether it is stored here.
 */
export const saveThread = (thread: Thread): Promise<boolean> => {
  // Later than what was seen, even on a device whose clock is slow.
  thread.updatedTs = Math.max(now(), thread.updatedTs + 1)
  thread.unsent ??= {}
  redraw()
  return storeAndSend(thread)
}

/** The records that this window is about to remove: until then, what others tell of them says nothing. */
const dropping = new Set<string>()

/** So many records are removed at a time. */
const SOME = 100

/** Whether another window stored a message or a file that this one has never shown. */
const saysMore = (stored: Thread, { messages, attachments, removed = {} }: Thread) => {
  const files = [...attachments.map(({ fid }) => fid), ...Object.keys(removed)]
  const known = new Set([...messages.map(({ mid }) => mid), ...files])
  return stored.messages.some(({ mid }) => !known.has(mid)) || stored.attachments.some(({ fid }) => !known.has(fid))
}

/** Takes threads off this device. One in which another window has said more since stays, and comes back here. */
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
    const some = left.splice(0, SOME)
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

/** What other windows stored while this one was still reading. */
const missed = new Set<string>()

/** Takes up a record that was read from the device, and answers its thread; undefined when nobody can read it. */
export const adopt = (key: string, value: string, steps?: string): Thread | undefined => {
  const stored = readRecord(key, value, steps)
  if (!stored) return
  // A thread that this window already holds stays the same object: a reply may be writing into it.
  const thread = threadById(stored.record.id) ?? stored.record
  if (!homes.has(thread)) homes.set(thread, { key, revision: stored.revision, known: withoutMessages(thread) })
  return thread
}

/** Takes up what other windows stored while this one was reading. */
export const followMissed = () => {
  void takeNews({ keys: [...missed] })
  missed.clear()
}

/** Another window changed something: take it over. */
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
    // What can't be read isn't gone. The next write takes it up.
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
    // What this window is about to write takes up the other's by itself, or gives way to it.
    if (thread && (changed.has(thread) || (found && hasOthersNumber(thread, found.record)))) continue
    if (found && thread) {
      if (catchUp(thread, found)) news.tell(thread, false)
    } else if (found && !isVirginThread(found.record)) {
      homes.set(found.record, { key, revision: found.revision, known: withoutMessages(found.record) })
      state.threads.push(found.record)
    } else if (thread && !value && !homes.get(thread)?.isNew) threadGone(thread)
    // The other window may have closed before it sent this.
    services.sync?.sendSoon()
  }
  redraw()
}

/** Takes over what other windows have changed in these threads, if the news of it have yet to come. */
export const readAgain = async (threads: Thread[]) => {
  await takeNews({ keys: threads.flatMap(one => homes.get(one)?.key ?? []) })
  // What is being written here takes them over with its write.
  await storeThreads(threads.filter(isUnwritten))
}

onNews(takeNews)
