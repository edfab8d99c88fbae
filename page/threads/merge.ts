import { mergeText } from '../../common/concurrent-edits'
import { hashOf } from '../../common/hash'
import { services } from '../kernel/services'
import { changedFields, changeTimeOf, hidingTimeOf, plainFields, withoutPlace } from './changes'
import { type ChatMessage, replaceFields } from './message'
import type { Thread, ThreadAttachment } from './thread'

/**
 * Merges two lists of messages. A message that only `mine` has follows the one before it there, but comes after exchanges that
 * others began earlier at that point. Each list keeps its own order, even if a clock was wrong.
 */
const mergeMessages = (mine: Map<string, ChatMessage>, theirs: Map<string, ChatMessage>) => {
  const merged = [...theirs.values()]
  let at = -1
  let exchangeBegan = Number.NEGATIVE_INFINITY
  const isBefore = (other?: ChatMessage) =>
    other && !mine.has(other.mid) && !(other.role === 'user' && other.ts! > exchangeBegan)
  for (const message of mine.values()) {
    const twin = theirs.get(message.mid)
    if (twin) {
      at = merged[at + 1] === twin ? at + 1 : merged.indexOf(twin)
      exchangeBegan = Number.NEGATIVE_INFINITY
      continue
    }
    // Answers stay behind their prompt.
    if (message.role === 'user') exchangeBegan = message.ts ?? exchangeBegan
    while (isBefore(merged[at + 1])) at++
    merged.splice(++at, 0, message)
  }
  return merged
}

const latestTimes = (one: Record<string, number> = {}, other: Record<string, number> = {}) => {
  const later = { ...one }
  for (const key in other) later[key] = Math.max(other[key], later[key] ?? 0)
  return later
}

type Placed = { messageIndex: number }

const starsOf = (thread: Thread) =>
  Object.entries(thread.ratings).map(([at, stars]) => ({ messageIndex: Number(at), stars }))

/** The files of both copies, in the versions of `preferred`, unless only the other copy's file has been read or stored. */
const mergeFiles = (preferred: Thread, other: Thread, removed: Record<string, number>) => {
  const others = new Map(other.attachments.map(file => [file.fid, file]))
  const known = new Set(preferred.attachments.map(({ fid }) => fid))
  const mostComplete = (file: ThreadAttachment) => {
    const twin = file.extracting && others.get(file.fid)
    return twin && (!twin.extracting || (twin.storageId && !file.storageId)) ? twin : file
  }
  const additional = other.attachments.filter(({ fid }) => fid && !known.has(fid))
  return [...preferred.attachments.map(mostComplete), ...additional].filter(file => !removed[file.fid ?? ''])
}

/** Joins two lists of tags that both were changed: with all new tags, and those earlier ones that neither list has lost. */
export const joinTags = (first: string[], second: string[], wasEarlier: (tag: string) => boolean) =>
  [...new Set([...first, ...second])].filter(tag => !wasEarlier(tag) || (first.includes(tag) && second.includes(tag)))

/** When a person last wrote the summary, in ms; 0 if only models did. */
const summaryWrittenAt = ({ autoResumo: summary }: Thread) => (summary?.manual ? summary.em : summary?.written?.em) ?? 0

/**
 * Merges two copies of a thread. `theirs` is the one that others have too: the cloud's, or what another window has stored.
 *
 * No message or file is lost, unless it was deleted after its last change. Of two versions of a message, the later one wins; of two
 * versions of a plan, each later text does.
 *
 * Other fields come from `theirs`, unless they were changed only here, or here last: `changed` lists the fields that were changed
 * here, with the hashes of their earlier values. Without it, the later copy wins. If both have changed the instruction, the tags,
 * the stars or the favourites, these are combined. Of two summaries, the one that a person wrote last counts.
 *
 * `unsent` of the result is what `theirs` lacks.
 */
