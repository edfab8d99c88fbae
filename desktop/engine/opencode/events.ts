import type { EngineError, EngineEvent } from '../../../common/coding'
import { cutBy } from '../../../common/cut'
import { newWords } from '../../../common/thoughts'
import { BROKEN, GONE, WITHDRAWN, whyStopped } from '../failure'
import { newId } from '../id'
import { partsOf } from './patch'
import { type OpenPart, type OutsideSession, turnOf } from './session'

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

type Tell = (event: EngineEvent) => void

export const INTERRUPTED: EngineError = { message: 'Interrompido pela pessoa.' }

const fail = (session: OutsideSession, error: EngineError, tell: Tell) => {
  session.failure ??= error
  tell({ type: 'session.error', data: { ...turnOf(session), error: session.failure } })
}

const errorIn = (said = ''): Partial<EngineError> => {
  try {
    const { error, ...own } = JSON.parse(said)
    return error ?? own
  } catch {
    // Most failures are told in plain words.
    return {}
  }
}

/** What the program says of a call that failed, for people: its own words are for models, and in their language. */
const toolFailure = (message: string): EngineError =>
  message.startsWith('File not found') ? { message, words: GONE } : { message }

/** A refusal of our own service comes with its words, and one in the middle of an answer as JSON. */
const failureOf = ({ name, data }: NonNullable<Said['error']>): EngineError => {
  const { message, words } = errorIn(data?.responseBody)
  if (message && words) return { message, words }
  return { message: errorIn(data?.message).message || data?.message || name }
}

/** What a part has of thoughts and of the answer: many models write the ones in front of the other. */
const saidIn = ({ kind, words }: OpenPart) => {
  const [thoughts, text] = [words.thoughts(), words.text()]
  return kind === 'text' ? { thoughts, text } : { thoughts: thoughts + text, text: '' }
}

/** How the thoughts of a part are known, and its text. */
const namesIn = (session: OutsideSession, id: string) => {
  const named = { ...turnOf(session), assistantMessageID: session.parts.get(id)!.messageID }
  return { thought: { ...named, reasoningID: `${id} r` }, speech: { ...named, textID: id } }
}

/** What is new in a part since `before`. */
const newIn = (session: OutsideSession, id: string, before = { thoughts: '', text: '' }) => {
  const { thoughts, text } = saidIn(session.parts.get(id)!)
  const { thought, speech } = namesIn(session, id)
  const events: EngineEvent[] = []
  // What passed for the answer was thoughts.
  const isTaken = !!before.text && thoughts.length > before.thoughts.length
  if (isTaken) events.push({ type: 'session.next.text.ended', data: { ...speech, text: '' } })
  const more = thoughts.slice(before.thoughts.length)
  if (more) events.push({ type: 'session.next.reasoning.delta', data: { ...thought, delta: more } })
  const said = isTaken ? text : text.slice(before.text.length)
  if (said && thoughts && said === text)
    events.push({ type: 'session.next.reasoning.ended', data: { ...thought, text: thoughts } })
  if (said) events.push({ type: 'session.next.text.delta', data: { ...speech, delta: said } })
  return events
}

/** Why the model stopped before it was done; null for one that has said all, goes on or failed. */
const whyEnded = ({ end, spoke }: OutsideSession): EngineError | null => {
  if (!end?.reason || ['tool-calls', 'error'].includes(end.reason)) return null
  const words = whyStopped(spoke === end.answer, cutBy(end.reason))
  return words && { message: words.text, words }
}

const endPart = (session: OutsideSession, id: string, tell: Tell, whole?: string) => {
  const part = session.parts.get(id)
  if (!part) return
  const before = saidIn(part)
  if (whole) {
    part.words = newWords()
    part.words.add(whole)
  }
  part.words.end()
  const { thoughts, text } = saidIn(part)
  const { thought, speech } = namesIn(session, id)
  session.parts.delete(id)
  if (text.trim()) session.spoke = part.messageID
  if (thoughts) tell({ type: 'session.next.reasoning.ended', data: { ...thought, text: thoughts } })
  if (text || before.text) tell({ type: 'session.next.text.ended', data: { ...speech, text } })
}

