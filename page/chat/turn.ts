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
    /** The thread that has the window's turn, from the moment in which its channel is asked for. */
    answering: Thread | null
  }
}
accountState(() => ({ answering: null }))

/** What a turn gives to its work. */
export interface Turn {
  thread: Thread
  /** Where its requests go, fixed when the turn began. */
  request: ModelRequest
  /** Ends with Stop. */
  signal: AbortSignal
  /** Whether the account is still there. What comes after a logout is dropped. */
  stands(): boolean
  /** Stores a message that grows, now and then. */
  grew(): void
  /**
   * Has `work` write an answer into a message, at the end of the thread or where the message stands, and tells whether it is
   * finished. The work may let the message grow, and gives the fields that it has in the end. Where it fails, its error says
   * why, for people: what had arrived stays, with that below it. Only a whole answer takes the place of a whole `old` one,
   * which the person can bring back.
   */
  write(message: ChatMessage, work: () => Promise<Partial<ChatMessage>>, old?: ChatMessage): Promise<boolean>
}

/** Whatever answers. It puts its messages into the thread, and gives back the one that is the finished answer, if any. */
type Work = (turn: Turn) => Promise<ChatMessage | null | undefined>

/** What came of asking: the answer, perhaps not all of it, or why there is none, for people. */
export type Outcome = { reply: ChatMessage; reason?: undefined } | { reply?: undefined; reason: string }

/** A finished answer, for those that follow one. */
export interface Answered {
  request: ModelRequest
  message: ChatMessage
}

/** What features do with a finished answer, once it is stored. Nobody waits for it. */
export const answerFollowers = newTable<Row & { follow(answered: Answered): unknown }>()

interface Running {
  thread: Thread
  abort: AbortController
  saving?: ReturnType<typeof setTimeout>
  saved: number
  /** What came of the message that was written last; absent while there is none. */
  outcome?: Outcome
}

/** The turn of this window. Work that wakes up and finds another one here was left behind by a logout. */
let running: Running | null = null

/** What is being written in a thread. */
const openIn = ({ messages }: Thread) => messages.filter(({ isStreaming }) => isStreaming)

/** Stops the turn that runs, or only one of this thread; what has arrived stays. */
export const abortAIStream = (thread = running?.thread) => {
  if (running?.thread === thread) running?.abort.abort()
}

/** An answer that somebody hid while it is being written ends, with whatever it asks of the person. */
export const stopHidden = (thread: Thread) => {
  if (openIn(thread).some(({ inactive }) => inactive)) abortAIStream(thread)
}
// They may have done so in another window.
onNewsOf(stopHidden)
// Nobody could read its answer, and no other thread would get one before the end of it.
onRemoval(abortAIStream)

/** Whether the open thread is being answered. */
export const answersHere = () => !!running && state.answering === activeThread()

/** Whether a thread waits to hear if its channel is open. */
export const asksForChannel = (thread?: Thread) => !!thread && !running && state.answering === thread

export const waitForReply = () => t('Aguarde a resposta da IA terminar para continuar.')

/** Says why nothing else is answered now; when another thread has the turn, which one, with the way there. */
export const tellTaken = () => {
  const { answering } = state
  if (!answering || answering === activeThread()) return coopToast(waitForReply())
  coopToast(
    t('A thread "{titulo}" ainda está sendo respondida. Clique aqui para abrir.', { titulo: answering.title }),
    () => continueThread(answering.id),
  )
}

/** Ends everything for a logout. The answer stays in its thread as one that was interrupted. */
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
    // Browsers take a time far below zero for one far away.
    Math.max(0, mine.saved + SAVE_EVERY - Date.now()),
  )
}

/** Whether a beginning stands, in the place of the `old` answer if there is one: that isn't whole either, and says less. */
const outgrows = (message: ChatMessage, old?: ChatMessage) =>
  !hasFailed(message) &&
  (!old || !!old.failure) &&
  (message.content ?? '').trim().length > (old?.content ?? '').trim().length

/** What is stored of a message while it is written: an answer that was interrupted, or still the `old` one. */
const interrupted = (message: ChatMessage, old?: ChatMessage) => {
  if (!outgrows(message, old)) return old ?? { ...message, ...failed(stopped()) }
  return { ...message, ...(old && { earlier: versions(old) }), ...cutShort(failure('Resposta interrompida.')) }
}

