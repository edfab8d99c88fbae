import type { EngineError } from '../../../common/coding'
import { cutBy } from '../../../common/cut'
import { parsed } from '../../../common/json'
import { newWords } from '../../../common/thoughts'
import { BROKEN, GONE, INTERRUPTED, WITHDRAWN, whyStopped } from '../failure'
import { newId } from '../id'
import { tell } from '../session'
import { newSpeech } from '../speech'
import { partsOf } from './patch'
import type { OpenPart, OutsideSession } from './session'

interface Part {
  id: string
  messageID: string
  type: string
  text?: string
  synthetic?: boolean
  time?: { end?: number }
  tool?: string
  callID?: string
  state?: {
    status: 'pending' | 'running' | 'completed' | 'error'
    input?: Record<string, unknown>
    error?: string
    /** The code of a command, null for one that was ended, and the file that holds all of a long result. */
    metadata?: { exit?: number | null; outputPath?: string }
  }
}

/** What the outside program says of a session, as far as it matters here. */
export interface Said {
  sessionID?: string
  /** `summary` is `true` on what the program writes for itself when the conversation grows too long. */
  info?: { id: string; role?: string; parentID?: string; summary?: unknown; finish?: string }
  part?: Part
  partID?: string
  field?: string
  delta?: string
  status?: { type: string; message?: string }
  /** `responseBody` is what the API said, as it stands. */
  error?: { name: string; data?: { message?: string; responseBody?: string } }
}

const fail = (session: OutsideSession, error: EngineError) => {
  session.failure ??= error
  tell(session, 'session.error', { error: session.failure })
}

/** Most failures are told in plain words, and some as JSON. */
const errorIn = (said?: string): Partial<EngineError> => {
  const { error, ...own } = parsed<{ error?: EngineError }>(said) ?? {}
  return error ?? own
}

/** What the program says of a call that failed, for people: its own words are for models, and in their language. */
const toolFailure = (message: string) => (message.startsWith('File not found') ? { message, words: GONE } : { message })

/** A refusal of our own service comes with its words, and one in the middle of an answer as JSON. */
const failureOf = ({ name, data }: NonNullable<Said['error']>) => {
  const { message, words } = errorIn(data?.responseBody)
  if (message && words) return { message, words }
  return { message: errorIn(data?.message).message || data?.message || name }
}

/** What a part has of thoughts and of the answer: many models write the ones in front of the other. */
const saidIn = ({ kind, words }: OpenPart) => {
  const [thoughts, text] = [words.thoughts(), words.text()]
  return kind === 'text' ? { thoughts, text } : { thoughts: thoughts + text, text: '' }
}

/** Why the model stopped before it was done; null for one that has said all, goes on or failed. */
const whyEnded = ({ end, spoke }: OutsideSession) => {
  if (!end?.reason || ['tool-calls', 'error'].includes(end.reason)) return null
  const words = whyStopped(spoke === end.answer, cutBy(end.reason))
  return words && { message: words.text, words }
}

/** `whole` is all that it says, also what got lost on the way. */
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
  if (said.text.trim()) session.spoke = messageID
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

type Input = Record<string, unknown>

/** How a call is known in all of a session, whose helpers begin their ids anew. */
export const callKey = (sessionID?: string, callID?: string) => `${sessionID} ${callID}`

const PATCHED = { Add: 'write', Update: 'edit', Delete: 'delete' }

/** What a call is told as: a patch is a step for each of its files. */
const toldAs = (tool: string, input: Input): [tool: string, input: Input][] => {
  const parts = tool === 'apply_patch' ? partsOf(`${input.patchText}`) : []
  if (!parts.length) return [[tool, input]]
  return parts.map(({ kind, filePath, movesTo = filePath }) => [PATCHED[kind], { filePath: movesTo }])
}

/** A call begins. It may be told in more than one way, and models may begin their ids anew in each reply. */
export const tellCalled = (session: OutsideSession, key: string, tool: string, input: Input) => {
  if (session.calls.has(key)) return
  // The program ends the words that announce a call only behind it.
  for (const { speech } of session.parts.values()) speech.pause()
  const steps = toldAs(tool, input).map(([tool, input]) => {
    const callID = newId('call')
    tell(session, 'session.next.tool.called', { callID, tool, title: tool, input, args: input })
    return callID
  })
  session.calls.set(key, steps)
}

/** Tells what becomes of a call, which may be a helper's. */
export const takeTool = (session: OutsideSession, key: string, { tool = '', state }: Part) => {
  const { status, input = {}, error, metadata } = state ?? {}
  if (status === 'pending') return
  // A call that the program can't make anything of becomes one of a tool that only says so.
  const isInvalid = tool === 'invalid'
  if (status === 'running' || isInvalid) tellCalled(session, key, isInvalid ? `${input.tool}` : tool, input)
  const steps = session.calls.get(key)
  if (status === 'running' || !steps) return
  session.calls.delete(key)
  const code = metadata?.exit === null ? 1 : metadata?.exit
  const refused = session.refused.get(key)
  session.refused.delete(key)
  const own: EngineError = isInvalid ? { message: `${input.error}`, words: BROKEN } : toolFailure(error ?? '')
  // What was stopped counts as done for it.
  const why = [INTERRUPTED, WITHDRAWN].find(one => one === session.failure) ?? refused ?? own
  for (const callID of steps) {
    if (status === 'completed' && !why.message)
      tell(session, 'session.next.tool.success', { callID, ...(code && { code }) })
    else tell(session, 'session.next.tool.failed', { callID, error: why })
  }
}

/** Tells in the words of both engines what the outside program says of a session's answer. */
export const translate = (session: OutsideSession, type: string, said: Said) => {
  const { info, part, partID = '', delta, error, status } = said
  if (session.state === 'idle') return
  if (type === 'message.updated' && info) {
    const isAnswer = info.role === 'assistant' && info.summary !== true
    if (isAnswer && session.questions.has(info.parentID!)) {
      session.answers.add(info.id)
      session.end = { answer: info.id, reason: info.finish }
    }
    if (info.role !== 'user' || session.asked.has(info.id)) return
    session.asked.add(info.id)
    session.questions.add(info.id)
  } else if (type === 'message.part.updated' && part && session.answers.has(part.messageID)) {
    if (part.type === 'tool') takeTool(session, callKey(session.id, part.callID), part)
    else if (['text', 'reasoning'].includes(part.type) && !part.synthetic) takeText(session, part)
  } else if (type === 'message.part.delta' && delta) {
    const open = session.parts.get(partID)
    open?.words.add(delta)
    open?.speech.take(saidIn(open))
  } else if (type === 'session.status' && status?.type === 'retry') {
    tell(session, 'session.next.retried', { error: { message: status.message ?? '' } })
  } else if (type === 'session.error' && error && error.name !== 'MessageAbortedError') {
    if (error.name === 'ContextOverflowError') session.overflow = failureOf(error)
    else fail(session, whyEnded(session) ?? failureOf(error))
  } else if (type === 'session.compacted') session.overflow = null
}

/** Ends a turn with all that it left open, and forgets what belonged to it. */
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
  for (const of of [session.calls, session.commands, session.refused, session.questions, session.answers]) of.clear()
  tell(session, 'session.idle', {})
}
