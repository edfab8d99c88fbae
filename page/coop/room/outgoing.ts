import { now } from '../../kernel/clock'
import { state } from '../../kernel/state'
import { planOf, setPlan } from '../../structure/plan'
import { type ChatMessage, isPrompt } from '../../threads/message'
import type { Thread } from '../../threads/thread'
import { followMessages, roomPositions, sortAndSave } from './incoming'
import { isMessageInRoom, messagesInRoom } from './message-rooms'
import { afterPlanEdit, coopEstruturaToDb } from './plans'
import { freeTurn } from './room'
import { canBeShared, pictureIn, textForRoom, toRoomMessage } from './room-message'
import { type CoopSession, coopIsHost, coopThreadPodeSerCompartilhada, isTurnTaken, sessionParts } from './session'

/** Messages per write, whose size the database limits. */
const MESSAGES_PER_WRITE = 100

/** The `mid` of the prompt that an answer belongs to, if the room has that prompt. */
const promptIdOf = ({ messages }: Thread, answer: ChatMessage) => {
  const answerIndex = messages.findIndex(({ mid }) => mid === answer.mid)
  const prompt = messages.findLast((one, at) => at < answerIndex && isPrompt(one))
  return prompt && roomPositions.has(prompt.mid) ? prompt.mid : undefined
}

/** Sends messages of the session's thread to its room, unless the room has their text already. */
const publishMessages = async (session: CoopSession, messages: ChatMessage[]) => {
  const { room, thread } = session
  if (!room || room.ended || !(thread.coopGuest || coopThreadPodeSerCompartilhada(thread))) return
  const { live, at, write } = room
  const isInRoom = ({ inactive, mid }: ChatMessage) =>
    inactive ? roomPositions.has(mid) : roomPositions.get(mid)?.text
  const missing = messages.filter(message => !isInRoom(message) && canBeShared(message))
  for (let start = 0; start < missing.length && !room.ended; start += MESSAGES_PER_WRITE) {
    const batch = missing.slice(start, start + MESSAGES_PER_WRITE)
    const records: Record<string, object> = {}
    for (const message of batch) {
      const key = live.push(at('messages')).key!
      const after = message.role === 'ai' ? promptIdOf(thread, message) : undefined
      const record = { ...toRoomMessage(message, session), ...(after && { after }) }
      roomPositions.set(message.mid, {
        key,
        ts: now(),
        after,
        ...roomPositions.get(message.mid),
        text: record.content ?? '',
        picture: record.genImageUrl,
      })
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
      if (!/permission/i.test(error.message)) for (const { mid } of batch) roomPositions.delete(mid)
    })
  }
  sortAndSave(thread)
}

/** Whether this person wrote a message or its prompt. In their own thread, that includes messages without an author. */
const isMine = ({ selfId, thread }: CoopSession, { role, coopAuthor, coopReplyTo }: ChatMessage) =>
  ((role === 'ai' && coopReplyTo) || (coopAuthor ?? (thread.coopGuest ? '' : selfId))) === selfId

const publishAll = (session: CoopSession) =>
  publishMessages(
    session,
    messagesInRoom(session.room?.code, session.thread.messages).filter(
      message => (session.hasOpenedRoom && coopIsHost()) || isMine(session, message),
    ),
  )

/** Messages that the room only has in an older version, until it gets the new one. */
const outdatedInRoom = new Set<ChatMessage>()

export const noteChanged = (message: ChatMessage) => void outdatedInRoom.add(message)

/** Whether the room has another version of an answer. A new picture has the same text as the one before it. */
const isOutdatedInRoom = (message: ChatMessage, { text, picture }: { text: string; picture?: string | null }) =>
  textForRoom(message) !== text || pictureIn(message.genImageUrl) !== (picture ?? null)

/** Replaces an answer in the room. That needs the turn, which a lost connection may have freed, so the same write takes it. */
const replaceAnswer = (session: CoopSession, message: ChatMessage, key: string) => {
  const room = session.room!
  const { ts, ...record } = toRoomMessage(message, session)
  const fields = Object.entries({ ...record, changedTs: ts })
  const sent = room.write({
    turn: { holder: room.selfId, ts },
    ...Object.fromEntries(fields.map(([name, value]) => [`messages/${key}/${name}`, value])),
  })
  const freed = room.write({ turn: freeTurn(room) }).catch(() => {}) // Somebody else has the turn by now.
  sent.catch(async error => {
    console.warn('[coop] publish msg falhou:', error.message)
    // Until the database has answered `freed` too, the turn seems to be free here.
    await freed
    if (isTurnTaken()) outdatedInRoom.add(message)
  })
}

/**
 * Sends the room what it lacks, also what a lost connection or a closed window held back. New versions of answers wait until
 * nobody else has the turn.
 */
export const syncRoom = (session: CoopSession) => {
  if (!session.isSynced) return
  void publishAll(session)
  if (state.answering === session.thread || isTurnTaken() || session.room?.ended) return
  const outdated = [...outdatedInRoom]
  outdatedInRoom.clear()
  for (const message of outdated) {
    const position = roomPositions.get(message.mid)
    if (!position || message.inactive || !isMessageInRoom(session.room?.code, message) || !canBeShared(message))
      continue
    if (message.estrutura) afterPlanEdit(message, true)
    else if (message.role === 'ai' && isOutdatedInRoom(message, position)) replaceAnswer(session, message, position.key)
  }
}

sessionParts.add({
  name: 'messages',
  order: 20,
  begin(session, room) {
    outdatedInRoom.clear()
    followMessages(session, room)
    const { live, at, onEnd } = room
    const sendEarlier = async () => {
      await publishAll(session)
      session.isSynced = true
      syncRoom(session)
    }
    onEnd.push(live.onValue(at('messages'), () => queueMicrotask(sendEarlier), { onlyOnce: true }))
  },
})
