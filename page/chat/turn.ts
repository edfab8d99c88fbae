import type { AiMode } from '../../common/models'
import { announce } from '../kernel/announce'
import { t, translatedError } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { accountState, state } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'
import { coopToast } from '../kernel/toast'
import { onThreadRemoval } from '../threads/actions'
import { autoTagThread } from '../threads/auto-tags'
import { enforceThreadChannel } from '../threads/kind'
import {
  beginWriting,
  type ChatMessage,
  endWriting,
  failureFields,
  failureOf,
  hasFailed,
  incompleteFields,
  interruptMessage,
  isPrompt,
  newAnswer,
  newMessage,
  replaceFields,
} from '../threads/message'
import { writtenElsewhere } from '../threads/message-locks'
import { continueThread } from '../threads/open'
import { putMessage } from '../threads/put-message'
import { onRemoteChange, saveThread, storeMessages, storeThread } from '../threads/store'
import { activeThread, isVault, type Thread } from '../threads/thread'
import { stopRequests } from './client'
import { type RequestError, stoppedError, stoppedText, waitIfClosing } from './errors'
import { listsOf } from './message-lists'
import { type ModelRequest, requestFor } from './request'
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
  /** Aborted when the answer is stopped. */
  signal: AbortSignal
  /** False once the person has signed out: whatever the work brings after that is dropped. */
  isCurrent(): boolean
  /** Call it whenever a message that is being written has changed: it is stored on the device, at most once a second. */
  saveSoon(): void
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

/** A complete answer, as `answerFollowUps` get it. */
export interface CompleteAnswer {
  request: ModelRequest
  message: ChatMessage
}

/** What features do with each complete answer once it is stored, in the background. */
export const answerFollowUps = newTable<Row & { follow(answered: CompleteAnswer): unknown }>()

interface RunningTurn {
  thread: Thread
  abort: AbortController
  saving?: ReturnType<typeof setTimeout>
  saved: number
  /** How the latest message ended; absent until one has. */
  outcome?: Outcome
}

/** This window's turn. Work that wakes up and no longer finds its own turn here has outlived a sign-out. */
let running: RunningTurn | null = null

/** The messages of a thread that are still being written. */
const unfinishedIn = ({ messages }: Thread) => messages.filter(({ isStreaming }) => isStreaming)

/** Stops the running turn, or only one in the given thread. The text that has arrived stays. */
export const abortAIStream = (thread = running?.thread) => {
  if (running?.thread === thread) running?.abort.abort()
}

/** Stops an answer that was hidden while it is being written, along with any question that it asks the person. */
export const stopIfHidden = (thread: Thread) => {
  if (unfinishedIn(thread).some(({ inactive }) => inactive)) abortAIStream(thread)
}
// The answer may have been hidden in another window.
onRemoteChange(stopIfHidden)
// The answer of a removed thread would only keep the others waiting.
onThreadRemoval(abortAIStream)

/** Whether the thread that is open is being answered. */
export const isAnsweringOpenThread = () => !!running && state.answering === activeThread()

/** Whether a thread has the turn, but its channel is still being checked. */
export const isWaitingForChannel = (thread?: Thread) => !!thread && !running && state.answering === thread

/** Whether an answer in the thread is still being written, by this window or another one of this browser. */
export const isBeingAnswered = async (thread: Thread) => {
  const elsewhere = await writtenElsewhere()
  return state.answering === thread || thread.messages.some(({ mid }) => elsewhere.has(mid))
}

export const waitForReplyText = () => t('Aguarde a resposta da IA terminar para continuar.')

/** Tells the person why they have to wait. If another thread is being answered, the notice names it and leads there. */
export const tellBusy = () => {
  const { answering } = state
  if (!answering || answering === activeThread()) return coopToast(waitForReplyText())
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
  for (const message of unfinishedIn(thread)) interruptMessage(message)
  void saveThread(thread)
}

/** How often a growing answer is written to the device, in ms. */
const SAVE_EVERY_MS = 1000

