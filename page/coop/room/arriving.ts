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
 * All read the messages in the order in which the service got them, and a late answer with what it was asked. Those of one write
 * have keys in their order.
 */
interface Place {
  key: string
  ts: number
  after?: string
}

/** Where the messages of the running session stand in its room, by their `mid`, and what they say there. */
export const places = new Map<string, Place & { text: string }>()

const standing = ({ key, ts, after }: Place) => {
  const asked = places.get(after ?? '')
  return asked ? { ts: asked.ts, key: `${asked.key} ${key}` } : { key, ts }
}

const byArrival = (one: Place, other: Place) =>
  one.ts - other.ts || (one.key === other.key ? 0 : one.key < other.key ? -1 : 1)

/**
 * Brings the room's messages into the order that they have there, and answers whether they had another. What its person has alone
 * stays behind what it followed, and what they asked alone behind all answers to that.
 */
const inOrder = (thread: Thread) => {
  const { messages } = thread
  let last: Place = { key: '', ts: 0 }
  const stands = messages.map(({ mid, role, isWorkspaceContext }) => {
    const place = places.get(mid)
    if (place) last = standing(place)
    // No key has a "~", which sorts behind all that they have.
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

/** The same, and saves the thread if that changed it. */
export const bringInOrder = (thread: Thread) => {
  if (inOrder(thread)) void saveThread(thread)
}

type Arrived = [place: Place, sent: RoomMessage]

/**
 * Whether somebody else has said more since: whoever had asked for this answer had the model answer anew, or what an older program
 * took for empty is no longer hidden.
 */
const isOutdated = (held: ChatMessage, { coopAuthor, changedTs = 0 }: RoomMessage, selfId: string) =>
  !held.isStreaming &&
  coopAuthor !== selfId &&
  (!contentOf(held) ||
    (held.role === 'ai' && coopAuthor === (held.coopReplyTo ?? held.coopAuthor) && changedTs > clockOf(held)))

/**
 * Puts what has arrived into the session's thread, whatever is open. What it holds already stays, unless it is outdated, and so
 * does what its person has made of it alone: the room's version then lies beneath.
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
    // Two may have brought the same one, or somebody passes theirs off as another: the first one that says something stands.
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
      // A thread of the version before doesn't know yet what the room has of it.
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
  // The room's title is its host's, who may only read.
  if (answer && isNews && coopIsHost()) void services.naming?.maybeUpdateThreadDescription(thread)
}

/** Follows the room's messages into the session's thread. */
export const followMessages = (session: CoopSession, { live, at, onEnd }: Room) => {
  places.clear()
  let arrived: Arrived[] = []
  let isFirst = true
  const take = (child: DataSnapshot) => {
    // A burst of them comes in one go, and is one save and one redraw.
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
  // The time of this window's own ones is a guess until the service has them.
  onEnd.push(live.onChildAdded(at('messages'), take), live.onChildChanged(at('messages'), take))
}
