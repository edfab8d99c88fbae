import { hashOf, isAbsent } from '../../common/hash'
import { now } from '../kernel/clock'
import { type ChatMessage, newMessage } from './message'
import { isVault, type Thread } from './thread'

/** Fields that are merged by rules of their own, or belong to this device's copy alone. */
const SPECIAL_FIELDS = new Set(['id', 'bornId', 'syncId', 'messages', 'removed', 'updatedTs', 'sentTs', 'unsent'])

/**
 * All fields of two copies but the special ones. A merge takes one copy's value, except for those that `mergeThreads` combines,
 * such as the files.
 */
export const plainFields = (one: Partial<Thread>, other: Partial<Thread>) =>
  [...new Set([...Object.keys(one), ...Object.keys(other)])].filter(field => !SPECIAL_FIELDS.has(field))

/** When a message was last changed. Of two versions, the later one wins. */
export const changeTimeOf = ({ changedTs, ts }: ChatMessage) => changedTs ?? ts ?? 0

/** Whether two values are equal once stored: null equals absent, and the order of keys doesn't matter. */
export const isEqual = (one: unknown, other: unknown): boolean => {
  if (one === other || (isAbsent(one) && isAbsent(other))) return true
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false
  if (Array.isArray(one) !== Array.isArray(other)) return false
  const [a, b] = [one, other] as Record<string, unknown>[]
  return (
    Object.keys(a).every(key => isEqual(a[key], b[key])) && Object.keys(b).every(key => key in a || isAbsent(b[key]))
  )
}

/** An entry that refers to a message, without its place, which changes when messages are merged. */
export const withoutPlace = <T extends { messageIndex: number }>({ messageIndex, ...entry }: T) => entry

/**
 * The fields that differ from those of an earlier copy, with the hashes of their earlier values, and of each earlier tag and
 * favourite.
 */
export const changedFields = (thread: Partial<Thread>, before: Partial<Thread>): Record<string, string> => {
  const changed = plainFields(thread, before).filter(field => !isEqual(thread[field], before[field]))
  const parts: Record<string, unknown[] | undefined> = {
    tags: before.tags,
    favorites: before.favorites?.map(withoutPlace),
  }
  const earlier = (field: string) => [before[field], ...(parts[field] ?? [])]
  return Object.fromEntries(changed.map(field => [field, earlier(field).map(hashOf).join(' ')]))
}

export const hidingTimeOf = ({ inactiveTs = 0 }: ChatMessage) => inactiveTs

const hasSameContent = (one: ChatMessage, other: ChatMessage) =>
  isEqual({ ...one, inactive: null, inactiveTs: null }, { ...other, inactive: null, inactiveTs: null })

/** A changed message gets a later time than its last version, even if this device's clock is slow. */
const stampContent = (message: ChatMessage, earlier: ChatMessage) => {
  if (!hasSameContent(message, earlier)) message.changedTs = Math.max(now(), changeTimeOf(earlier) + 1)
}
const stampHiding = (message: ChatMessage, earlier: ChatMessage) => {
  if (!isEqual(message.inactive, earlier.inactive)) message.inactiveTs = Math.max(now(), hidingTimeOf(earlier) + 1)
}

/** Sets the time of the messages that this window has changed, before they are merged with what another one has stored. */
export const stampChanges = (thread: Thread, stored: Thread) => {
  const earlierMessages = new Map(stored.messages.map(message => [message.mid, message]))
  for (const message of thread.messages) {
    const earlier = earlierMessages.get(message.mid)
    if (!earlier) continue
    // If the times differ, the other window has changed the message.
    if (changeTimeOf(message) === changeTimeOf(earlier)) stampContent(message, earlier)
    if (hidingTimeOf(message) === hidingTimeOf(earlier)) stampHiding(message, earlier)
  }
}

/**
 * Compares a thread with its stored version, and notes the changes: the time of each changed message, an entry in `removed` for
 * each deleted one, and in `unsent` what the cloud lacks. So after a change, a thread only has to be saved.
 */
export const noteChanges = (thread: Thread, before: Thread) => {
  const earlierMessages = new Map(before.messages.map(message => [message.mid, message]))
  const present = new Set<string>()
  const messages = new Set(thread.unsent?.messages)
  for (const message of thread.messages) {
    // Two messages with the same `mid` would be merged into one.
    if (!message.mid || present.has(message.mid)) message.mid = newMessage({ role: message.role }).mid
    present.add(message.mid)
    const earlier = earlierMessages.get(message.mid)
    if (earlier && !message.isStreaming && isEqual(message, earlier)) continue
    messages.add(message.mid)
    if (!earlier) continue
    if (changeTimeOf(message) <= changeTimeOf(earlier)) stampContent(message, earlier)
    if (hidingTimeOf(message) <= hidingTimeOf(earlier)) stampHiding(message, earlier)
  }
  for (const message of before.messages) {
    if (present.has(message.mid) || (thread.removed?.[message.mid] ?? -1) >= changeTimeOf(message)) continue
    thread.removed = { ...thread.removed, [message.mid]: Math.max(now(), changeTimeOf(message)) }
    thread.unsent ??= {}
  }
  const fields = { ...changedFields(thread, before), ...thread.unsent?.fields }
  const apart = thread.unsent?.apart || isVault(thread)
  if (!thread.unsent && !messages.size && !Object.keys(fields).length) return
  const mayBeInCloud = thread.sentTs || thread.unsent?.fields
  // A thread that the cloud never had is uploaded whole, and a Vault thread not at all.
  thread.unsent = mayBeInCloud && !apart ? { messages: [...messages], fields } : apart ? { apart } : {}
}
