import { state } from '../../kernel/state'
import type { ChatMessage } from '../../threads/message'
import type { Thread } from '../../threads/thread'
import { COOP_COLORS, coopIsActive, coopSelf, coopSelfIdProvavel, isOnThread } from './session'

/** Whether a message never goes to a room: analyses for the knowledge base, and the program's notices. */
export const isPrivate = ({ isWorkspaceNotice, isCofreBlock, isAnalysis, analysis }: ChatMessage) =>
  !!(isWorkspaceNotice || isCofreBlock || ((isAnalysis || analysis) && analysis?.scope !== 'chat'))

/** Whether a room has a message. In older threads, only the author's fields tell that it was said in a room. */
export const isMessageInRoom = (room: string | undefined, { coopRoom, coopAuthor, coopReplyTo }: ChatMessage) =>
  coopRoom ? coopRoom === room : !!(coopAuthor || coopReplyTo)

/** The version of a message that a room has. A later version may be this person's alone. */
export const versionInRoom = (room: string | undefined, message: ChatMessage) =>
  [message, ...(message.earlier ?? [])].find(one => isMessageInRoom(room, one))

/**
 * The messages that a room has, as it has them. Only their marks decide that, which are set when a message is said in the room or
 * sent there. A model whose answer goes to the room reads these messages and no others. Hiding a message hides all its versions.
 */
export const messagesInRoom = (room: string | undefined, messages: ChatMessage[]) =>
  messages.flatMap(message => {
    const version = versionInRoom(room, message)
    return version && message.inactive ? { ...version, inactive: true } : (version ?? [])
  })

/** Whether a message of a shared thread is only this person's. False in older threads of their own, which don't record it. */
export const isUnshared = ({ coopRoom, coopGuest, messages }: Thread, message: ChatMessage) =>
  !!coopRoom &&
  !message.greeting &&
  !isMessageInRoom(coopRoom, message) &&
  (!!coopGuest || messages.some(one => one.coopRoom))

/** The room that got a thread's last prompt. It also gets the answer, whatever happens to the session meanwhile. */
const promptRooms = new WeakMap<Thread, string | null>()

export const setPromptRoom = (thread: Thread, room: string | null) => void promptRooms.set(thread, room)

/** The code of the room that gets a thread's new messages; null for none, and '' in a simulated session. */
export const roomOf = (thread: Thread | null): string | null => {
  if (thread && state.answering === thread) return promptRooms.get(thread) ?? null
  const { coopSession: session } = state
  if (!isOnThread(session) || session.thread !== thread || session.isOver) return null
  return session.simulated ? '' : (session.room?.code ?? null)
}

/** Whether people work on a thread in a room, or are about to. */
export const isInRoom = (thread: Thread) => coopIsActive(thread) && !state.coopSession?.simulated

/** The fields of a message that tell which room has it, and who said it there. */
const ROOM_FIELDS = [
  'coopRoom',
  'coopAuthor',
  'coopName',
  'coopColor',
  'coopAvatar',
  'coopReplyTo',
  'coopReplyColor',
] as const

/** Marks a new message with its room, and with this person as author or addressee. Without a room, removes such marks. */
export const coopTagOutgoing = (thread: Thread, message: ChatMessage, room = roomOf(thread)) => {
  for (const field of ROOM_FIELDS) delete message[field]
  if (room === null || isPrivate(message)) return
  const { name = state.currentUser?.name ?? '', color = COOP_COLORS[0], avatar = null } = coopSelf() ?? {}
  const self = coopSelfIdProvavel() ?? ''
  if (room) message.coopRoom = room
  if (message.role === 'user') {
    Object.assign(message, { coopAuthor: self, coopName: name, coopColor: color, coopAvatar: avatar })
  } else Object.assign(message, { coopReplyTo: self, coopReplyColor: color })
}
