import { promptGates } from '../../chat/send'
import { listsOf } from '../../chat/shown'
import { announce } from '../../kernel/announce'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { state } from '../../kernel/state'
import type { ChatMessage } from '../../threads/message'
import type { Thread } from '../../threads/thread'
import { places } from './arriving'
import { onTheWay } from './control'
import { askIn, isKnown, roomOf } from './marks'
import { bring, noteChanged } from './messages'
import { freeTurn, type Room, soon } from './room'
import { type CoopSession, coopIsActive, coopParticipant, isHeldUp, isOnThread, sessionParts } from './session'
import { coopPublishTyping } from './typing'

/** Whether this person may ask the model in this thread now. */
export const coopCanRequest = (thread?: Thread | null) => state.coopSession?.thread !== thread || !isHeldUp()

/** The room whose turn this window has taken. */
let held: Room | null = null

/** Tells the room of a thread what was said there, if it hears that. */
export const coopSay = (thread: Thread, message: ChatMessage) => {
  const { coopSession: session } = state
  if (!isOnThread(session) || session.thread !== thread) return
  if (message.role === 'user') coopPublishTyping('')
  if (places.has(message.mid)) noteChanged(message)
  bring(session)
}

/** The room refuses it when somebody else has the turn by now, and that is right. */
const ignore = () => {}

/** Takes the turn unless somebody has it who is there: of two who ask in one moment, one gets it. */
const take = async (room: Room) => {
  const { live, at, write, selfId } = room
  const turn = at('turn')
  const asked = live.runTransaction(
    turn,
    (now: { holder?: string } | null) => {
      const isTaken = now?.holder && now.holder !== selfId && coopParticipant(now.holder)?.online
      return isTaken ? undefined : { holder: selfId, ts: live.serverTimestamp() }
    },
    { applyLocally: false },
  )
  const answer = await soon(asked).catch(error => {
    // It may still come, to somebody who no longer waits for it.
    void asked.then(({ committed }) => (committed ? write({ turn: freeTurn(room) }) : undefined)).catch(ignore)
    if (!/permission/i.test(error.message)) throw error
  })
  if (!answer?.committed) return false
  held = room
  // Armed only now: before, it would free the turn of somebody else.
  live.onDisconnect(turn).set(freeTurn(room)).catch(ignore)
  return true
}

const waitForOthers = () => t('Aguarde: outro participante está com a vez. Você pode enviar uma sugestão.')

/** Says that somebody else asks now, if that is so. */
export const coopHoldsUp = (thread: Thread) => {
  if (coopCanRequest(thread)) return false
  coopToast(waitForOthers())
  return true
}

/**
 * Takes the turn before anything is asked in a thread; outside of a session, there is none to take, nor for another answer in the
 * place of one that only its person has. Where somebody else has it, the answer says so, for people.
 */
export const coopClaimTurn = async (thread: Thread, old?: ChatMessage): Promise<string | undefined> => {
  askIn(thread, null)
  if (old && thread.messages.includes(old) && !isKnown(thread.coopRoom, old)) return
  // What is asked while the room opens is for the others too.
  const opened = onTheWay(thread)
  if (opened) {
    await opened
    return coopIsActive(thread) || onTheWay(thread)
      ? coopClaimTurn(thread, old)
      : t('A sala não abriu, e nada foi enviado.')
  }
  const { coopSession: session } = state
  if (session?.thread !== thread) return
  const { room, simulated, selfId } = session
  if (!coopCanRequest(thread)) return waitForOthers()
  askIn(thread, room?.code ?? '')
  if (simulated) session.turnHolder = selfId
  if (!room || room.ended || held === room) return
  try {
    return (await take(room)) ? undefined : waitForOthers()
  } catch (error) {
    return (error as Error).message
  }
}

/** Gives the turn back, unless the session's thread is still being answered. Whoever asks next has the answer by then. */
export const coopReleaseTurn = () => {
  const { coopSession: session } = state
  if (isOnThread(session)) {
    if (state.answering === session.thread) return
    bring(session)
  }
  if (session?.simulated && session.turnHolder === session.selfId) session.turnHolder = null
  giveBack()
}

const giveBack = () => {
  if (!held) return
  held.live.onDisconnect(held.at('turn')).cancel().catch(ignore)
  held.write({ turn: freeTurn(held) }).catch(ignore)
  held = null
}

promptGates.add({
  name: 'coop',
  order: 60,
  keeps: ({ thread }) => coopClaimTurn(thread),
})

/** The prompt box rests meanwhile. */
const tellTaken = ({ thread, selfId }: CoopSession, holder: string) => {
  if (holder === selfId || !listsOf(thread).length) return
  const name = coopParticipant(holder)?.name || t('Alguém')
  announce(`${name} ${t('está enviando uma solicitação à IA. Aguarde a vez.')}`)
}

sessionParts.add({
  name: 'turn',
  order: 30,
  begin(session, room) {
    /**
     * The thread may have been asked something before its session began. Later, a lost connection frees the turn, or another
     * window of this person, while the answer still arrives in this one.
     */
    const keepTurn = () => {
      if (state.answering !== session.thread || roomOf(session.thread) !== room.code) return
      // The answer may end before the room has given it.
      void take(room).then(coopReleaseTurn).catch(ignore)
    }
    let isFirst = true
    room.follow('turn', turn => {
      const { holder = null, freedBy } = turn ?? {}
      // A window that went while it took the turn left it so. Another one that still asks takes it again.
      if (isFirst && holder === session.selfId && !held && state.answering !== session.thread) {
        void room.write({ turn: freeTurn(room) }).catch(ignore)
      }
      isFirst = false
      if (holder && holder !== session.turnHolder) tellTaken(session, holder)
      session.turnHolder = holder
      redraw()
      if (!holder) bring(session)
      // What the host has taken back is for the others: the answer that still arrives here is brought when it is whole.
      if (!holder && !freedBy && room.online) keepTurn()
    })
    room.onEnd.push(giveBack)
    room.onBack.push(keepTurn)
  },
})