const storeSoon = (current: RunningTurn) => {
  current.saving ??= setTimeout(
    () => {
      current.saving = undefined
      current.saved = Date.now()
      void storeMessages(current.thread, unfinishedIn(current.thread))
    },
    // Browsers read a very negative delay as a very long one.
    Math.max(0, current.saved + SAVE_EVERY_MS - Date.now()),
  )
}

/** Whether a partial answer is worth keeping. It replaces an `old` one only if that is partial too, and shorter. */
const isWorthKeeping = (message: ChatMessage, old?: ChatMessage) =>
  !hasFailed(message) &&
  (!old || !!old.failure) &&
  (message.content ?? '').trim().length > (old?.content ?? '').trim().length

/** What a message is stored as while it is being written, in case the page closes: interrupted, or still the `old` one. */
const interruptedForm = (message: ChatMessage, old?: ChatMessage) => {
  if (!isWorthKeeping(message, old)) return old ?? { ...message, ...failureFields(stoppedError()) }
  return {
    ...message,
    ...(old && { earlier: versions(old) }),
    ...incompleteFields(translatedError('Resposta interrompida.')),
  }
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
  if ((!failure && !isStopped) || isWorthKeeping(message, old)) return 'replaces'
  // A person who has pressed Stop doesn't want the new one back.
  return isStopped || hasFailed(message) || content === old.content ? 'goes' : 'yields'
}

const write =
  (current: RunningTurn, { thread, signal, isCurrent }: Omit<Turn, 'write'>): Turn['write'] =>
  async (message, work, old) => {
    const isNew = !thread.messages.includes(message)
    if (isNew) thread.messages.push(message)
    services.coop?.coopTagOutgoing(thread, message)
    beginWriting(message, () => interruptedForm(message, old))
    void storeThread(thread)
    redraw()
    let problem: RequestError | undefined
    const fields = await work().catch((error: RequestError) => {
      problem = error.name === 'AbortError' ? stoppedError() : error
    })
    if (problem && !signal.aborted) await waitIfClosing()
    if (!isCurrent()) return false
    endWriting(message)
    Object.assign(message, fields)
    if (problem) Object.assign(message, message.content?.trim() ? incompleteFields(problem) : failureFields(problem))
    const end = endOf(message, old, isNew, signal.aborted)
    const stays = end === 'comes' || end === 'replaces'
    const reason = failureOf(message) ?? stoppedText()
    current.outcome = stays && !hasFailed(message) ? { reply: message } : { reason }
    if (!stays && !signal.aborted) coopToast(reason)
    // The message may have been hidden while it was being written.
    const { inactive } = message
    replaceFields(message, { ...ENDS[end](message, old!), ...(inactive && { inactive }) })
    // Sync may have replaced the thread's messages by a copy that lacks this one.
    putMessage(thread, message)
    return stays && !problem
  }

/** Has screen readers announce that an answer is ready, or what went wrong. The answer itself isn't read out unasked. */
export const announceOutcome = (thread: Thread, { reply, reason }: Outcome) => {
  const problem = reason ?? failureOf(reply!)
  if (problem) announce(problem)
  else if (listsOf(thread).length) announce(t('A resposta está pronta.'))
  else announce(t('A resposta em "{titulo}" está pronta.', { titulo: thread.title }))
}

/**
 * While `work` runs, stores a copy of the empty answer below the prompt. If the page closes meanwhile, the thread then shows that
 * the answer never began, and offers to ask again, for the same kind of answer.
 */
const withPlaceholderAnswer = async (thread: Thread, work: () => Promise<unknown>, answer = newAnswer()) => {
  if (thread.messages.includes(answer) || thread.messages.at(-1)?.role !== 'user') return work()
  const { mid, ...fields } = answer
  const message = newMessage(fields)
  services.coop?.coopTagOutgoing(thread, message)
  thread.messages.push(message)
  beginWriting(message, () => interruptedForm(message))
  void storeThread(thread)
  try {
    await work()
  } finally {
    // After a sign-out, the empty answer stays, to show that it never began.
    if (state.answering !== thread) interruptMessage(message)
    else {
      endWriting(message)
      const at = thread.messages.indexOf(message)
      if (at >= 0) thread.messages.splice(at, 1)
    }
    void storeThread(thread)
  }
}

