import { absent, printOf } from '../../common/print'
import { now } from '../kernel/clock'
import { type ChatMessage, newMessage } from './message'
import { isVault, type Thread } from './thread'

/** These have rules of their own, or belong to this device's copy alone. */
const APART = new Set(['id', 'bornId', 'syncId', 'messages', 'removed', 'updatedTs', 'sentTs', 'unsent'])

/** The fields of two copies for which simply one of both values stands. */
export const plainFields = (one: Partial<Thread>, other: Partial<Thread>) =>
  [...new Set([...Object.keys(one), ...Object.keys(other)])].filter(field => !APART.has(field))

/** A message's clock: of two versions the later one stands. */
export const clockOf = ({ changedTs, ts }: ChatMessage) => changedTs ?? ts ?? 0

/** Whether two values are the same once stored: what is absent and what is null are, and so are maps in any order. */
export const same = (one: unknown, other: unknown): boolean => {
  if (one === other || (absent(one) && absent(other))) return true
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false
  if (Array.isArray(one) !== Array.isArray(other)) return false
  const [a, b] = [one, other] as Record<string, unknown>[]
  return Object.keys(a).every(key => same(a[key], b[key])) && Object.keys(b).every(key => key in a || absent(b[key]))
}

/** The fields that differ from those of an earlier copy, with the prints of what they held there. */
export const changedFields = (thread: Partial<Thread>, before: Partial<Thread>): Record<string, string> => {
  const changed = plainFields(thread, before).filter(field => !same(thread[field], before[field]))
  return Object.fromEntries(changed.map(field => [field, printOf(before[field])]))
}

export const hiddenClockOf = ({ inactiveTs = 0 }: ChatMessage) => inactiveTs

const saysSame = (one: ChatMessage, other: ChatMessage) =>
  same({ ...one, inactive: null, inactiveTs: null }, { ...other, inactive: null, inactiveTs: null })

/** A version that differs is later than the one it comes from, even on a device whose clock is slow. */
const stampWords = (message: ChatMessage, was: ChatMessage) => {
  if (!saysSame(message, was)) message.changedTs = Math.max(now(), clockOf(was) + 1)
}
const stampHiding = (message: ChatMessage, was: ChatMessage) => {
  if (!same(message.inactive, was.inactive)) message.inactiveTs = Math.max(now(), hiddenClockOf(was) + 1)
}

/** Stamps what this window changed in a thread before it is joined with what another one stored meanwhile. */
export const stampChanges = (thread: Thread, stored: Thread) => {
  const old = new Map(stored.messages.map(message => [message.mid, message]))
  for (const message of thread.messages) {
    const was = old.get(message.mid)
    if (!was) continue
    // What the other window changed has a later clock.
    if (clockOf(message) === clockOf(was)) stampWords(message, was)
    if (hiddenClockOf(message) === hiddenClockOf(was)) stampHiding(message, was)
  }
}

/**
 * Compares a thread with how this window last stored it, and notes what was changed: the clock of each message, an entry
 * for each message that was taken out, and what the cloud has yet to hear. So whoever changes a thread only has to save.
 */
export const noteChanges = (thread: Thread, before: Thread) => {
  const old = new Map(before.messages.map(message => [message.mid, message]))
  const present = new Set<string>()
  const messages = new Set(thread.unsent?.messages)
  for (const message of thread.messages) {
    // Two messages with one identity would be joined into one.
    if (!message.mid || present.has(message.mid)) message.mid = newMessage({ role: message.role }).mid
    present.add(message.mid)
    const was = old.get(message.mid)
    if (was && !message.isStreaming && same(message, was)) continue
    messages.add(message.mid)
    if (!was) continue
    if (clockOf(message) <= clockOf(was)) stampWords(message, was)
    if (hiddenClockOf(message) <= hiddenClockOf(was)) stampHiding(message, was)
  }
  for (const message of before.messages) {
    if (present.has(message.mid) || (thread.removed?.[message.mid] ?? -1) >= clockOf(message)) continue
    thread.removed = { ...thread.removed, [message.mid]: Math.max(now(), clockOf(message)) }
    thread.unsent ??= {}
  }
  const fields = { ...changedFields(thread, before), ...thread.unsent?.fields }
  const apart = thread.unsent?.apart || isVault(thread)
  if (!thread.unsent && !messages.size && !Object.keys(fields).length) return
  const isKnown = thread.sentTs || thread.unsent?.fields
  // A thread that the cloud never had goes up whole, and a Vault thread not at all.
  thread.unsent = isKnown && !apart ? { messages: [...messages], fields } : apart ? { apart } : {}
}
