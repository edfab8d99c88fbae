import { printOf } from '../../common/print'
import { writtenOver } from '../../common/saved'
import { changedFields, clockOf, hiddenClockOf, plainFields } from './changes'
import { type ChatMessage, replaceFields } from './message'
import type { Thread, ThreadAttachment } from './thread'

/**
 * Both lists in one. What only `mine` has comes behind the message that stands before it there, and behind the exchanges that
 * others have begun earlier in that place. Each list keeps its own order, even where a wrong clock gave the times.
 */
const inTurn = (mine: Map<string, ChatMessage>, theirs: Map<string, ChatMessage>) => {
  const all = [...theirs.values()]
  let at = -1
  let begun = Number.NEGATIVE_INFINITY
  const isBefore = (other?: ChatMessage) =>
    other && !mine.has(other.mid) && !(other.role === 'user' && other.ts! > begun)
  for (const message of mine.values()) {
    const twin = theirs.get(message.mid)
    if (twin) {
      at = all[at + 1] === twin ? at + 1 : all.indexOf(twin)
      begun = Number.NEGATIVE_INFINITY
      continue
    }
    // What answers a prompt stays with it.
    if (message.role === 'user') begun = message.ts ?? begun
    while (isBefore(all[at + 1])) at++
    all.splice(++at, 0, message)
  }
  return all
}

const laterOf = (one: Record<string, number> = {}, other: Record<string, number> = {}) => {
  const later = { ...one }
  for (const key in other) later[key] = Math.max(other[key], later[key] ?? 0)
  return later
}

type Placed = { messageIndex: number }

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
 * later copy's stand. An instruction that both have written says what both do.
 *
 * The result's `unsent` says what theirs lacks.
 */
export const joinThreads = (mine: Thread, theirs: Thread, changed?: Record<string, string>): Thread => {
  const later = mine.updatedTs > theirs.updatedTs
  const isKnown = (field: string) => !!changed?.[field]?.split(' ').includes(printOf(theirs[field]))
  const stands = (field: string) => (changed ? field in changed && (later || isKnown(field)) : later)

  const thread = { ...theirs, id: mine.id } as Thread
  if (mine.syncId === theirs.syncId && mine.sentTs! > (theirs.sentTs ?? 0)) thread.sentTs = mine.sentTs
  for (const field of plainFields(mine, theirs)) {
    if (!stands(field)) continue
    if (mine[field] === undefined) delete thread[field]
    else thread[field] = mine[field]
  }
  if (changed && 'directive' in changed && !isKnown('directive')) {
    thread.directive = writtenOver(theirs.directive ?? '', mine.directive ?? '')
  }

  const removed = laterOf(theirs.removed, mine.removed)
  thread.attachments = stands('attachments') ? filesOf(mine, theirs, removed) : filesOf(theirs, mine, removed)
  const [own, held] = [mine, theirs].map(({ messages }) => new Map(messages.map(message => [message.mid, message])))
  const ahead: string[] = []
  const standing = (message: ChatMessage) => {
    const [version, other] = [own.get(message.mid), held.get(message.mid)]
    if (!version || !other) return message
    const newer = version.isStreaming || clockOf(version) > clockOf(other)
    const hiding = hiddenClockOf(version) - hiddenClockOf(other)
    if (newer || hiding > 0) ahead.push(message.mid)
    const { inactive, inactiveTs } = hiding > 0 ? version : other
    const latest = newer ? version : other
    return hiding ? { ...latest, inactive, inactiveTs } : latest
  }
  thread.messages = inTurn(own, held)
    .map(standing)
    .filter(message => !(removed[message.mid] >= clockOf(message)))
  for (const { mid } of thread.messages) if (!held.has(mid)) ahead.push(mid)
  if (Object.keys(removed).length) thread.removed = removed

  const places = new Map(thread.messages.map(({ mid }, place) => [mid, place]))
  /**
   * Entries about single messages, by their present places. One copy's entries stand for all the messages that it holds; about
   * the others only the other copy can tell.
   */
  const join = <T extends Placed>(field: string, entriesOf: (thread: Thread) => T[]) => {
    const [first, second] = stands(field) ? [mine, theirs] : [theirs, mine]
    const known = first === mine ? own : held
    const placed = (copy: Thread) =>
      entriesOf(copy).flatMap(entry => {
        const mid = copy.messages[entry.messageIndex]?.mid
        if (copy === second && (!mid || known.has(mid))) return []
        const messageIndex = mid ? places.get(mid) : entry.messageIndex
        return messageIndex === undefined ? [] : [{ ...entry, messageIndex }]
      })
    const more = placed(second)
    return more.length ? [...placed(first), ...more].sort((a, b) => a.messageIndex - b.messageIndex) : placed(first)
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

/** The same list with other entries. */
const refilled = <T>(list: T[], entries: T[]) => {
  list.splice(0, list.length, ...entries)
  return list
}

/**
 * Puts a joined copy in the place of a thread. The record, its lists of messages and files, and every message that both have
 * stay the same objects: a running reply writes into its own.
 */
export const becomeThread = (thread: Thread, joined: Thread) => {
  const known = new Map(thread.messages.map(message => [message.mid, message]))
  const messages = joined.messages.map(message => replaceFields(known.get(message.mid) ?? message, message))
  replaceFields(thread, {
    ...joined,
    messages: refilled(thread.messages, messages),
    attachments: refilled(thread.attachments, joined.attachments),
  })
}
