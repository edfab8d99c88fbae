import type { DataSnapshot } from 'firebase/database'
import { promptFollowers } from '../../chat/send'
import { wordsOf } from '../../chat/transcript'
import { now } from '../../kernel/clock'
import { redraw } from '../../kernel/markup'
import { coopSafeColor, coopSafeUrl } from '../../kernel/person'
import { state } from '../../kernel/state'
import { estruturaDeDados, planOf, setPlan } from '../../structure/plan'
import { clockOf } from '../../threads/changes'
import { type ChatMessage, hasFailed, newMessage, replaceFields } from '../../threads/message'
import { movePlaces } from '../../threads/places'
import { saveThread } from '../../threads/store'
import type { Thread } from '../../threads/thread'
import { cardInRoom, coopEstruturaToDb } from './plans'
import { type Room, soon } from './room'
import {
  COOP_COLORS,
  type CoopSession,
  coopIsHost,
  coopParticipant,
  coopSelf,
  coopThreadPodeSerCompartilhada,
  sessionParts,
} from './session'
import { coopPublishTyping } from './typing'

/** A message as the room keeps it. */
interface RoomMessage {
  role?: string
  content?: string
  /** The message's identity in everybody's thread. Older programs write none. */
  mid?: string
  /** Who brought it. The room makes sure of that; their name and face are those in its list of people. */
  coopAuthor?: string
  coopName?: string
  coopColor?: string
  coopAvatar?: string | null
  /** Somebody else's words from before, which only the host brings: the name and the face are those that it says. */
  quoted?: true
  coopReplyTo?: string
  coopReplyColor?: string
  /** Why an answer isn't whole. */
  failure?: string | null
  /** A plan's card in the room, with what it says now. */
  estruturaKey?: string
  estruturaOwner?: unknown
  estruturaSnapshot?: unknown
  /** When the service got it, and when a new answer came in its place. */
  ts?: number
  changedTs?: number
}

/** All read the messages in the order in which the service got them. Those of one write have keys in their order. */
interface Place {
  key: string
  ts: number
}
const byPlace = (one: Place, other: Place) =>
  one.ts - other.ts || (one.key === other.key ? 0 : one.key < other.key ? -1 : 1)

const LONGEST = 20_000

/** Where the messages of the running session stand in its room, by their `mid`. */
let places = new Map<string, Place>()

const text = (value: unknown, longest: number) => (typeof value === 'string' ? value.slice(0, longest) : '')

/** Names the person of this window as the author. */
export const coopTagOutgoing = (message: ChatMessage, session = state.coopSession!) => {
  const { name = '', color = '', avatar = null } = coopSelf() ?? {}
  return Object.assign(message, { coopAuthor: session.selfId, coopName: name, coopColor: color, coopAvatar: avatar })
}

/** What people can read of a message, with the names of the files that went with it. */
const readable = (message: ChatMessage) => {
  const files = message.attachedFiles ?? (message.fileRef ? [message.fileRef] : [])
  return [...files.map(({ name }) => `📎 ${name}`), wordsOf(message)].filter(Boolean).join('\n')
}

const keep = (thread: Thread) => {
  void saveThread(thread)
  redraw()
}

/** Cards of tools, hidden messages and notices stay where they are. */
const isShared = (message: ChatMessage) =>
  ['user', 'ai'].includes(message.role) &&
  !message.inactive &&
  !message.greeting &&
  !message.isStreaming &&
  !message.isCofreBlock &&
  !message.isWorkspaceContext &&
  !hasFailed(message) &&
  /\S/.test(readable(message))

const recordOf = (message: ChatMessage, { selfId, room }: CoopSession): RoomMessage & { isHtml: boolean } => {
  const { name = '', color = '', avatar = null } = coopSelf() ?? {}
  const { role, mid, coopAuthor, coopName, coopColor, coopAvatar, coopReplyTo, coopReplyColor, failure } = message
  const isQuoted = coopIsHost() && !!coopName && (coopAuthor !== selfId || coopName !== name)
  return {
    role,
    mid,
    content: readable(message).slice(0, LONGEST),
    isHtml: false,
    coopAuthor: selfId,
    ...(isQuoted
      ? { quoted: true, coopName, coopColor: coopColor ?? '', coopAvatar: coopSafeUrl(coopAvatar) }
      : { coopName: name, coopColor: color, coopAvatar: avatar }),
    ...(coopReplyTo && coopReplyColor && { coopReplyTo, coopReplyColor }),
    ...(failure && { failure: failure.slice(0, 500) }),
    ts: room!.live.serverTimestamp() as unknown as number,
  }
}

