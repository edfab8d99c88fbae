import { state } from '../../kernel/state'
import type { ChatMessage } from '../../threads/message'
import type { Thread } from '../../threads/thread'
import { COOP_COLORS, coopIsActive, coopSelf, coopSelfIdProvavel, isOnThread } from './session'

/** What is only for its person, wherever it was made: what a base learnt, and the program's notices. */
export const isPrivate = ({ isWorkspaceNotice, isCofreBlock, isAnalysis, analysis }: ChatMessage) =>
  !!(isWorkspaceNotice || isCofreBlock || ((isAnalysis || analysis) && analysis?.scope !== 'chat'))

/** Whether a room's people know a message. Older threads only say who spoke in a room. */
export const isKnown = (room: string | undefined, { coopRoom, coopAuthor, coopReplyTo }: ChatMessage) =>
  coopRoom ? coopRoom === room : !!(coopAuthor || coopReplyTo)

/** A message as a room knows it: what its person has made of it alone since then is theirs. */
export const asKnown = (room: string | undefined, message: ChatMessage) =>
  [message, ...(message.earlier ?? [])].find(one => isKnown(room, one))

/**
 * What of a thread belongs to a room: what bears its mark, given when it was said there or brought there. Its people know that,
 * and so does the model whose answer they read; nothing else decides it. What is hidden is so in each version.
 */
export const known = (room: string | undefined, messages: ChatMessage[]) =>
  messages.flatMap(message => {
    const one = asKnown(room, message)
    return one && message.inactive ? { ...one, inactive: true } : (one ?? [])
  })

/** Whether a message is its person's own in a thread that a room knows. Of what an older thread brought there, nobody can tell. */
export const isOwn = ({ coopRoom, coopGuest, messages }: Thread, message: ChatMessage) =>
  !!coopRoom && !message.greeting && !isKnown(coopRoom, message) && (!!coopGuest || messages.some(one => one.coopRoom))

/** The room that took what was last asked in a thread: it hears the answer, whatever happens to the session meanwhile. */
const asked = new WeakMap<Thread, string | null>()

export const askIn = (thread: Thread, room: string | null) => void asked.set(thread, room)

/** The room that hears what is said in a thread now; null for none, and an empty text for one on this page alone. */
export const roomOf = (thread: Thread | null): string | null => {
  if (thread && state.answering === thread) return asked.get(thread) ?? null
  const { coopSession: session } = state
  if (!isOnThread(session) || session.thread !== thread || session.isOver) return null
  return session.simulated ? '' : (session.room?.code ?? null)
}

/** Whether a room runs on a thread, or is about to. */
export const isInRoom = (thread: Thread) => coopIsActive(thread) && !state.coopSession?.simulated

/** What a message says of its room. */
const FIELDS = [
  'coopRoom',
  'coopAuthor',
  'coopName',
  'coopColor',
  'coopAvatar',
  'coopReplyTo',
  'coopReplyColor',
] as const

/** Says whose a message is when it is said: the room's that hears it, or its person's own. */
export const coopTagOutgoing = (thread: Thread, message: ChatMessage, room = roomOf(thread)) => {
  for (const field of FIELDS) delete message[field]
  if (room === null || isPrivate(message)) return
  const { name = state.currentUser?.name ?? '', color = COOP_COLORS[0], avatar = null } = coopSelf() ?? {}
  const self = coopSelfIdProvavel() ?? ''
  if (room) message.coopRoom = room
  if (message.role === 'user') {
    Object.assign(message, { coopAuthor: self, coopName: name, coopColor: color, coopAvatar: avatar })
  } else Object.assign(message, { coopReplyTo: self, coopReplyColor: color })
}
