import { printOf } from '../../common/print'
import { writtenOver } from '../../common/saved'
import { changedFields, clockOf, hiddenClockOf, plainFields } from './changes'
import { type ChatMessage, replaceFields } from './message'
import type { Thread, ThreadAttachment } from './thread'

/**
 * Merges two lists of messages. A message that only `mine` has follows the one before it there, but comes after exchanges that
 * others began earlier at that point. Each list keeps its own order, even if a clock was wrong.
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
    // Answers stay behind their prompt.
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

/** The files of both copies, in the versions of `preferred`, unless only the other copy's file has been read or stored. */
const filesOf = (preferred: Thread, other: Thread, removed: Record<string, number>) => {
  const others = new Map(other.attachments.map(file => [file.fid, file]))
  const known = new Set(preferred.attachments.map(({ fid }) => fid))
  const furthest = (file: ThreadAttachment) => {
    const twin = file.extracting && others.get(file.fid)
    return twin && (!twin.extracting || (twin.storageId && !file.storageId)) ? twin : file
  }
  const more = other.attachments.filter(({ fid }) => fid && !known.has(fid))
  return [...preferred.attachments.map(furthest), ...more].filter(file => !removed[file.fid ?? ''])
}

/**
 * Merges two copies of a thread. `theirs` is the one that others have too: the cloud's, or what another window has stored.
 *
 * No message or file is lost, unless it was deleted after its last change. Of two versions of a message, the later one wins.
 * Other fields come from `theirs`, unless they were changed only here, or here last: `changed` lists the fields that were changed
 * here, with the hashes of their earlier values. Without it, the later copy wins. If both have changed the instruction, the texts
 * are combined.
 *
 * `unsent` of the result is what `theirs` lacks.
 */
export const joinThreads = (mine: Thread, theirs: Thread, changed?: Record<string, string>): Thread => {
  const later = mine.updatedTs > theirs.updatedTs
  const isKnown = (field: string) => !!changed?.[field]?.split(' ').includes(printOf(theirs[field]))
  const isMine = (field: string) => (changed ? field in changed && (later || isKnown(field)) : later)

  const thread = { ...theirs, id: mine.id } as Thread
  if (mine.syncId === theirs.syncId && mine.sentTs! > (theirs.sentTs ?? 0)) thread.sentTs = mine.sentTs
  for (const field of plainFields(mine, theirs)) {
    if (!isMine(field)) continue
    if (mine[field] === undefined) delete thread[field]
    else thread[field] = mine[field]
  }
  if (changed && 'directive' in changed && !isKnown('directive')) {
    thread.directive = writtenOver(theirs.directive ?? '', mine.directive ?? '')
  }

  const removed = laterOf(theirs.removed, mine.removed)
  thread.attachments = isMine('attachments') ? filesOf(mine, theirs, removed) : filesOf(theirs, mine, removed)
  const [own, held] = [mine, theirs].map(({ messages }) => new Map(messages.map(message => [message.mid, message])))
  const ahead: string[] = []
  const latestOf = (message: ChatMessage) => {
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
    .map(latestOf)
    .filter(message => !(removed[message.mid] >= clockOf(message)))
  for (const { mid } of thread.messages) if (!held.has(mid)) ahead.push(mid)
  if (Object.keys(removed).length) thread.removed = removed

  const places = new Map(thread.messages.map(({ mid }, place) => [mid, place]))
  /**
   * Merges entries that refer to messages by index, and updates the indexes. One copy decides for all messages that it has;
   * entries for the others come from the other copy.
   */
  const join = <T extends Placed>(field: string, entriesOf: (thread: Thread) => T[]) => {
    const [first, second] = isMine(field) ? [mine, theirs] : [theirs, mine]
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
    // A result that differs from `theirs` has to count as the later one.
    thread.updatedTs = Math.max(mine.updatedTs, theirs.updatedTs + 1)
  } else delete thread.unsent
  return thread
}

/** Replaces the entries of an array in place. */
const refilled = <T>(list: T[], entries: T[]) => {
  list.splice(0, list.length, ...entries)
  return list
}

/**
 * Updates a thread from its merged copy. The thread, its lists of messages and files, and each message that both have stay the
 * same objects, since a running reply writes into them.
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