/** So many at a time, since a write is limited. */
const AT_ONCE = 100

/** Puts messages of the session's thread into its room. Those that are there already stay as they are. */
export const publishMessages = async (session: CoopSession, messages: ChatMessage[]) => {
  const { room, thread } = session
  if (!room || room.ended || !(thread.coopGuest || coopThreadPodeSerCompartilhada(thread))) return
  const { live, at } = room
  const fresh = messages.filter(message => isShared(message) && !places.has(message.mid))
  for (let first = 0; first < fresh.length && !room.ended; first += AT_ONCE) {
    const records: Record<string, object> = {}
    for (const message of fresh.slice(first, first + AT_ONCE)) {
      const key = live.push(at('messages')).key!
      places.set(message.mid, { key, ts: now() })
      records[`messages/${key}`] = recordOf(message, session)
      if (!message.estrutura) continue
      // Whoever asked for it in a room may run it.
      const card = coopEstruturaToDb(planOf(message), session)
      setPlan(message, { ...planOf(message), owner: card.owner, ownerName: card.ownerName })
      message.estruturaKey ??= live.push(at('estruturas')).key!
      records[`estruturas/${message.estruturaKey}`] = card
      const { estruturaKey } = message
      Object.assign(records[`messages/${key}`], {
        estruturaKey,
        estruturaOwner: card.owner,
        estruturaSnapshot: card,
      })
    }
    await live.update(at(), records).catch(error => console.warn('[coop] publish msg falhou:', error.message))
  }
  if (inOrder(thread)) keep(thread)
}

/** Says something of this person's in the session that runs on a thread, if one does. */
export const coopSay = (thread: Thread, message: ChatMessage) => {
  const { coopSession } = state
  if (coopSession?.thread !== thread) return
  coopPublishTyping('')
  void publishMessages(coopSession, [coopTagOutgoing(message, coopSession)])
}

promptFollowers.add({ name: 'coop', order: 10, follow: ({ thread, message }) => coopSay(thread, message) })

/** Whether this window brings the whole conversation: it is the host's own thread that the room works on. */
export const leadsThread = ({ thread }: CoopSession) => coopIsHost() && !thread.coopGuest

/** What this person said in the session, and what it was answered. */
const ownIn = ({ thread, selfId }: CoopSession) =>
  thread.messages.filter(({ coopAuthor, coopReplyTo }) => coopAuthor === selfId || coopReplyTo === selfId)

/**
 * Brings what the room lacks: the host what the conversation already held, and everybody what a lost connection or a closed
 * window kept from it. What a joiner wrote alone in their copy stays theirs, also once they lead the room.
 */
export const bring = (session: CoopSession) =>
  publishMessages(session, leadsThread(session) ? session.thread.messages : ownIn(session))

/** Everybody gets the new answer in the place of the old one. */
const bringAnew = (session: CoopSession, message: ChatMessage, key: string) => {
  const { live, at } = session.room!
  const { ts, ...record } = recordOf(message, session)
  live
    .update(at(`messages/${key}`), { failure: null, ...record, changedTs: ts })
    .catch(error => console.warn('[coop] publish msg falhou:', error.message))
}

/** Brings what came of asking in the room. `before` is what its thread said until then. */
export const bringAnswers = (session: CoopSession, before: Map<string, string | undefined>) => {
  const { thread, selfId, room } = session
  for (const message of thread.messages) {
    const { mid, role, content } = message
    const place = places.get(mid)
    if (place) {
      const isNew = role === 'ai' && !message.estrutura && before.has(mid) && before.get(mid) !== content
      if (isNew && room && !room.ended) bringAnew(session, message, place.key)
    } else if (!before.has(mid) && isShared(message)) {
      if (role === 'user') coopTagOutgoing(message, session)
      else if (!message.coopReplyTo) {
        Object.assign(message, { coopReplyTo: selfId, coopReplyColor: coopSelf()?.color || COOP_COLORS[0] })
      }
    }
  }
  void bring(session)
}

/** Whose words these are, as the others know them. */
const speaker = ({ quoted, coopAuthor, coopName, coopColor, coopAvatar }: RoomMessage) => {
  const { name, color, avatar } = quoted
    ? { name: text(coopName, 120), color: coopSafeColor(coopColor), avatar: coopSafeUrl(coopAvatar) }
    : { name: '', color: '', avatar: null, ...coopParticipant(coopAuthor) }
  // Without a colour they would look like the reader's own.
  return { coopName: name, coopColor: color || COOP_COLORS[0], coopAvatar: avatar }
}

