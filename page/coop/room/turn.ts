import { listsOf } from '../../chat/message-lists'
import { promptGates } from '../../chat/send'
import { announce } from '../../kernel/announce'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import type { ChatMessage } from '../../threads/message'
import type { Thread } from '../../threads/thread'
import { roomPositions } from './incoming'
import { pendingEntry } from './lifecycle'
import { isMessageInRoom, roomOf, setPromptRoom } from './message-rooms'
import { noteChanged, syncRoom } from './outgoing'
import { freeTurn, type Room, withTimeout } from './room'
import { type CoopSession, coopIsActive, coopParticipant, isOnThread, isTurnTaken, sessionParts } from './session'
import { coopPublishTyping } from './typing'

/** Whether this person may ask the model in this thread now. */
export const coopCanRequest = (thread?: Thread | null) => state.coopSession?.thread !== thread || !isTurnTaken()

/** The room in which this window has the turn. */
let turnRoom: Room | null = null

/** Sends a new or changed message to the thread's room, if the thread is in a session. */
export const publishMessage = (thread: Thread, message: ChatMessage) => {
  const { coopSession: session } = state
  if (!isOnThread(session) || session.thread !== thread) return
  if (message.role === 'user') coopPublishTyping('')
  if (roomPositions.has(message.mid)) noteChanged(message)
  syncRoom(session)
}

/** For writes to the turn: the database refuses them once somebody else has it, which is fine. */
const ignore = () => {}

/** Takes the turn, unless another participant who is online has it. If two try at the same moment, one of them gets it. */
const takeTurn = async (room: Room) => {
  const { live, at, write, selfId } = room
  const turn = at('turn')
  const transaction = live.runTransaction(
    turn,
    (current: { holder?: string } | null) => {
      const isTaken = current?.holder && current.holder !== selfId && coopParticipant(current.holder)?.online
      return isTaken ? undefined : { holder: selfId, ts: live.serverTimestamp() }
    },
    { applyLocally: false },
  )
  const result = await withTimeout(transaction).catch(error => {
    // The turn may still be granted later, when nobody waits for it any more: it is freed then.
    void transaction.then(({ committed }) => (committed ? write({ turn: freeTurn(room) }) : undefined)).catch(ignore)
    if (!/permission/i.test(error.message)) throw error
  })
  if (!result?.committed) return false
  turnRoom = room
  // Not set earlier: a disconnect would then free somebody else's turn.
  live.onDisconnect(turn).set(freeTurn(room)).catch(ignore)
  return true
}

const turnTakenText = () => t('Aguarde: outro participante está com a vez. Você pode enviar uma sugestão.')

/** Whether another participant has the turn. If so, a notice says it. */
export const warnIfTurnTaken = (thread: Thread) => {
  if (coopCanRequest(thread)) return false
  coopToast(turnTakenText())
  return true
}

/**
 * Takes the turn before a model is asked in a thread, or resolves to the reason why that failed, as people read it. No turn is
 * needed outside of a session, nor for a new version of an answer (`old`) that the room doesn't have.
 */
export const coopClaimTurn = async (thread: Thread, old?: ChatMessage): Promise<string | undefined> => {
  setPromptRoom(thread, null)
  if (old && thread.messages.includes(old) && !isMessageInRoom(thread.coopRoom, old)) return
  // A prompt that is sent while the room is still opening is meant for the others too.
  const entry = pendingEntry(thread)
  if (entry) {
    await entry
    return coopIsActive(thread) || pendingEntry(thread)
      ? coopClaimTurn(thread, old)
      : t('A sala não abriu, e nada foi enviado.')
  }
  const { coopSession: session } = state
  if (session?.thread !== thread) return
  const { room, simulated, selfId } = session
  if (!coopCanRequest(thread)) return turnTakenText()
  setPromptRoom(thread, room?.code ?? '')
  if (simulated) session.turnHolder = selfId
  if (!room || room.ended || turnRoom === room) return
  try {
    return (await takeTurn(room)) ? undefined : turnTakenText()
  } catch (error) {
    return (error as Error).message
  }
}

/** Frees the turn, unless the session's thread is still being answered. The answer goes to the room first. */
export const coopReleaseTurn = () => {
  const { coopSession: session } = state
  if (isOnThread(session)) {
    if (state.answering === session.thread) return
    syncRoom(session)
  }
  if (session?.simulated && session.turnHolder === session.selfId) session.turnHolder = null
  releaseTurn()
}

const releaseTurn = () => {
  if (!turnRoom) return
  turnRoom.live.onDisconnect(turnRoom.at('turn')).cancel().catch(ignore)
  turnRoom.write({ turn: freeTurn(turnRoom) }).catch(ignore)
  turnRoom = null
}

promptGates.add({
  name: 'coop',
  order: 60,
  check: ({ thread }) => coopClaimTurn(thread),
})

/** Has screen readers announce who has the turn, since nothing can be sent from the prompt box meanwhile. */
const announceTurn = ({ thread, selfId }: CoopSession, holder: string) => {
  if (holder === selfId || !listsOf(thread).length) return
  const name = coopParticipant(holder)?.name || t('Alguém')
  announce(`${name} ${t('está enviando uma solicitação à IA. Aguarde a vez.')}`)
}

sessionParts.add({
  name: 'turn',
  order: 30,
  begin(session, room) {
    /**
     * Takes the turn for an answer that is still arriving here. It may have begun before the session, or the turn was freed by
     * a lost connection or by another window of this person.
     */
    const keepTurn = () => {
      if (state.answering !== session.thread || roomOf(session.thread) !== room.code) return
      // The answer may have ended by the time the turn is granted.
      void takeTurn(room).then(coopReleaseTurn).catch(ignore)
    }
    let isFirst = true
    room.follow('turn', turn => {
      const { holder = null, freedBy } = turn ?? {}
      // A closed window of this person may have left the turn taken. Another window that still needs it takes it again.
      if (isFirst && holder === session.selfId && !turnRoom && state.answering !== session.thread) {
        void room.write({ turn: freeTurn(room) }).catch(ignore)
      }
      isFirst = false
      if (holder && holder !== session.turnHolder) announceTurn(session, holder)
      session.turnHolder = holder
      redraw()
      if (!holder) syncRoom(session)
      // A turn that the host has freed is for the others. The answer that is still arriving here is sent once it is complete.
      if (!holder && !freedBy && room.online) keepTurn()
    })
    room.onEnd.push(releaseTurn)
    room.onReconnect.push(keepTurn)
  },
})
