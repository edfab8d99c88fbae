import { now } from '../../kernel/clock'
import { state } from '../../kernel/state'
import { planOf, setPlan } from '../../structure/plan'
import type { ChatMessage } from '../../threads/message'
import type { Thread } from '../../threads/thread'
import { bringInOrder, followMessages, places } from './arriving'
import { isKnown, known } from './marks'
import { coopEstruturaToDb, planChanged } from './plans'
import { contentOf, isShared, recordOf } from './record'
import { freeTurn } from './room'
import { type CoopSession, coopIsHost, coopThreadPodeSerCompartilhada, isHeldUp, sessionParts } from './session'

/** Messages per write, whose size the database limits. */
const AT_ONCE = 100

/** The `mid` of the prompt that an answer belongs to, if the room has that prompt. */
const askedBefore = ({ messages }: Thread, answer: ChatMessage) => {
  const end = messages.findIndex(({ mid }) => mid === answer.mid)
  const asked = messages.findLast(
    ({ role, isWorkspaceContext }, at) => at < end && role === 'user' && !isWorkspaceContext,
  )
  return asked && places.has(asked.mid) ? asked.mid : undefined
}

/** Sends messages of the session's thread to its room, unless the room has their text already. */
const publishMessages = async (session: CoopSession, messages: ChatMessage[]) => {
  const { room, thread } = session
  if (!room || room.ended || !(thread.coopGuest || coopThreadPodeSerCompartilhada(thread))) return
  const { live, at, write } = room
  const isThere = ({ inactive, mid }: ChatMessage) => (inactive ? places.has(mid) : places.get(mid)?.text)
  const fresh = messages.filter(message => !isThere(message) && isShared(message))
  for (let first = 0; first < fresh.length && !room.ended; first += AT_ONCE) {
    const some = fresh.slice(first, first + AT_ONCE)
    const records: Record<string, object> = {}
    for (const message of some) {
      const key = live.push(at('messages')).key!
      const after = message.role === 'ai' ? askedBefore(thread, message) : undefined
      const record = { ...recordOf(message, session), ...(after && { after }) }
      places.set(message.mid, { key, ts: now(), after, ...places.get(message.mid), text: record.content ?? '' })
      records[`messages/${key}`] = record
      if (!message.estrutura || message.inactive) continue
      // A plan without an owner gets this person as one. Only the owner may run it.
      const card = coopEstruturaToDb(planOf(message), session)
      setPlan(message, { ...planOf(message), owner: card.owner, ownerName: card.ownerName })
      message.estruturaKey ??= live.push(at('estruturas')).key!
      const { estruturaKey } = message
      records[`estruturas/${estruturaKey}`] = card
      Object.assign(record, { estruturaKey, estruturaOwner: card.owner, estruturaSnapshot: card })
    }
    await write(records).catch(error => {
      console.warn('[coop] publish msg falhou:', error.message)
      // A denied write would be denied again. One that came too fast is repeated with the next message.
      if (!/permission/i.test(error.message)) for (const { mid } of some) places.delete(mid)
    })
  }
  bringInOrder(thread)
}

/** Whether this person wrote a message or its prompt. In their own thread, that includes messages without an author. */
const isMine = ({ selfId, thread }: CoopSession, { role, coopAuthor, coopReplyTo }: ChatMessage) =>
  ((role === 'ai' && coopReplyTo) || (coopAuthor ?? (thread.coopGuest ? '' : selfId))) === selfId

const bringAll = (session: CoopSession) =>
  publishMessages(
    session,
    known(session.room?.code, session.thread.messages).filter(
      message => (session.opens && coopIsHost()) || isMine(session, message),
    ),
  )

/** Messages that the room only has in an older version, until it gets the new one. */
const changed = new Set<ChatMessage>()

export const noteChanged = (message: ChatMessage) => void changed.add(message)

/** Replaces an answer in the room. That needs the turn, which a lost connection may have freed, so the same write takes it. */
const bringAnew = (session: CoopSession, message: ChatMessage, key: string) => {
  const room = session.room!
  const { ts, ...record } = recordOf(message, session)
  const fields = Object.entries({ ...record, changedTs: ts })
  const brought = room.write({
    turn: { holder: room.selfId, ts },
    ...Object.fromEntries(fields.map(([name, value]) => [`messages/${key}/${name}`, value])),
  })
  const freed = room.write({ turn: freeTurn(room) }).catch(() => {}) // Somebody else has the turn by now.
  brought.catch(async error => {
    console.warn('[coop] publish msg falhou:', error.message)
    // Until the database has answered `freed` too, the turn seems to be free here.
    await freed
    if (isHeldUp()) changed.add(message)
  })
}

/**
 * Sends the room what it lacks, also what a lost connection or a closed window held back. New versions of answers wait until
 * nobody else has the turn.
 */
export const bring = (session: CoopSession) => {
  if (!session.isBrought) return
  void bringAll(session)
  if (state.answering === session.thread || isHeldUp() || session.room?.ended) return
  const all = [...changed]
  changed.clear()
  for (const message of all) {
    const place = places.get(message.mid)
    if (!place || message.inactive || !isKnown(session.room?.code, message) || !isShared(message)) continue
    if (message.estrutura) planChanged(message, true)
    else if (message.role === 'ai' && contentOf(message) !== place.text) bringAnew(session, message, place.key)
  }
}

sessionParts.add({
  name: 'messages',
  order: 20,
  begin(session, room) {
    changed.clear()
    followMessages(session, room)
    const { live, at, onEnd } = room
    const begin = async () => {
      await bringAll(session)
      session.isBrought = true
      bring(session)
    }
    onEnd.push(live.onValue(at('messages'), () => queueMicrotask(begin), { onlyOnce: true }))
  },
})
