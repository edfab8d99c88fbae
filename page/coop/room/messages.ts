import { now } from '../../kernel/clock'
import { planOf, setPlan } from '../../structure/plan'
import { type ChatMessage, isMadeHere } from '../../threads/message'
import { bringInOrder, followMessages, places } from './arriving'
import { coopEstruturaToDb } from './plans'
import { contentOf, isShared, recordOf } from './record'
import { freeTurn } from './room'
import {
  COOP_COLORS,
  type CoopSession,
  coopIsHost,
  coopSelf,
  coopThreadPodeSerCompartilhada,
  sessionParts,
} from './session'

/** Names the person of this window as the author. */
export const coopTagOutgoing = (message: ChatMessage, session: CoopSession) => {
  const { name = '', color = '', avatar = null } = coopSelf() ?? {}
  return Object.assign(message, { coopAuthor: session.selfId, coopName: name, coopColor: color, coopAvatar: avatar })
}

/** Names them as the one who said it, or whom it answers. */
export const tagOwn = (message: ChatMessage, session: CoopSession) => {
  if (message.role === 'user') coopTagOutgoing(message, session)
  else if (!message.coopReplyTo) {
    Object.assign(message, { coopReplyTo: session.selfId, coopReplyColor: coopSelf()?.color || COOP_COLORS[0] })
  }
  return message
}

/** So many at a time, since a write is limited. */
const AT_ONCE = 100

/** Puts messages of the session's thread into its room. Those that are there already stay as they are. */
const publishMessages = async (session: CoopSession, messages: ChatMessage[]) => {
  const { room, thread } = session
  if (!room || room.ended || !(thread.coopGuest || coopThreadPodeSerCompartilhada(thread))) return
  const { live, at } = room
  const fresh = messages.filter(message => !places.has(message.mid) && isShared(message))
  for (let first = 0; first < fresh.length && !room.ended; first += AT_ONCE) {
    const records: Record<string, object> = {}
    for (const message of fresh.slice(first, first + AT_ONCE)) {
      const key = live.push(at('messages')).key!
      const record = recordOf(message, session)
      places.set(message.mid, { key, ts: now(), text: record.content ?? '' })
      records[`messages/${key}`] = record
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
  bringInOrder(thread)
}

/** Whether the host's own thread shares this: what it held when they opened the room, and what came of their work in it. */
export const wasBrought = ({ opened }: CoopSession, message: ChatMessage) =>
  coopIsHost() && !!opened && (opened.get(message.mid) ?? isMadeHere(message))

/** Whether this person said it in the session, or was answered so. */
const isOwn = ({ selfId }: CoopSession, { role, coopAuthor, coopReplyTo }: ChatMessage) =>
  (role === 'ai' ? coopReplyTo : coopAuthor) === selfId

const bringAll = (session: CoopSession) =>
  publishMessages(
    session,
    session.thread.messages.filter(message => wasBrought(session, message) || isOwn(session, message)),
  )

/**
 * Brings what the room lacks: the host what the conversation already held, and everybody what they have said since, also what
 * a lost connection or a closed window kept from it. What somebody writes alone stays theirs, in another window too, and also
 * once they lead the room.
 */
export const bring = (session: CoopSession) => void (session.isBrought && bringAll(session))

/** What could not be brought while somebody else had the turn. */
const waiting = new Set<() => void>()

/**
 * Everybody gets the new answer in the place of the old one. The room takes it from who has the turn, which a lost connection
 * may have freed.
 */
export const bringAnew = (session: CoopSession, message: ChatMessage, key: string, again = true) => {
  const room = session.room!
  const { live, at, selfId } = room
  const { ts, ...record } = recordOf(message, session)
  const fields = Object.entries({ failure: null, ...record, changedTs: ts })
  live
    .update(at(), {
      turn: { holder: selfId, ts },
      ...Object.fromEntries(fields.map(([name, value]) => [`messages/${key}/${name}`, value])),
    })
    .catch(error => {
      console.warn('[coop] publish msg falhou:', error.message)
      if (again) waiting.add(() => bringAnew(session, message, key, false))
    })
  live.set(at('turn'), freeTurn(room)).catch(() => {}) // Somebody else has it by now.
}

/** Whether an answer says something else by now than the room has of it. A plan's card is changed in its own place. */
export const isChanged = (message: ChatMessage) =>
  message.role === 'ai' && !message.estrutura && contentOf(message) !== places.get(message.mid)?.text

/** Brings what came of asking in the room. `before` is what its thread said until then. */
export const bringAnswers = (session: CoopSession, before: Map<string, string | undefined>) => {
  const { thread, room } = session
  for (const message of thread.messages) {
    const { mid, content } = message
    const place = places.get(mid)
    if (place) {
      if (before.get(mid) !== content && isChanged(message) && room && !room.ended)
        bringAnew(session, message, place.key)
    } else if (!before.has(mid) && isMadeHere(message) && isShared(message)) tagOwn(message, session)
  }
  bring(session)
}

sessionParts.add({
  name: 'messages',
  order: 20,
  begin(session, room) {
    followMessages(session, room)
    const { live, at, onEnd } = room
    waiting.clear()
    onEnd.push(
      live.onValue(at('turn/holder'), holder => {
        if (holder.exists()) return
        for (const bringIt of waiting) bringIt()
        waiting.clear()
      }),
    )
    const begin = async () => {
      await bringAll(session)
      session.isBrought = true
      bring(session)
    }
    onEnd.push(live.onValue(at('messages'), () => queueMicrotask(begin), { onlyOnce: true }))
  },
})