/** A message of somebody else, or of this person from another device. Only people and models speak in a room. */
const received = (key: string, sent: RoomMessage, selfId: string): ChatMessage | null => {
  const { role = 'user', coopAuthor, ts, changedTs } = sent
  if ((role !== 'user' && role !== 'ai') || typeof ts !== 'number') return null
  const mid = /^[\w-]{1,64}$/.test(text(sent.mid, 65)) ? sent.mid! : key
  // An older program of the same person wrote it, and nobody can tell whether it is here.
  if (coopAuthor === selfId && mid === key) return null
  const replyColor = coopSafeColor(sent.coopReplyColor)
  const failure = text(sent.failure, 500)
  const message: ChatMessage = {
    ...newMessage({ role, content: text(sent.content, LONGEST) }),
    mid,
    ts,
    ...(typeof changedTs === 'number' && { changedTs }),
    coopAuthor: text(coopAuthor, 140),
    ...speaker(sent),
    ...(replyColor && { coopReplyTo: text(sent.coopReplyTo, 140), coopReplyColor: replyColor }),
    ...(failure && { failure }),
    // This person's own message is whole where they wrote it: that version stands.
    ...(coopAuthor === selfId ? { changedTs: 0 } : { remote: true }),
  }
  const card = text(sent.estruturaKey, 64)
  if (card) {
    Object.assign(message, { estruturaKey: card, isHtml: true })
    setPlan(message, estruturaDeDados(cardInRoom(card) ?? sent.estruturaSnapshot))
  }
  return message
}

/** Brings the room's messages into the order that they have there, and answers whether they had another. */
const inOrder = (thread: Thread) => {
  const { messages } = thread
  const held = messages.flatMap((message, at) => (places.has(message.mid) ? [at] : []))
  const placeAt = (at: number) => places.get(messages[at].mid)!
  if (held.every((at, n) => !n || byPlace(placeAt(held[n - 1]), placeAt(at)) <= 0)) return false
  const from = [...held].sort((one, other) => byPlace(placeAt(one), placeAt(other)))
  const moved = from.map(at => messages[at])
  const now = new Map(from.map((at, n) => [at, held[n]]))
  held.forEach((at, n) => {
    messages[at] = moved[n]
  })
  movePlaces(thread, at => now.get(at) ?? at)
  return true
}

type Arrived = [place: Place, sent: RoomMessage]

/** Whether somebody else had a model answer anew after this answer was written. */
const isOutdated = (held: ChatMessage, { coopAuthor, changedTs = 0 }: RoomMessage, selfId: string) =>
  held.role === 'ai' && !held.isStreaming && coopAuthor !== selfId && changedTs > clockOf(held)

/** Puts what has arrived into the session's thread, whatever is open. What it holds already stays, unless it is outdated. */
const takeIn = ({ thread, selfId }: CoopSession, arrived: Arrived[]) => {
  const here = new Map(thread.messages.map(message => [message.mid, message]))
  let changed = false
  for (const [place, sent] of arrived.sort(([one], [other]) => byPlace(one, other))) {
    const message = received(place.key, sent, selfId)
    if (!message) continue
    const { mid } = message
    const known = places.get(mid)
    // Two may have brought the same one, or somebody passes theirs off as another: the first one stands.
    if (known && known.key !== place.key && byPlace(known, place) < 0) continue
    places.set(mid, place)
    const held = here.get(mid)
    if (held ? !isOutdated(held, sent, selfId) : thread.removed?.[mid]) continue
    if (held) replaceFields(held, { ...message, ...(held.inactive && { inactive: true }) })
    else {
      here.set(mid, message)
      thread.messages.push(message)
    }
    changed = true
  }
  if (inOrder(thread) || changed) keep(thread)
}

/** Follows the room's messages. */
const begin = (session: CoopSession, { live, at, onEnd }: Room) => {
  places = new Map()
  let arrived: Arrived[] = []
  const take = (child: DataSnapshot) => {
    // A burst of them comes in one go, and is one save and one redraw.
    if (!arrived.length) {
      queueMicrotask(() => {
        const all = arrived
        arrived = []
        if (state.coopSession === session) takeIn(session, all)
      })
    }
    const sent: RoomMessage = child.val()
    arrived.push([{ key: child.key!, ts: sent.ts ?? 0 }, sent])
  }
  // The time of this window's own ones is a guess until the service has them.
  onEnd.push(live.onChildAdded(at('messages'), take), live.onChildChanged(at('messages'), take))
  const told = new Promise<void>(done => void live.onValue(at('messages'), () => done(), { onlyOnce: true }))
  void soon(told).then(
    () => bring(session),
    error => console.warn('[coop] publish msg falhou:', error.message),
  )
}
sessionParts.add({ name: 'messages', order: 20, begin })
