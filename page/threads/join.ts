import { printOf } from '../../common/print'
import { changedFields, clockOf, hiddenClockOf, plainFields } from './changes'
import type { ChatMessage } from './message'
import type { Thread, ThreadAttachment } from './thread'

/** The messages that follow each of the common ones; those before the first stand under ''. */
const runs = (messages: ChatMessage[], common: Set<string>) => {
  const found = new Map<string, ChatMessage[]>([['', []]])
  let run = found.get('')!
  for (const message of messages) {
    if (common.has(message.mid)) found.set(message.mid, (run = []))
    else run.push(message)
  }
  return found
}

/** A prompt with what answers it. Answers at the beginning belong to the prompt before, so they come first. */
const exchanges = (messages: ChatMessage[]) => {
  const found: { begun: number; messages: ChatMessage[] }[] = []
  for (const message of messages) {
    if (message.role === 'user') found.push({ begun: message.ts ?? found.at(-1)?.begun ?? 0, messages: [message] })
    else if (found.length) found.at(-1)!.messages.push(message)
    else found.push({ begun: Number.NEGATIVE_INFINITY, messages: [message] })
  }
  return found
}

/** Both lists in one by time. Each keeps its own order, even where a wrong clock gave the times. */
const inTurn = (one: ChatMessage[] = [], other: ChatMessage[] = []) => {
  const [first, second] = [exchanges(one), exchanges(other)]
  const all: typeof first = []
  while (first.length && second.length) all.push((second[0].begun < first[0].begun ? second : first).shift()!)
  return [...all, ...first, ...second].flatMap(({ messages }) => messages)
}

const laterOf = (one: Record<string, number> = {}, other: Record<string, number> = {}) => {
  const later = { ...one }
  for (const key in other) later[key] = Math.max(other[key], later[key] ?? 0)
  return later
}

type Placed = { messageIndex: number }

/**
 * Entries about single messages, by their places in the joined list. One copy's entries stand for all the messages that
 * it holds; about the others only the other copy can tell.
 */
const replaced = <T extends Placed>(
  standing: { entries: T[]; messages: ChatMessage[] },
  other: { entries: T[]; messages: ChatMessage[] },
  places: Map<string, number>,
): T[] => {
  const known = new Set<string | undefined>(standing.messages.map(({ mid }) => mid))
  const placed = ({ entries, messages }: typeof standing, wanted: (mid?: string) => boolean) =>
    entries.flatMap(entry => {
      const mid = messages[entry.messageIndex]?.mid
      if (!wanted(mid)) return []
      if (mid === undefined) return [entry]
      return places.has(mid) ? [{ ...entry, messageIndex: places.get(mid)! }] : []
    })
  const all = placed(standing, () => true)
  const more = placed(other, mid => mid !== undefined && !known.has(mid))
  return more.length ? [...all, ...more].sort((a, b) => a.messageIndex - b.messageIndex) : all
}

const starsOf = (thread: Thread) =>
  Object.entries(thread.ratings).map(([at, stars]) => ({ messageIndex: Number(at), stars }))

/** The files of both copies, in the versions of the standing one, unless only the other's has been read or stored. */
const filesOf = (standing: Thread, other: Thread, removed: Record<string, number>) => {
  const others = new Map(other.attachments.map(file => [file.fid, file]))
  const known = new Set(standing.attachments.map(({ fid }) => fid))
  const furthest = (file: ThreadAttachment) => {
    const twin = file.extracting && others.get(file.fid)
    return twin && (!twin.extracting || (twin.storageId && !file.storageId)) ? twin : file
  }
  const more = other.attachments.filter(({ fid }) => fid && !known.has(fid))
  return [...standing.attachments.map(furthest), ...more].filter(file => !removed[file.fid ?? ''])
}

/**
 * Makes one thread of two copies, of which `theirs` is held by others too: the cloud's, or what another window stored.
 *
 * No message of either is lost, unless one of them says that it was taken out after its last change. Of two versions of a
 * message the later one stands, and files are kept like messages. Of the other fields theirs stand, except those that were
 * changed here only, or here last. `changed` says which these are, with the print of what they held before; without it the
 * later copy's stand.
 *
 * The result's `unsent` says what theirs lacks.
 */
