import type { AiMode } from '../../common/models'
import { announce } from '../kernel/announce'
import { failure, t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { services } from '../kernel/services'
import { accountState, state } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'
import { onRemoval } from '../threads/actions'
import { autoTagThread } from '../threads/auto-tags'
import { enforceThreadChannel } from '../threads/kind'
import {
  breakOff,
  type ChatMessage,
  closeMessage,
  cutShort,
  failed,
  failureOf,
  hasFailed,
  newAnswer,
  openMessage,
  replaceFields,
} from '../threads/message'
import { continueThread } from '../threads/open'
import { sayIn } from '../threads/say'
import { onNewsOf, saveThread, storeMessages, storeThread } from '../threads/store'
import { activeThread, isVault, type Thread } from '../threads/thread'
import { stopRequests } from './client'
import { type RequestError, stopped, stoppedEarly, unlessClosing } from './errors'
import { fixRequest, type ModelRequest } from './request'
import { listsOf } from './shown'
import { versions } from './versions'

declare module '../kernel/state' {
  interface State {
    /** The thread being answered in this window: one at a time, and from before its channel is known to be open. */
    answering: Thread | null
  }
}
accountState(() => ({ answering: null }))

/** What `takeTurn` gives to the work that answers. */
export interface Turn {
  thread: Thread
  /** Where its requests go, fixed when the turn began. */
  request: ModelRequest
  /** Ends with Stop. */
  signal: AbortSignal
  /** False once the person has signed out: whatever the work brings after that is dropped. */
  stands(): boolean
  /** Call it whenever the message has grown: it is written to the device once a second. */
  grew(): void
  /**
   * Runs `work`, which writes an answer into `message` and returns its final fields. Resolves to whether the answer is
   * complete. A new message goes to the end of the thread. If the work fails, the text that had arrived stays, with the error
   * below it. A complete `old` answer is replaced only by another complete one, and the person can bring it back.
   */
  write(message: ChatMessage, work: () => Promise<Partial<ChatMessage>>, old?: ChatMessage): Promise<boolean>
}

/** Answers a prompt: adds messages to the thread, and returns the one that is the complete answer, if there is one. */
type Work = (turn: Turn) => Promise<ChatMessage | null | undefined>

/** How a turn ended: with an answer, perhaps a partial one, or with the reason for having none, as people read it. */
export type Outcome = { reply: ChatMessage; reason?: undefined } | { reply?: undefined; reason: string }

/** A complete answer, as `answerFollowers` get it. */
export interface Answered {
  request: ModelRequest
  message: ChatMessage
}

/** What features do with each complete answer once it is stored, in the background. */
export const answerFollowers = newTable<Row & { follow(answered: Answered): unknown }>()

interface Running {
  thread: Thread
  abort: AbortController
  saving?: ReturnType<typeof setTimeout>
  saved: number
  /** How the latest message ended; absent until one has. */
  outcome?: Outcome
}

/** This window's turn. Work that wakes up and no longer finds its own turn here has outlived a sign-out. */
let running: Running | null = null

/** The messages of a thread that are still being written. */
const openIn = ({ messages }: Thread) => messages.filter(({ isStreaming }) => isStreaming)

/** Stops the running turn, or only one in the given thread. The text that has arrived stays. */
export const abortAIStream = (thread = running?.thread) => {
  if (running?.thread === thread) running?.abort.abort()
}

/** Stops an answer that was hidden while it is being written, along with any question that it asks the person. */
export const stopHidden = (thread: Thread) => {
  if (openIn(thread).some(({ inactive }) => inactive)) abortAIStream(thread)
}
// It may have been hidden in another window.
onNewsOf(stopHidden)
// The answer of a removed thread would only keep the others waiting.
onRemoval(abortAIStream)

/** Whether the thread that is open is being answered. */
export const answersHere = () => !!running && state.answering === activeThread()

/** Whether a thread has the turn, but still waits to hear if its channel is open. */
export const asksForChannel = (thread?: Thread) => !!thread && !running && state.answering === thread

export const waitForReply = () => t('Aguarde a resposta da IA terminar para continuar.')

/** Tells the person why they have to wait. If another thread is being answered, the notice names it and leads there. */
export const tellTaken = () => {
  const { answering } = state
  if (!answering || answering === activeThread()) return coopToast(waitForReply())
  coopToast(
    t('A thread "{titulo}" ainda está sendo respondida. Clique aqui para abrir.', { titulo: answering.title }),
    () => continueThread(answering.id),
  )
}

/** Ends the turn and all requests at sign-out. A partial answer is stored as an interrupted one. */
export const stopEverything = () => {
  stopRequests()
  if (!running) return
  const { thread, abort, saving } = running
  running = null
  abort.abort()
  clearTimeout(saving)
  for (const message of openIn(thread)) breakOff(message)
  void saveThread(thread)
}

/** How often a growing answer is written to the device, in ms. */
const SAVE_EVERY = 1000

const storeSoon = (mine: Running) => {
  mine.saving ??= setTimeout(
    () => {
      mine.saving = undefined
      mine.saved = Date.now()
      void storeMessages(mine.thread, openIn(mine.thread))
    },
    // Browsers read a very negative delay as a very long one.
    Math.max(0, mine.saved + SAVE_EVERY - Date.now()),
  )
}

/** Whether a partial answer is worth keeping. It replaces an `old` one only if that is partial too, and shorter. */
const outgrows = (message: ChatMessage, old?: ChatMessage) =>
  !hasFailed(message) &&
  (!old || !!old.failure) &&
  (message.content ?? '').trim().length > (old?.content ?? '').trim().length

/** What a message is stored as while it is being written, in case the page closes: interrupted, or still the `old` one. */
const interrupted = (message: ChatMessage, old?: ChatMessage) => {
  if (!outgrows(message, old)) return old ?? { ...message, ...failed(stopped()) }
  return { ...message, ...(old && { earlier: versions(old) }), ...cutShort(failure('Resposta interrompida.')) }
}

/** The ways in which a new answer and the `old` one, whose place it takes, can end up. */
const ENDS = {
  /** The new one stays, even if all it has is an error. */
  comes: message => message,
  /** The new one stays, and the old one can be brought back. */
  replaces: (message, old) => ({ ...message, earlier: versions(old) }),
  /** The old one stays, and the new one can be brought back. */
  yields: (message, old) => ({ ...old, earlier: versions(message, old) }),
  /** The old one stays, and the new one is dropped. */
  goes: (_, old) => old,
} satisfies Record<string, (message: ChatMessage, old: ChatMessage) => ChatMessage>

/** Picks one of `ENDS`. For a message that is new itself, `old` is only what it falls back to when it is stopped. */
const endOf = (message: ChatMessage, old: ChatMessage | undefined, isNew: boolean, isStopped: boolean) => {
  const { failure, content } = message
  if (!old || (isNew && !failure)) return 'comes'
  if ((!failure && !isStopped) || outgrows(message, old)) return 'replaces'
  // A person who has pressed Stop doesn't want the new one back.
  return isStopped || hasFailed(message) || content === old.content ? 'goes' : 'yields'
}

const write =
  (mine: Running, { thread, signal, stands }: Omit<Turn, 'write'>): Turn['write'] =>
  async (message, work, old) => {
    const isNew = !thread.messages.includes(message)
    if (isNew) thread.messages.push(message)
    services.coop?.coopTagOutgoing(thread, message)
    openMessage(message, () => interrupted(message, old))
    void storeThread(thread)
    redraw()
    let trouble: RequestError | undefined
    const fields = await work().catch((error: RequestError) => {
      trouble = error.name === 'AbortError' ? stopped() : error
    })
    if (trouble && !signal.aborted) await unlessClosing()
    if (!stands()) return false
    closeMessage(message)
    Object.assign(message, fields)
    if (trouble) Object.assign(message, message.content?.trim() ? cutShort(trouble) : failed(trouble))
    const end = endOf(message, old, isNew, signal.aborted)
    const stays = end === 'comes' || end === 'replaces'
    const reason = failureOf(message) ?? stoppedEarly()
    mine.outcome = stays && !hasFailed(message) ? { reply: message } : { reason }
    if (!stays && !signal.aborted) coopToast(reason)
    // The message may have been hidden while it was being written.
    const { inactive } = message
    replaceFields(message, { ...ENDS[end](message, old!), ...(inactive && { inactive }) })
    // Sync may have replaced the thread's messages by a copy that lacks this one.
    sayIn(thread, message)
    return stays && !trouble
  }

/** Has screen readers announce that an answer is ready, or why there is none. They don't read it out unasked. */
export const tellEnd = (thread: Thread, { reply, reason }: Outcome) => {
  const trouble = reason ?? failureOf(reply!)
  if (trouble) announce(trouble)
  else if (listsOf(thread).length) announce(t('A resposta está pronta.'))
  else announce(t('A resposta em "{titulo}" está pronta.', { titulo: thread.title }))
}

/**
 * While `waited` runs, stores an empty answer below the prompt. If the page closes meanwhile, the thread then shows that the
 * answer never began, and offers to ask again.
 */
const untilAsked = async (thread: Thread, waited: () => Promise<unknown>) => {
  if (thread.messages.at(-1)?.role !== 'user') return waited()
  const message = newAnswer()
  services.coop?.coopTagOutgoing(thread, message)
  thread.messages.push(message)
  openMessage(message, () => interrupted(message))
  void storeThread(thread)
  try {
    await waited()
  } finally {
    // After a sign-out, the empty answer stays, to show that it never began.
    if (state.answering !== thread) breakOff(message)
    else {
      closeMessage(message)
      const at = thread.messages.indexOf(message)
      if (at >= 0) thread.messages.splice(at, 1)
    }
    void storeThread(thread)
  }
}

/** The request settings for a thread, or the reason why its channel is closed, which the thread then shows too. */
const openChannel = async (thread: Thread, kind?: AiMode, old?: ChatMessage): Promise<ModelRequest | string> => {
  let request = fixRequest(thread, kind)
  const heldUp = await services.coop?.coopClaimTurn(thread, old)
  if (heldUp) {
    coopToast(heldUp)
    return heldUp
  }
  const lacksModel = () =>
    request.channel === 'cloud' ? !request.model : !isVault(thread) && !state.providersRegistroCarregado
  // The account's models load a moment after the page. If they still lack one, ask again: its API may have come up since.
  const findModel = async () => {
    for (const load of ['loadUserFeatures', 'invalidateUserFeatures'] as const) {
      if (lacksModel()) await services.models?.[load]()
      request = fixRequest(thread, kind)
    }
    if (lacksModel()) await unlessClosing()
  }
  if (lacksModel()) await untilAsked(thread, findModel)
  const closed = await enforceThreadChannel(thread)
  return closed ?? (state.threads.includes(thread) ? request : stoppedEarly())
}

/** Saves a complete answer, then hands it to `answerFollowers`. */
const publish = async (thread: Thread, answered: Answered) => {
  const asked = thread.messages.findLast(one => one.role === 'user')?.content
  const { picture, content } = answered.message
  autoTagThread(thread, asked ?? '', picture ? '' : content, answered.request.mode)
  await saveThread(thread)
  // The person may have signed out or deleted the thread.
  if (state.threads.includes(thread)) for (const { follow } of answerFollowers.rows) void follow(answered)
}

/**
 * Answers in a thread. A window answers one thread at a time, whatever is on the screen meanwhile: this takes the turn, checks
 * that the thread's channel is open, runs `work`, saves the answer and gives the turn back. If the turn is taken or the
 * channel closed, nothing runs, and the outcome says why. `kind` names the AI for work that has one of its own, and `old` is
 * the message that gets a new answer.
 */
export const takeTurn = async (thread: Thread, work: Work, kind?: AiMode, old?: ChatMessage): Promise<Outcome> => {
  if (state.answering) {
    services.coop?.coopReleaseTurn()
    return { reason: waitForReply() }
  }
  state.answering = thread
  redraw()
  const request = await openChannel(thread, kind, old)
  // Signed out meanwhile: `state` belongs to the next account now.
  if (state.answering !== thread) return { reason: stoppedEarly() }
  if (typeof request === 'string') {
    state.answering = null
    services.coop?.coopReleaseTurn()
    announce(request)
    redraw()
    return { reason: request }
  }
  const mine: Running = { thread, abort: new AbortController(), saved: 0 }
  running = mine
  const turn = {
    thread,
    request,
    signal: mine.abort.signal,
    stands: () => running === mine,
    grew: () => storeSoon(mine),
  }
  let message: ChatMessage | null | undefined
  try {
    message = await work({ ...turn, write: write(mine, turn) })
  } finally {
    if (running === mine) {
      running = null
      clearTimeout(mine.saving)
      for (const left of openIn(thread)) breakOff(left)
      state.answering = null
      services.coop?.coopReleaseTurn()
      if (mine.outcome) tellEnd(thread, mine.outcome)
      redraw()
      if (!message) void saveThread(thread)
    }
  }
  if (message && state.threads.includes(thread)) await publish(thread, { request, message })
  return mine.outcome ?? { reason: stoppedEarly() }
}
