import { saidIn } from '../../chat/transcript'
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
 * and so does the model whose answer they read; nothing else decides it.
 */
export const known = (room: string | undefined, messages: ChatMessage[]) =>
  messages.flatMap(message => (!message.inactive && asKnown(room, message)) || [])

/** Whether a message is its person's own in a thread that a room knows. Older threads don't tell that of their messages. */
export const isOwn = ({ coopRoom, messages }: Thread, message: ChatMessage) =>
  !!coopRoom && !message.greeting && !isKnown(coopRoom, message) && messages.some(one => one.coopRoom)

/** The room that took what this window is asking: it hears the answer, whatever happens to the session meanwhile. */
let asked: string | null = null

export const askIn = (room: string | null) => {
  asked = room
}

/** The room that hears what is said in a thread now; null for none, and an empty text for one on this page alone. */
export const roomOf = (thread: Thread | null): string | null => {
  if (thread && state.answering === thread) return asked
  const { coopSession: session } = state
  if (!isOnThread(session) || session.thread !== thread || session.isOver) return null
  return session.simulated ? '' : (session.room?.code ?? null)
}

/** Whether a room runs on a thread, or is about to. */
export const isInRoom = (thread: Thread) => coopIsActive(thread) && !state.coopSession?.simulated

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
export const mark = (thread: Thread, message: ChatMessage, room = roomOf(thread)) => {
  for (const field of FIELDS) delete message[field]
  if (room === null || isPrivate(message)) return
  const { name = state.currentUser?.name ?? '', color = COOP_COLORS[0], avatar = null } = coopSelf() ?? {}
  const self = coopSelfIdProvavel() ?? ''
  if (room) message.coopRoom = room
  if (message.role === 'user') {
    Object.assign(message, { coopAuthor: self, coopName: name, coopColor: color, coopAvatar: avatar })
  } else Object.assign(message, { coopReplyTo: self, coopReplyColor: color })
}

/**
 * Brings what a thread said until now into a room that opens on it; `all`: also what its person has said alone, of which it
 * answers what a room didn't know.
 */
export const bringIn = (thread: Thread, room: string, all: boolean) => {
  const shown: ChatMessage[] = []
  for (const message of thread.messages) {
    const heard = thread.coopRoom ? asKnown(thread.coopRoom, message) : message
    if (all && heard !== message) {
      mark(thread, message, room)
      shown.push(message)
    } else if (heard && !isPrivate(heard)) heard.coopRoom = room
  }
  const { autoResumo: summary, coopResumo } = thread
  const isTold = saidIn(thread)
    .slice(0, summary?.ate)
    .every(message => isKnown(room, message))
  if (summary?.ate && !summary.manual && !summary.written && isTold) thread.coopResumo = coopResumo ?? { ...summary }
  // What is being answered was asked for all of them then.
  const prompt = thread.messages.findLast(({ role }) => role === 'user')
  if (state.answering === thread && prompt && isKnown(room, prompt)) askIn(room)
  return shown
}