const takeText = (session: OutsideSession, part: Part, tell: Tell) => {
  const kind = part.type as 'text' | 'reasoning'
  if (!session.parts.has(part.id)) {
    session.parts.set(part.id, { kind, messageID: part.messageID, words: newWords() })
    if (kind === 'reasoning') tell({ type: 'session.next.reasoning.started', data: turnOf(session) })
  }
  if (part.time?.end) endPart(session, part.id, tell, part.text)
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
export const tellCalled = (session: OutsideSession, key: string, tool: string, input: Input, tell: Tell) => {
  if (session.calls.has(key)) return
  const steps = toldAs(tool, input).map(([tool, input]) => {
    const call = { ...turnOf(session), callID: newId('call'), tool, title: tool, input, args: input }
    tell({ type: 'session.next.tool.called', data: call })
    return call.callID
  })
  session.calls.set(key, steps)
}

/** Tells what becomes of a call, which may be a helper's. */
export const takeTool = (session: OutsideSession, key: string, { tool = '', state }: Part, tell: Tell) => {
  const { status, input = {}, error, metadata } = state ?? {}
  if (status === 'pending') return
  // A call that the program can't make anything of becomes one of a tool that only says so.
  const isInvalid = tool === 'invalid'
  if (status === 'running' || isInvalid) tellCalled(session, key, isInvalid ? `${input.tool}` : tool, input, tell)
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
    const call = { ...turnOf(session), callID }
    if (status === 'completed' && !why.message)
      tell({ type: 'session.next.tool.success', data: { ...call, ...(code && { code }) } })
    else tell({ type: 'session.next.tool.failed', data: { ...call, error: why } })
  }
}

/** What the model is saying, with all of each part so far. */
export const sayingOf = (session: OutsideSession) => [...session.parts.keys()].flatMap(id => newIn(session, id))

/** Tells in the words of both engines what the outside program says of a session's answer. */
export const translate = (session: OutsideSession, type: string, said: Said, tell: Tell) => {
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
    if (part.type === 'tool') takeTool(session, callKey(session.id, part.callID), part, tell)
    else if (['text', 'reasoning'].includes(part.type) && !part.synthetic) takeText(session, part, tell)
  } else if (type === 'message.part.delta' && delta) {
    const open = session.parts.get(partID)
    if (!open) return
    const before = saidIn(open)
    open.words.add(delta)
    newIn(session, partID, before).forEach(tell)
  } else if (type === 'session.status' && status?.type === 'retry') {
    const error = { message: status.message ?? '' }
    tell({ type: 'session.next.retried', data: { ...turnOf(session), error } })
  } else if (type === 'session.error' && error && error.name !== 'MessageAbortedError') {
    if (error.name === 'ContextOverflowError') session.overflow = failureOf(error)
    else fail(session, whyEnded(session) ?? failureOf(error), tell)
  } else if (type === 'session.compacted') session.overflow = null
}

/** Ends a turn with all that it left open, and forgets what belonged to it. */
export const endTurn = (session: OutsideSession, tell: Tell) => {
  const turn = turnOf(session)
  if (session.overflow && !session.failure) fail(session, session.overflow, tell)
  for (const id of [...session.parts.keys()]) endPart(session, id, tell)
  const why = whyEnded(session)
  if (why && !session.failure) fail(session, why, tell)
  const error = session.failure ?? INTERRUPTED
  for (const callID of [...session.calls.values()].flat()) {
    tell({ type: 'session.next.tool.failed', data: { ...turn, callID, error } })
  }
  if (session.failure) tell({ type: 'session.next.step.failed', data: { ...turn, error } })
  Object.assign(session, { state: 'idle', failure: null, overflow: null, end: null })
  session.turn.abort()
  for (const of of [session.calls, session.commands, session.refused, session.questions, session.answers]) of.clear()
  tell({ type: 'session.idle', data: turn })
}