export const joinThreads = (mine: Thread, theirs: Thread, changed?: Record<string, string>): Thread => {
  const later = mine.updatedTs > theirs.updatedTs
  const stands = (field: string) =>
    changed ? field in changed && (later || changed[field].split(' ').includes(printOf(theirs[field]))) : later

  const thread = { ...theirs, id: mine.id } as Thread
  if (mine.syncId === theirs.syncId && mine.sentTs! > (theirs.sentTs ?? 0)) thread.sentTs = mine.sentTs
  for (const field of plainFields(mine, theirs)) {
    if (!stands(field)) continue
    if (mine[field] === undefined) delete thread[field]
    else thread[field] = mine[field]
  }

  const removed = laterOf(theirs.removed, mine.removed)
  thread.attachments = stands('attachments') ? filesOf(mine, theirs, removed) : filesOf(theirs, mine, removed)
  const ahead: string[] = []
  const own = new Map(mine.messages.map(message => [message.mid, message]))
  const common = new Set(theirs.messages.map(({ mid }) => mid).filter(mid => own.has(mid)))
  const [here, there] = [runs(mine.messages, common), runs(theirs.messages, common)]
  const all = inTurn(there.get(''), here.get(''))
  for (const message of theirs.messages) {
    if (!common.has(message.mid)) continue
    const version = own.get(message.mid)!
    const newer = version.isStreaming || clockOf(version) > clockOf(message)
    const hiding = hiddenClockOf(version) - hiddenClockOf(message)
    if (newer || hiding > 0) ahead.push(message.mid)
    const { inactive, inactiveTs } = hiding > 0 ? version : message
    const standing = newer ? version : message
    all.push(
      hiding ? { ...standing, inactive, inactiveTs } : standing,
      ...inTurn(there.get(message.mid), here.get(message.mid)),
    )
  }
  const held = new Set(theirs.messages.map(({ mid }) => mid))
  thread.messages = all.filter(message => !(removed[message.mid] >= clockOf(message)))
  for (const { mid } of thread.messages) if (!held.has(mid)) ahead.push(mid)
  if (Object.keys(removed).length) thread.removed = removed

  const places = new Map(thread.messages.map(({ mid }, place) => [mid, place]))
  const join = <T extends Placed>(field: string, entries: (thread: Thread) => T[]) => {
    const [first, second] = stands(field) ? [mine, theirs] : [theirs, mine]
    return replaced(
      { entries: entries(first), messages: first.messages },
      { entries: entries(second), messages: second.messages },
      places,
    )
  }
  thread.activities = join('activities', one => one.activities)
  thread.favorites = join('favorites', one => one.favorites)
  thread.ratings = Object.fromEntries(join('ratings', starsOf).map(({ messageIndex, stars }) => [messageIndex, stars]))

  const more = Object.keys(removed).some(mid => removed[mid] > (theirs.removed?.[mid] ?? 0))
  const fields = changedFields(thread, theirs)
  if (ahead.length || more || Object.keys(fields).length) {
    thread.unsent = { messages: ahead, fields }
    // A version that differs is later than the one it comes from.
    thread.updatedTs = Math.max(mine.updatedTs, theirs.updatedTs + 1)
  } else delete thread.unsent
  return thread
}

/** The fields whose list others hold too: the open conversation, its files. */
const LISTS = ['messages', 'attachments'] as const

/**
 * Puts a joined copy in the place of a thread. The record, the lists that the open conversation holds and every message
 * that both have stay the same objects: a running reply writes into its own.
 */
export const becomeThread = (thread: Thread, joined: Thread) => {
  const known = new Map(thread.messages.map(message => [message.mid, message]))
  const messages = joined.messages.map(message => {
    const same = known.get(message.mid)
    if (!same || same === message) return message
    for (const field of Object.keys(same)) if (!(field in message)) delete same[field]
    return Object.assign(same, message)
  })
  const lists = { messages, attachments: joined.attachments }
  for (const field of Object.keys(thread)) if (!(field in joined)) delete thread[field]
  const { messages: own, attachments } = thread
  Object.assign(thread, joined, { messages: own, attachments })
  for (const list of LISTS)
    if (thread[list] !== lists[list]) (thread[list] as unknown[]).splice(0, Number.POSITIVE_INFINITY, ...lists[list])
}
