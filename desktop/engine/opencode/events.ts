import type { EngineError, EngineEvent } from '../../../common/coding'
import { type OutsideSession, turnOf } from './session'

interface Part {
  id: string
  messageID: string
  type: string
  text?: string
  synthetic?: boolean
  time?: { end?: number }
  tool?: string
  state?: {
    status: 'pending' | 'running' | 'completed' | 'error'
    input?: Record<string, unknown>
    error?: string
    /** Of a command. */
    metadata?: { exit?: number | null }
  }
}

/** What the outside program says of a session, as far as it matters here. */
export interface Said {
  sessionID?: string
  info?: { id: string; role?: string; parentID?: string }
  part?: Part
  partID?: string
  field?: string
  delta?: string
  status?: { type: string; message?: string }
  /** `responseBody` is what the API said, as it stands. */
  error?: { name: string; data?: { message?: string; responseBody?: string } }
}

type Tell = (event: EngineEvent) => void

/** A refusal of our own service comes with its words. */
const failureOf = ({ name, data }: NonNullable<Said['error']>): EngineError => {
  try {
    const { message, words } = JSON.parse(data?.responseBody ?? '').error
    if (words) return { message, words }
  } catch {
    // Most APIs have none, and some failures are the program's own.
  }
  return { message: data?.message || name }
}

const endPart = (session: OutsideSession, id: string, tell: Tell, whole?: string) => {
  const part = session.parts.get(id)
  if (!part) return
  session.parts.delete(id)
  const text = whole || part.text
  const named = { ...turnOf(session), assistantMessageID: part.messageID, text }
  if (part.kind === 'reasoning') tell({ type: 'session.next.reasoning.ended', data: { ...named, reasoningID: id } })
  else if (text) tell({ type: 'session.next.text.ended', data: { ...named, textID: id } })
}

const takeText = (session: OutsideSession, part: Part, tell: Tell) => {
  const kind = part.type as 'text' | 'reasoning'
  if (!session.parts.has(part.id)) {
    session.parts.set(part.id, { kind, messageID: part.messageID, text: '' })
    if (kind === 'reasoning') tell({ type: 'session.next.reasoning.started', data: turnOf(session) })
  }
  if (part.time?.end) endPart(session, part.id, tell, part.text)
}

/** A call has the id of its part: those of the models may begin anew in each reply. */
const takeTool = (session: OutsideSession, { tool = '', id: callID, state }: Part, tell: Tell) => {
  const { status, input = {}, error, metadata } = state ?? {}
  if (status === 'pending') return
  const call = { ...turnOf(session), callID }
  if (status === 'running') {
    if (session.calls.has(callID)) return
    session.calls.add(callID)
    tell({ type: 'session.next.tool.called', data: { ...call, tool, title: tool, input, args: input } })
  } else if (session.calls.delete(callID)) {
    const code = metadata?.exit
    if (status === 'completed') tell({ type: 'session.next.tool.success', data: { ...call, ...(code && { code }) } })
    else tell({ type: 'session.next.tool.failed', data: { ...call, error: { message: error ?? '' } } })
  }
}

/** A piece of a part that is being written. */
const pieceOf = (session: OutsideSession, id: string, delta: string): EngineEvent => {
  const { kind, messageID } = session.parts.get(id)!
  const named = { ...turnOf(session), assistantMessageID: messageID, delta }
  return kind === 'text'
    ? { type: 'session.next.text.delta', data: { ...named, textID: id } }
    : { type: 'session.next.reasoning.delta', data: { ...named, reasoningID: id } }
}

/** What the model is saying, with all of each part so far. */
export const sayingOf = (session: OutsideSession) =>
  [...session.parts].flatMap(([id, { text }]) => (text ? pieceOf(session, id, text) : []))

/** Tells in the words of both engines what the outside program says of a session's answer. */
export const translate = (session: OutsideSession, type: string, said: Said, tell: Tell) => {
  const { info, part, partID = '', delta, error, status } = said
  if (session.state === 'idle') return
  if (type === 'message.updated' && info) {
    if (info.role === 'assistant' && session.questions.has(info.parentID!)) session.answers.add(info.id)
    if (info.role !== 'user' || session.asked.has(info.id)) return
    session.asked.add(info.id)
    session.questions.add(info.id)
  } else if (type === 'message.part.updated' && part && session.answers.has(part.messageID)) {
    if (part.type === 'tool') takeTool(session, part, tell)
    else if (['text', 'reasoning'].includes(part.type) && !part.synthetic) takeText(session, part, tell)
  } else if (type === 'message.part.delta' && delta) {
    const open = session.parts.get(partID)
    if (!open) return
    open.text += delta
    tell(pieceOf(session, partID, delta))
  } else if (type === 'session.status' && status?.type === 'retry') {
    const error = { message: status.message ?? '' }
    tell({ type: 'session.next.retried', data: { ...turnOf(session), error } })
  } else if (type === 'session.error' && error && error.name !== 'MessageAbortedError') {
    session.failure ??= failureOf(error)
    tell({ type: 'session.error', data: { ...turnOf(session), error: session.failure } })
  }
}

export const INTERRUPTED: EngineError = { message: 'Interrompido pela pessoa.' }

/** Ends a turn with all that it left open, and forgets what belonged to it. */
export const endTurn = (session: OutsideSession, tell: Tell) => {
  const turn = turnOf(session)
  const error = session.failure ?? INTERRUPTED
  for (const id of [...session.parts.keys()]) endPart(session, id, tell)
  for (const callID of session.calls) {
    tell({ type: 'session.next.tool.failed', data: { ...turn, callID, error } })
  }
  if (session.failure) tell({ type: 'session.next.step.failed', data: { ...turn, error } })
  if (error !== INTERRUPTED) for (const id of session.questions) session.failures.set(id, error)
  Object.assign(session, { state: 'idle', failure: null })
  for (const of of [session.calls, session.waiting, session.questions, session.answers]) of.clear()
  tell({ type: 'session.idle', data: turn })
}