export const mergeThreads = (mine: Thread, theirs: Thread, changed?: Record<string, string>): Thread => {
  const isLater = mine.updatedTs > theirs.updatedTs
  const wasEarlier = (field: string, value: unknown) => !!changed?.[field]?.split(' ').includes(hashOf(value))
  const isKnown = (field: string) => wasEarlier(field, theirs[field])
  const haveBothChanged = (field: string) => !!changed && field in changed && !isKnown(field)
  const isMine = (field: string) => (changed ? field in changed && (isLater || isKnown(field)) : isLater)

  const thread = { ...theirs, id: mine.id } as Thread
  if (mine.syncId === theirs.syncId && mine.sentTs! > (theirs.sentTs ?? 0)) thread.sentTs = mine.sentTs
  for (const field of plainFields(mine, theirs)) {
    if (!isMine(field)) continue
    if (mine[field] === undefined) delete thread[field]
    else thread[field] = mine[field]
  }
  if (haveBothChanged('directive')) {
    thread.directive = mergeText(theirs.directive ?? '', mine.directive ?? '')
  }
  if (haveBothChanged('tags')) {
    thread.tags = joinTags(mine.tags, theirs.tags, tag => wasEarlier('tags', tag))
  }

  const [writtenHere, writtenThere] = [mine, theirs].map(summaryWrittenAt)
  // A model's update of the earlier summary may be later.
  if (haveBothChanged('autoResumo') && writtenHere !== writtenThere) {
    thread.autoResumo = (writtenHere > writtenThere ? mine : theirs).autoResumo
  }

  const removed = latestTimes(theirs.removed, mine.removed)
  thread.attachments = isMine('attachments') ? mergeFiles(mine, theirs, removed) : mergeFiles(theirs, mine, removed)
  const [myMessages, theirMessages] = [mine, theirs].map(
    ({ messages }) => new Map(messages.map(message => [message.mid, message])),
  )
  const unsentMids: string[] = []
  const latestOf = (message: ChatMessage) => {
    const [version, other] = [myMessages.get(message.mid), theirMessages.get(message.mid)]
    if (!version || !other) return message
    const isNewer = version.isStreaming || changeTimeOf(version) > changeTimeOf(other)
    const hidingDifference = hidingTimeOf(version) - hidingTimeOf(other)
    const [later, earlier] = isNewer ? [version, other] : [other, version]
    const latest = services.structure?.mergePlanVersions(later, earlier) ?? later
    if (latest !== other || hidingDifference > 0) unsentMids.push(message.mid)
    const { inactive, inactiveTs } = hidingDifference > 0 ? version : other
    return hidingDifference ? { ...latest, inactive, inactiveTs } : latest
  }
  thread.messages = mergeMessages(myMessages, theirMessages)
    .map(latestOf)
    .filter(message => !(removed[message.mid] >= changeTimeOf(message)))
  for (const { mid } of thread.messages) if (!theirMessages.has(mid)) unsentMids.push(mid)
  if (Object.keys(removed).length) thread.removed = removed

  const places = new Map(thread.messages.map(({ mid }, place) => [mid, place]))
  /**
   * Merges entries that refer to messages by index, and updates the indexes. One copy decides for all messages that it has;
   * entries for the others come from the other copy. If both have changed theirs, only an entry that one has taken back is left
   * out.
   */
  const mergeEntries = <T extends Placed>(field: string, entriesOf: (thread: Thread) => T[]) => {
    const [first, second] = isMine(field) ? [mine, theirs] : [theirs, mine]
    const isJoined = haveBothChanged(field)
    const midOf = (copy: Thread, { messageIndex }: Placed) => copy.messages[messageIndex]?.mid
    const entriesFrom = (copy: Thread) => {
      const other = copy === mine ? theirs : mine
      const known = copy === mine ? theirMessages : myMessages
      const marked = new Set(entriesOf(other).map(entry => midOf(other, entry)))
      const isTakenBack = (mid: string, entry: T) =>
        known.has(mid) && !marked.has(mid) && wasEarlier(field, withoutPlace(entry))
      return entriesOf(copy).flatMap(entry => {
        const mid = midOf(copy, entry)
        if (copy === second && (!mid || (isJoined ? marked : known).has(mid))) return []
        if (isJoined && mid && isTakenBack(mid, entry)) return []
        const messageIndex = mid ? places.get(mid) : entry.messageIndex
        return messageIndex === undefined ? [] : [{ ...entry, messageIndex }]
      })
    }
    const additional = entriesFrom(second)
    return additional.length
      ? [...entriesFrom(first), ...additional].sort((a, b) => a.messageIndex - b.messageIndex)
      : entriesFrom(first)
  }
  thread.activities = mergeEntries('activities', one => one.activities)
  thread.favorites = mergeEntries('favorites', one => one.favorites)
  thread.ratings = Object.fromEntries(
    mergeEntries('ratings', starsOf).map(({ messageIndex, stars }) => [messageIndex, stars]),
  )

  const hasNewDeletions = Object.keys(removed).some(mid => removed[mid] > (theirs.removed?.[mid] ?? 0))
  const fields = changedFields(thread, theirs)
  if (unsentMids.length || hasNewDeletions || Object.keys(fields).length) {
    thread.unsent = { messages: unsentMids, fields }
    // A result that differs from `theirs` has to count as the later one.
    thread.updatedTs = Math.max(mine.updatedTs, theirs.updatedTs + 1)
  } else delete thread.unsent
  return thread
}

/** Replaces the entries of an array in place. */
const replaceEntries = <T>(list: T[], entries: T[]) => {
  list.splice(0, list.length, ...entries)
  return list
}

/**
 * Updates a thread from its merged copy. The thread, its lists of messages and files, and each message that both have stay the
 * same objects, since a running reply writes into them.
 */
export const overwriteThread = (thread: Thread, merged: Thread) => {
  const present = new Map(thread.messages.map(message => [message.mid, message]))
  const messages = merged.messages.map(message => replaceFields(present.get(message.mid) ?? message, message))
  replaceFields(thread, {
    ...merged,
    messages: replaceEntries(thread.messages, messages),
    attachments: replaceEntries(thread.attachments, merged.attachments),
  })
}
