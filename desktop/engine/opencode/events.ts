import type { EngineError } from '../../../common/coding'
import { cutReasonOf } from '../../../common/cut-reason'
import { parseJson } from '../../../common/json'
import { newThoughtSplitter } from '../../../common/thoughts'
import { newAnswerStream } from '../answer-stream'
import { INTERRUPTED, whyStopped } from '../failure'
import { sendEvent } from '../session'
import type { OpencodeSession, OpenPart } from './session'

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

const fail = (session: OpencodeSession, error: EngineError) => {
  session.failure ??= error
  sendEvent(session, 'session.error', { error: session.failure })
}

/** Reads an error that opencode reports as JSON. Most are plain text, for which the result is empty. */
const errorIn = (text?: string): Partial<EngineError> => {
  const { error, ...own } = parseJson<{ error?: EngineError }>(text) ?? {}
  return error ?? own
}

/** The error to report. If our service refuses a request, its response has `words`. */
const failureOf = ({ name, data }: Failure) => {
  const { message, words } = errorIn(data?.responseBody)
  if (message && words) return { message, words }
  return { message: errorIn(data?.message).message || data?.message || name }
}

/** Separates thoughts from the answer, since many models write both into the same text. */
const separateThoughts = ({ kind, splitter }: OpenPart) => {
  const [thoughts, text] = [splitter.thoughts(), splitter.text()]
  return kind === 'text' ? { thoughts, text } : { thoughts: thoughts + text, text: '' }
}

/** Why the model stopped early; null if its answer is complete, if it calls a tool, or if it failed. */
const whyEnded = ({ end, answersWithText }: OpencodeSession) => {
  if (!end?.reason || ['tool-calls', 'error'].includes(end.reason)) return null
  const words = whyStopped(answersWithText.has(end.answer), cutReasonOf(end.reason))
  return words && { message: words.text, words }
}

/** `fullText` replaces the pieces of the text so far, since some of them may have been lost. */
const endPart = (session: OpencodeSession, id: string, fullText?: string) => {
  const part = session.parts.get(id)
  if (!part) return
  const { stream, messageID } = part
  if (fullText) {
    part.splitter = newThoughtSplitter()
    part.splitter.add(fullText)
  }
  part.splitter.end()
  session.parts.delete(id)
  const output = separateThoughts(part)
  if (output.text.trim()) session.answersWithText.add(messageID)
  stream.take(output)
  stream.end()
}

const takeText = (session: OpencodeSession, { id, type, messageID, time, text }: Part) => {
  if (!session.parts.has(id)) {
    const stream = newAnswerStream(session, id)
    session.parts.set(id, { kind: type as OpenPart['kind'], messageID, splitter: newThoughtSplitter(), stream })
  }
  if (time?.end) endPart(session, id, text)
}

/** Handlers that translate opencode's events about the answers of a session into our own, by type. */
export const ANSWER_HANDLERS = {
  'message.updated'(session: OpencodeSession, { info }: { info: Message }) {
    const { id, role, parentID = '', summary, finish } = info
    if (role === 'user' && !session.allPrompts.has(id)) {
      session.allPrompts.add(id)
      session.prompts.add(id)
    }
    if (summary === true || !session.prompts.has(parentID)) return
    session.answers.add(id)
    session.end = { answer: id, reason: finish }
  },
  'message.part.updated'(session: OpencodeSession, { part }: { part: Part }) {
    const isShown = ['text', 'reasoning'].includes(part.type) && !part.synthetic
    if (isShown && session.answers.has(part.messageID)) takeText(session, part)
  },
  'message.part.delta'({ parts }: OpencodeSession, { partID, delta }: { partID: string; delta: string }) {
    const part = parts.get(partID)
    part?.splitter.add(delta)
    part?.stream.take(separateThoughts(part))
  },
  'session.error'(session: OpencodeSession, { error }: { error?: Failure }) {
    if (!error || error.name === 'MessageAbortedError') return
    if (error.name === 'ContextOverflowError') session.overflow = failureOf(error)
    else fail(session, whyEnded(session) ?? failureOf(error))
  },
  'session.compacted'(session: OpencodeSession) {
    session.overflow = null
  },
}

/** Ends a turn with all of its open parts and calls, and resets the session for the next one. */
export const endTurn = (session: OpencodeSession) => {
  if (session.overflow && !session.failure) fail(session, session.overflow)
  for (const id of [...session.parts.keys()]) endPart(session, id)
  const stopReason = whyEnded(session)
  if (stopReason && !session.failure) fail(session, stopReason)
  const error = session.failure ?? INTERRUPTED
  for (const callID of [...session.calls.values()].flat()) {
    sendEvent(session, 'session.next.tool.failed', { callID, error })
  }
  if (session.failure) sendEvent(session, 'session.next.step.failed', { error })
  Object.assign(session, { state: 'idle', failure: null, overflow: null, end: null })
  session.turn.abort()
  const { calls, commands, refused, prompts, answers, answersWithText } = session
  for (const collection of [calls, commands, refused, prompts, answers, answersWithText]) collection.clear()
  sendEvent(session, 'session.idle', {})
}
