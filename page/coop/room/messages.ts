import { promptFollowers } from '../../chat/send'
import { wordsOf } from '../../chat/transcript'
import { answerFollowers } from '../../chat/turn'
import { redraw } from '../../kernel/markup'
import { coopSafeColor, coopSafeUrl } from '../../kernel/person'
import { state } from '../../kernel/state'
import { estruturaDeDados, planOf, setPlan } from '../../structure/plan'
import { type ChatMessage, hasFailed, newMessage } from '../../threads/message'
import { movePlaces } from '../../threads/places'
import { saveThread } from '../../threads/store'
import type { Thread } from '../../threads/thread'
import { cardInRoom, coopEstruturaToDb } from './plans'
import { type Room, soon } from './room'
import { type CoopSession, coopIsHost, coopSelf, coopThreadPodeSerCompartilhada, sessionParts } from './session'
import { coopPublishTyping } from './typing'

/** A message as the room keeps it. Its place there is a push key, so that all read them in one order. */
interface RoomMessage {
  role?: string
  content?: string
  /** The message's identity in everybody's thread. Older programs write none. */
  mid?: string
  coopAuthor?: string
  coopName?: string
  coopColor?: string
  coopAvatar?: string | null
  coopReplyTo?: string
  coopReplyColor?: string
  /** A plan's card in the room, with what it says now. */
  estruturaKey?: string
  estruturaOwner?: unknown
  estruturaSnapshot?: unknown
  ts?: number
}

const LONGEST = 20_000

/** Where the messages of the running session stand in its room, by their `mid`. */
let places = new Map<string, string>()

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
  const { role, mid, coopReplyTo, coopReplyColor } = message
  return {
    role,
    mid,
    content: readable(message).slice(0, LONGEST),
    isHtml: false,
    // The room takes messages only from whoever brings them. Whose words they are stays with them.
    coopAuthor: selfId,
    coopName: message.coopName ?? name,
    coopColor: message.coopColor ?? color,
    coopAvatar: message.coopName ? coopSafeUrl(message.coopAvatar) : avatar,
    ...(coopReplyTo && coopReplyColor && { coopReplyTo, coopReplyColor }),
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
      places.set(message.mid, key)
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

/** An answer goes to the room of the thread that asked, whatever is open when it ends. */
answerFollowers.add({
  name: 'coop',
  order: 10,
  follow({ request, message }) {
    const { coopSession } = state
    if (coopSession && coopSession.thread === request.thread) void publishMessages(coopSession, [message])
  },
})

/** A message of somebody else, or of this person from another device. Only people and models speak in a room. */
const received = (key: string, sent: RoomMessage, selfId: string): ChatMessage | null => {
  const { role = 'user', coopAuthor } = sent
  if (role !== 'user' && role !== 'ai') return null
  const mid = /^[\w-]{1,64}$/.test(text(sent.mid, 65)) ? sent.mid! : key
  // An older program of the same person wrote it, and nobody can tell whether it is here.
  if (coopAuthor === selfId && mid === key) return null
  const replyColor = coopSafeColor(sent.coopReplyColor)
  const message: ChatMessage = {
    ...newMessage({ role, content: text(sent.content, LONGEST) }),
    mid,
    ts: typeof sent.ts === 'number' ? sent.ts : Date.now(),
    coopAuthor: text(coopAuthor, 140),
    coopName: text(sent.coopName, 120),
    coopColor: coopSafeColor(sent.coopColor),
    coopAvatar: coopSafeUrl(sent.coopAvatar),
    ...(replyColor && { coopReplyTo: text(sent.coopReplyTo, 140), coopReplyColor: replyColor }),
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
  const held = messages.flatMap((message, place) => (places.has(message.mid) ? [place] : []))
  const keyAt = (place: number) => places.get(messages[place].mid)!
  if (held.every((place, at) => !at || keyAt(held[at - 1]) < keyAt(place))) return false
  const from = [...held].sort((one, other) => (keyAt(one) < keyAt(other) ? -1 : 1))
  const moved = from.map(place => messages[place])
  const now = new Map(from.map((place, at) => [place, held[at]]))
  held.forEach((place, at) => {
    messages[place] = moved[at]
  })
  movePlaces(thread, place => now.get(place) ?? place)
  return true
}

/** Puts what has arrived into the session's thread, whatever is open. What it holds already stays as it is. */
const takeIn = ({ thread, selfId }: CoopSession, arrived: [key: string, sent: RoomMessage][]) => {
  const here = new Set(thread.messages.map(({ mid }) => mid))
  let changed = false
  for (const [key, sent] of arrived) {
    const message = received(key, sent, selfId)
    if (!message) continue
    // Two may have brought the same one.
    if (!(places.get(message.mid)! < key)) places.set(message.mid, key)
    if (here.has(message.mid) || thread.removed?.[message.mid]) continue
    here.add(message.mid)
    thread.messages.push(message)
    changed = true
  }
  if (inOrder(thread) || changed) keep(thread)
}

/** What this person said in the session, and what it was answered. */
const ownIn = ({ thread, selfId }: CoopSession) =>
  thread.messages.filter(({ coopAuthor, coopReplyTo }) => coopAuthor === selfId || coopReplyTo === selfId)

/**
 * Follows the room's messages. The host adds what the conversation already held, and everybody what a lost connection or a
 * closed window kept from the room. What a joiner wrote alone in their copy stays theirs, also once they lead the room.
 */
const begin = (session: CoopSession, { live, at, onEnd }: Room) => {
  const { thread } = session
  places = new Map()
  let arrived: [string, RoomMessage][] = []
  onEnd.push(
    live.onChildAdded(at('messages'), child => {
      // A burst of them comes in one go, and is one save and one redraw.
      if (!arrived.length) {
        queueMicrotask(() => {
          const all = arrived
          arrived = []
          if (state.coopSession === session) takeIn(session, all)
        })
      }
      arrived.push([child.key!, child.val()])
    }),
  )
  const told = new Promise<void>(done => void live.onValue(at('messages'), () => done(), { onlyOnce: true }))
  void soon(told).then(
    () => publishMessages(session, coopIsHost() && !thread.coopGuest ? thread.messages : ownIn(session)),
    error => console.warn('[coop] publish msg falhou:', error.message),
  )
}
sessionParts.add({ name: 'messages', order: 20, begin })