/**
 * Resolves to a thread's request settings, or to the reason why it can't be answered now. If that is its room or the Vault, the
 * person is told here.
 */
const openChannel = async (thread: Thread, kind?: AiMode, old?: ChatMessage): Promise<ModelRequest | string> => {
  let request = requestFor(thread, kind)
  const refusal = await services.coop?.coopClaimTurn(thread, old)
  if (refusal) {
    coopToast(refusal)
    return refusal
  }
  const lacksModel = () =>
    request.channel === 'cloud' ? !request.model : !isVault(thread) && !state.providersRegistroCarregado
  // The account's models load a moment after the page. If there is still none, they are loaded again: their API may have been
  // unreachable the first time.
  const findModel = async () => {
    for (const load of ['loadUserFeatures', 'invalidateUserFeatures'] as const) {
      if (lacksModel()) await services.models?.[load]()
      request = requestFor(thread, kind)
    }
    if (lacksModel()) await waitIfClosing()
  }
  if (lacksModel()) await withPlaceholderAnswer(thread, findModel, old)
  const closed = await enforceThreadChannel(thread)
  return closed ?? (state.threads.includes(thread) ? request : stoppedText())
}

/** Saves a complete answer, then hands it to `answerFollowUps`. */
const saveAnswer = async (thread: Thread, answered: CompleteAnswer) => {
  const prompt = thread.messages.findLast(isPrompt)?.content
  const { picture, content } = answered.message
  autoTagThread(thread, prompt ?? '', picture ? '' : content, answered.request.mode)
  await saveThread(thread)
  // The person may have signed out or deleted the thread.
  if (state.threads.includes(thread)) for (const { follow } of answerFollowUps.rows) void follow(answered)
}

/**
 * Answers in a thread. A window answers one thread at a time, whatever is on the screen meanwhile: this takes the turn, checks
 * that the thread's channel is open, runs `work`, saves the answer and gives the turn back. If the turn is taken or the
 * channel closed, nothing runs, and the outcome says why. `kind` names the AI for work that has one of its own, and `old` is
 * the message that gets a new answer, or the first one if it isn't in the thread yet.
 */
export const takeTurn = async (thread: Thread, work: Work, kind?: AiMode, old?: ChatMessage): Promise<Outcome> => {
  if (state.answering) {
    services.coop?.coopReleaseTurn()
    return { reason: waitForReplyText() }
  }
  state.answering = thread
  redraw()
  const request = await openChannel(thread, kind, old)
  // Signed out meanwhile: `state` belongs to the next account now.
  if (state.answering !== thread) return { reason: stoppedText() }
  if (typeof request === 'string') {
    state.answering = null
    services.coop?.coopReleaseTurn()
    announce(request)
    redraw()
    return { reason: request }
  }
  if (old?.failure) services.sync?.noteNewAnswer(thread, old)
  services.naming?.revertStaleSummary(thread)
  const current: RunningTurn = { thread, abort: new AbortController(), saved: 0 }
  running = current
  const turn = {
    thread,
    request,
    signal: current.abort.signal,
    isCurrent: () => running === current,
    saveSoon: () => storeSoon(current),
  }
  let message: ChatMessage | null | undefined
  try {
    message = await work({ ...turn, write: write(current, turn) })
  } finally {
    if (running === current) {
      running = null
      clearTimeout(current.saving)
      for (const unfinished of unfinishedIn(thread)) interruptMessage(unfinished)
      state.answering = null
      services.coop?.coopReleaseTurn()
      if (current.outcome) announceOutcome(thread, current.outcome)
      redraw()
      if (!message) void saveThread(thread)
    }
  }
  if (message && state.threads.includes(thread)) await saveAnswer(thread, { request, message })
  return current.outcome ?? { reason: stoppedText() }
}
