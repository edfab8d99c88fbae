import type { DataSnapshot } from 'firebase/database'
import { listsOf } from '../../chat/message-lists'
import { announce } from '../../kernel/announce'
import { t } from '../../kernel/language'
import { services } from '../../kernel/services'
import { state } from '../../kernel/state'
import { changeTimeOf } from '../../threads/changes'
import { type ChatMessage, failureOf, isPrompt, replaceFields } from '../../threads/message'
import { updateIndexes } from '../../threads/message-indexes'
import { saveThread } from '../../threads/store'
import type { Thread } from '../../threads/thread'
import { versionInRoom } from './message-rooms'
import type { Room } from './room'
import { fromRoomMessage, type RoomMessage, textForRoom } from './room-message'
import { type CoopSession, coopIsHost } from './session'

/**
 * Where a message stands in the room: by the time at which the service received it, and within one write by its key. An answer
 * stands below its prompt (`after`), however late it comes.
 */
interface MessagePosition {
  key: string
  ts: number
  after?: string
}

/** Place, text and generated picture of each message in the running session's room, by `mid`. */
export const roomPositions = new Map<string, MessagePosition & { text: string; picture?: string | null }>()

const positionOf = ({ key, ts, after }: MessagePosition) => {
  const prompt = roomPositions.get(after ?? '')
  return prompt ? { ts: prompt.ts, key: `${prompt.key} ${key}` } : { key, ts }
}

const byArrival = (one: MessagePosition, other: MessagePosition) =>
  one.ts - other.ts || (one.key === other.key ? 0 : one.key < other.key ? -1 : 1)

/**
 * Sorts a thread's messages as its room has them, and returns whether any moved. A message that the room lacks stays below the
 * one that it followed. If it is a prompt, late answers to the room's prompt before it also stay above it.
 */
const sortMessages = (thread: Thread) => {
  const { messages } = thread
  let last: MessagePosition = { key: '', ts: 0 }
  const positions = messages.map(message => {
    const position = roomPositions.get(message.mid)
    if (position) last = positionOf(position)
    // "~" sorts after every character that a key can have.
    else if (isPrompt(message)) last = { ...last, key: `${last.key.split(' ')[0]} ~` }
    return last
  })
  const oldIndexes = [...messages.keys()].sort((one, other) => byArrival(positions[one], positions[other]))
  if (oldIndexes.every((at, n) => at === n)) return false
  const newIndexes = new Map(oldIndexes.map((at, n) => [at, n]))
  for (const [n, message] of oldIndexes.map(at => messages[at]).entries()) messages[n] = message
  updateIndexes(thread, at => newIndexes.get(at) ?? at)
  return true
}

/** Sorts a thread's messages as its room has them, and saves the thread if any moved. */
export const sortAndSave = (thread: Thread) => {
  if (sortMessages(thread)) void saveThread(thread)
}

type ReceivedMessage = [place: MessagePosition, sent: RoomMessage]

/**
 * Whether the room's version replaces the one here: it is a newer answer for the same person, or the one here has no text, as an
 * older version of the program stored hidden messages.
 */
const isOutdated = (existing: ChatMessage, { coopAuthor, changedTs = 0 }: RoomMessage, selfId: string) =>
  !existing.isStreaming &&
  coopAuthor !== selfId &&
  (!textForRoom(existing) ||
    (existing.role === 'ai' &&
      coopAuthor === (existing.coopReplyTo ?? existing.coopAuthor) &&
      changedTs > changeTimeOf(existing)))

/**
 * Adds messages from the room to the session's thread. A message that the thread has already stays, unless it is outdated. Where
 * this person has their own version of one, the room's version goes to `earlier`.
 */
const mergeReceived = (session: CoopSession, arrived: ReceivedMessage[], isLive: boolean) => {
  const { thread, selfId, room } = session
  const byMid = new Map(thread.messages.map(message => [message.mid, message]))
  let changed = false
  let answer: ChatMessage | undefined
  for (const [position, sent] of arrived.sort(([one], [other]) => byArrival(one, other))) {
    const message = fromRoomMessage(position.key, sent, session)
    if (!message) continue
    const { mid } = message
    const previous = roomPositions.get(mid)
    const earliest =
      previous && previous.key !== position.key && byArrival(previous, position) < 0 ? previous : position
    // Two people may send the same message, or somebody reuses the `mid` of another one: the first with a text counts.
    if (earliest === previous && previous.text) continue
    roomPositions.set(mid, {
      ...earliest,
      text: sent.content || previous?.text || '',
      picture: sent.content ? sent.genImageUrl : previous?.picture,
    })
    if (!sent.content) continue
    const existing = byMid.get(mid)
    const roomVersion = existing && versionInRoom(room?.code, existing)
    if (roomVersion) {
      if (!isOutdated(roomVersion, sent, selfId)) continue
      const { inactive, earlier } = roomVersion
      replaceFields(roomVersion, { ...message, ...(inactive && { inactive }), ...(earlier && { earlier }) })
    } else if (existing) {
      // Threads from an older version of the program don't mark which messages the room has.
      if (textForRoom(existing) === sent.content) existing.coopRoom = message.coopRoom
      else existing.earlier = [...(existing.earlier ?? []), message]
    } else if (thread.removed?.[mid]) continue
    else {
      byMid.set(mid, message)
      thread.messages.push(message)
    }
    changed = true
    if (message.role === 'ai') answer = message
  }
  if (answer && isLive && listsOf(thread).length) announce(failureOf(answer) || t('A resposta está pronta.'))
  if (sortMessages(thread) || changed) void saveThread(thread)
  // Only the host's window names the room's thread, also after answers to others.
  if (answer && isLive && coopIsHost()) void services.naming?.maybeUpdateThreadDescription(thread)
}

/** Adds the room's messages to the session's thread as they arrive. */
export const followMessages = (session: CoopSession, { live, at, onEnd }: Room) => {
  roomPositions.clear()
  let arrived: ReceivedMessage[] = []
  let isFirstBatch = true
  const receive = (child: DataSnapshot) => {
    // Messages that arrive together are added together: one save and one redraw.
    if (!arrived.length) {
      queueMicrotask(() => {
        const batch = arrived
        arrived = []
        if (state.coopSession === session) mergeReceived(session, batch, !isFirstBatch)
        isFirstBatch = false
      })
    }
    const sent: RoomMessage = child.val()
    arrived.push([{ key: child.key!, ts: sent.ts ?? 0, after: sent.after }, sent])
  }
  // The time of a message from this window is an estimate at first; a change event brings the service's time.
  onEnd.push(live.onChildAdded(at('messages'), receive), live.onChildChanged(at('messages'), receive))
}
