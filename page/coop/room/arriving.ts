import type { DataSnapshot } from 'firebase/database'
import { listsOf } from '../../chat/shown'
import { announce } from '../../kernel/announce'
import { t } from '../../kernel/language'
import { services } from '../../kernel/services'
import { state } from '../../kernel/state'
import { clockOf } from '../../threads/changes'
import { type ChatMessage, failureOf, replaceFields } from '../../threads/message'
import { movePlaces } from '../../threads/places'
import { saveThread } from '../../threads/store'
import type { Thread } from '../../threads/thread'
import { asKnown } from './marks'
import { contentOf, type RoomMessage, received } from './record'
import type { Room } from './room'
import { type CoopSession, coopIsHost } from './session'

/**
 * Where a message stands in the room: by the time at which the service received it, and within one write by its key. An answer
 * stands below its prompt (`after`), however late it comes.
 */
interface Place {
  key: string
  ts: number
  after?: string
}

/** Place and text of each message in the running session's room, by `mid`. */
export const places = new Map<string, Place & { text: string }>()

const standing = ({ key, ts, after }: Place) => {
  const asked = places.get(after ?? '')
  return asked ? { ts: asked.ts, key: `${asked.key} ${key}` } : { key, ts }
}

const byArrival = (one: Place, other: Place) =>
  one.ts - other.ts || (one.key === other.key ? 0 : one.key < other.key ? -1 : 1)

/**
 * Sorts a thread's messages as its room has them, and returns whether any moved. A message that the room lacks stays below the
 * one that it followed; if it is a prompt, also below all answers to that one.
 */
const inOrder = (thread: Thread) => {
  const { messages } = thread
  let last: Place = { key: '', ts: 0 }
  const stands = messages.map(({ mid, role, isWorkspaceContext }) => {
    const place = places.get(mid)
    if (place) last = standing(place)
    // "~" sorts after every character that a key can have.
    else if (role === 'user' && !isWorkspaceContext) last = { ...last, key: `${last.key.split(' ')[0]} ~` }
    return last
  })
  const from = [...messages.keys()].sort((one, other) => byArrival(stands[one], stands[other]))
  if (from.every((at, n) => at === n)) return false
  const now = new Map(from.map((at, n) => [at, n]))
  for (const [n, message] of from.map(at => messages[at]).entries()) messages[n] = message
  movePlaces(thread, at => now.get(at) ?? at)
  return true
}

/** Sorts a thread's messages as its room has them, and saves the thread if any moved. */
export const bringInOrder = (thread: Thread) => {
  if (inOrder(thread)) void saveThread(thread)
}

type Arrived = [place: Place, sent: RoomMessage]

/**
 * Whether the room's version replaces the one here: it is a newer answer for the same person, or the one here has no text, as an
 * older version of the program stored hidden messages.
 */
const isOutdated = (held: ChatMessage, { coopAuthor, changedTs = 0 }: RoomMessage, selfId: string) =>
  !held.isStreaming &&
  coopAuthor !== selfId &&
  (!contentOf(held) ||
    (held.role === 'ai' && coopAuthor === (held.coopReplyTo ?? held.coopAuthor) && changedTs > clockOf(held)))

/**
 * Adds messages from the room to the session's thread. A message that the thread has already stays, unless it is outdated. Where
 * this person has their own version of one, the room's version goes to `earlier`.
 */
const takeIn = (session: CoopSession, arrived: Arrived[], isNews: boolean) => {
  const { thread, selfId, room } = session
  const here = new Map(thread.messages.map(message => [message.mid, message]))
  let changed = false
  let answer: ChatMessage | undefined
  for (const [place, sent] of arrived.sort(([one], [other]) => byArrival(one, other))) {
    const message = received(place.key, sent, session)
    if (!message) continue
    const { mid } = message
    const last = places.get(mid)
    const first = last && last.key !== place.key && byArrival(last, place) < 0 ? last : place
    // Two people may send the same message, or somebody reuses the `mid` of another one: the first with a text counts.
    if (first === last && last.text) continue
    places.set(mid, { ...first, text: sent.content || last?.text || '' })
    if (!sent.content) continue
    const held = here.get(mid)
    const ours = held && asKnown(room?.code, held)
    if (ours) {
      if (!isOutdated(ours, sent, selfId)) continue
      const { inactive, earlier } = ours
      replaceFields(ours, { ...message, ...(inactive && { inactive }), ...(earlier && { earlier }) })
    } else if (held) {
      // Threads from an older version of the program don't mark which messages the room has.
      if (contentOf(held) === sent.content) held.coopRoom = message.coopRoom
      else held.earlier = [...(held.earlier ?? []), message]
    } else if (thread.removed?.[mid]) continue
    else {
      here.set(mid, message)
      thread.messages.push(message)
    }
    changed = true
    if (message.role === 'ai') answer = message
  }
  if (answer && isNews && listsOf(thread).length) announce(failureOf(answer) || t('A resposta está pronta.'))
  if (inOrder(thread) || changed) void saveThread(thread)
  // Only the host's window names the room's thread, also after answers to others.
  if (answer && isNews && coopIsHost()) void services.naming?.maybeUpdateThreadDescription(thread)
}

/** Adds the room's messages to the session's thread as they arrive. */
export const followMessages = (session: CoopSession, { live, at, onEnd }: Room) => {
  places.clear()
  let arrived: Arrived[] = []
  let isFirst = true
  const take = (child: DataSnapshot) => {
    // Messages that arrive together are added together: one save and one redraw.
    if (!arrived.length) {
      queueMicrotask(() => {
        const all = arrived
        arrived = []
        if (state.coopSession === session) takeIn(session, all, !isFirst)
        isFirst = false
      })
    }
    const sent: RoomMessage = child.val()
    arrived.push([{ key: child.key!, ts: sent.ts ?? 0, after: sent.after }, sent])
  }
  // The time of a message from this window is an estimate at first; a change event brings the service's time.
  onEnd.push(live.onChildAdded(at('messages'), take), live.onChildChanged(at('messages'), take))
}