/** What a message says once its work is over, where an `old` answer stood before. */
const ENDS = {
  /** What came, be it only why nothing did. */
  comes: message => message,
  /** The same, and the old answer can be brought back. */
  replaces: (message, old) => ({ ...message, earlier: versions(old) }),
  /** The old answer again, and what came can be brought back. */
  yields: (message, old) => ({ ...old, earlier: versions(message, old) }),
  /** The old answer again, and nothing else. */
  goes: (_, old) => old,
} satisfies Record<string, (message: ChatMessage, old: ChatMessage) => ChatMessage>

/** Where the message itself is new, its `old` answer is only what it says if it is stopped. */
const endOf = (message: ChatMessage, old: ChatMessage | undefined, isNew: boolean, isStopped: boolean) => {
  const { failure, content } = message
  if (!old || (isNew && !failure)) return 'comes'
  if ((!failure && !isStopped) || outgrows(message, old)) return 'replaces'
  // Whoever stopped it has seen enough of it.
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
    // Somebody may have hidden it meanwhile.
    const { inactive } = message
    replaceFields(message, { ...ENDS[end](message, old!), ...(inactive && { inactive }) })
    // A newer copy of the thread may have come from elsewhere without it.
    sayIn(thread, message)
    return stays && !trouble
  }

/** Those who hear the page learn that an answer is there, or why there is none. Its words they read when they want to. */
export const tellEnd = (thread: Thread, { reply, reason }: Outcome) => {
  const trouble = reason ?? failureOf(reply!)
  if (trouble) announce(trouble)
  else if (listsOf(thread).length) announce(t('A resposta está pronta.'))
  else announce(t('A resposta em "{titulo}" está pronta.', { titulo: thread.title }))
}

/**
 * Keeps beside a prompt that its answer has yet to begin. Of a page that closes before that, the thread says so, and offers to
 * ask again.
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
    // After a logout it stays, as what was asked and never began.
    if (state.answering !== thread) breakOff(message)
    else {
      closeMessage(message)
      const at = thread.messages.indexOf(message)
      if (at >= 0) thread.messages.splice(at, 1)
    }
    void storeThread(thread)
  }
}

/** Where the thread's requests may go now, or why its channel is closed, which is told in the thread too. */
const openChannel = async (thread: Thread, kind?: AiMode, old?: ChatMessage): Promise<ModelRequest | string> => {
  let request = fixRequest(thread, kind)
  const heldUp = await services.coop?.coopClaimTurn(thread, old)
  if (heldUp) {
    coopToast(heldUp)
    return heldUp
  }
  const lacksModel = () =>
    request.channel === 'cloud' ? !request.model : !isVault(thread) && !state.providersRegistroCarregado
  // The account's APIs come a moment after the page, and one that wasn't there when it asked for its models may be by now.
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

/** Hands a finished answer to everything that follows one, and saves it in the thread that asked. */
const publish = async (thread: Thread, answered: Answered) => {
  const asked = thread.messages.findLast(one => one.role === 'user')?.content
  const { picture, content } = answered.message
  autoTagThread(thread, asked ?? '', picture ? '' : content, answered.request.mode)
  await saveThread(thread)
  // Signed out, or deleted: nobody waits for the rest.
  if (state.threads.includes(thread)) for (const { follow } of answerFollowers.rows) void follow(answered)
}

/**
 * Takes the window's one turn for a thread, whatever the person looks at meanwhile: asks whether its channel is open, runs
 * the work, saves and publishes what came of it, gives the turn back, and tells what came of it. Nothing runs when the turn
 * was taken already, or the thread's channel is closed. `kind` is for work that may have an AI of its own, and `old` the
 * message in whose place it answers.
 */
export const takeTurn = async (thread: Thread, work: Work, kind?: AiMode, old?: ChatMessage): Promise<Outcome> => {
  if (state.answering) {
    services.coop?.coopReleaseTurn()
    return { reason: waitForReply() }
  }
  state.answering = thread
  redraw()
  const request = await openChannel(thread, kind, old)
  // The account has gone, and the next one's turn is none of ours.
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
