import type { EngineError } from '../../../common/coding'
import { cutBy } from '../../../common/cut'
import { parsed } from '../../../common/json'
import { newWords } from '../../../common/thoughts'
import { INTERRUPTED, whyStopped } from '../failure'
import { tell } from '../session'
import { newSpeech } from '../speech'
import type { OpenPart, OutsideSession } from './session'

/** `responseBody` is the unchanged response of the API. */
interface Failure {
  name: string
  data?: { message?: string; responseBody?: string }
}

/** `summary` is true for a message in which opencode sums up a conversation that has grown too long. */
interface Message {
  id: string
  role: string
  parentID?: string
  summary?: unknown
  finish?: string
}

interface Part {
  id: string
  messageID: string
  type: string
  text?: string
  synthetic?: boolean
  time?: { end?: number }
}

const fail = (session: OutsideSession, error: EngineError) => {
  session.failure ??= error
  tell(session, 'session.error', { error: session.failure })
}

/** Reads an error that opencode reports as JSON. Most are plain text, for which the result is empty. */
const errorIn = (said?: string): Partial<EngineError> => {
  const { error, ...own } = parsed<{ error?: EngineError }>(said) ?? {}
  return error ?? own
}

/** The error to report. If our service refuses a request, its response has `words`. */
const failureOf = ({ name, data }: Failure) => {
  const { message, words } = errorIn(data?.responseBody)
  if (message && words) return { message, words }
  return { message: errorIn(data?.message).message || data?.message || name }
}

/** Separates thoughts from the answer, since many models write both into the same text. */
const saidIn = ({ kind, words }: OpenPart) => {
  const [thoughts, text] = [words.thoughts(), words.text()]
  return kind === 'text' ? { thoughts, text } : { thoughts: thoughts + text, text: '' }
}

/** Why the model stopped early; null if its answer is complete, if it calls a tool, or if it failed. */
const whyEnded = ({ end, spoke }: OutsideSession) => {
  if (!end?.reason || ['tool-calls', 'error'].includes(end.reason)) return null
  const words = whyStopped(spoke.has(end.answer), cutBy(end.reason))
  return words && { message: words.text, words }
}

/** `whole` is the complete text, which replaces the pieces, since some of them may have been lost. */
const endPart = (session: OutsideSession, id: string, whole?: string) => {
  const part = session.parts.get(id)
  if (!part) return
  const { speech, messageID } = part
  if (whole) {
    part.words = newWords()
    part.words.add(whole)
  }
  part.words.end()
  session.parts.delete(id)
  const said = saidIn(part)
  if (said.text.trim()) session.spoke.add(messageID)
  speech.take(said)
  speech.end()
}

const takeText = (session: OutsideSession, { id, type, messageID, time, text }: Part) => {
  if (!session.parts.has(id)) {
    const speech = newSpeech(session, id)
    session.parts.set(id, { kind: type as OpenPart['kind'], messageID, words: newWords(), speech })
  }
  if (time?.end) endPart(session, id, text)
}

/** Handlers that translate opencode's events about the answers of a session into our own, by type. */
export const ANSWERS = {
  'message.updated'(session: OutsideSession, { info }: { info: Message }) {
    const { id, role, parentID = '', summary, finish } = info
    if (role === 'user' && !session.asked.has(id)) {
      session.asked.add(id)
      session.questions.add(id)
    }
    if (summary === true || !session.questions.has(parentID)) return
    session.answers.add(id)
    session.end = { answer: id, reason: finish }
  },
  'message.part.updated'(session: OutsideSession, { part }: { part: Part }) {
    const isSaid = ['text', 'reasoning'].includes(part.type) && !part.synthetic
    if (isSaid && session.answers.has(part.messageID)) takeText(session, part)
  },
  'message.part.delta'({ parts }: OutsideSession, { partID, delta }: { partID: string; delta: string }) {
    const open = parts.get(partID)
    open?.words.add(delta)
    open?.speech.take(saidIn(open))
  },
  'session.error'(session: OutsideSession, { error }: { error?: Failure }) {
    if (!error || error.name === 'MessageAbortedError') return
    if (error.name === 'ContextOverflowError') session.overflow = failureOf(error)
    else fail(session, whyEnded(session) ?? failureOf(error))
  },
  'session.compacted'(session: OutsideSession) {
    session.overflow = null
  },
}

/** Ends a turn with all of its open parts and calls, and resets the session for the next one. */
export const endTurn = (session: OutsideSession) => {
  if (session.overflow && !session.failure) fail(session, session.overflow)
  for (const id of [...session.parts.keys()]) endPart(session, id)
  const why = whyEnded(session)
  if (why && !session.failure) fail(session, why)
  const error = session.failure ?? INTERRUPTED
  for (const callID of [...session.calls.values()].flat()) {
    tell(session, 'session.next.tool.failed', { callID, error })
  }
  if (session.failure) tell(session, 'session.next.step.failed', { error })
  Object.assign(session, { state: 'idle', failure: null, overflow: null, end: null })
  session.turn.abort()
  const { calls, commands, refused, questions, answers, spoke } = session
  for (const collection of [calls, commands, refused, questions, answers, spoke]) collection.clear()
  tell(session, 'session.idle', {})
}
