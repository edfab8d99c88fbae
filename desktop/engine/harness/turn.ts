import { setTimeout as wait } from 'node:timers/promises'
import { type CodeProvider, type EngineError, type EngineEvent, STEP_TEXT } from '../../../common/coding'
import { beginning } from '../../../common/text'
import { newId } from '../id'
import type { Models } from '../models'
import type { ToolServers } from '../servers'
import { argumentsOf, BUDGET, callTool, INTERRUPTED } from './call'
import { messagesFor } from './conversation'
import { askModel, type Reply } from './model'
import { type Session, type ToolCall, turnOf } from './session'
import type { HarnessSettings } from './settings'
import { schemaOf, toolsFor } from './tools'

/** What the turns of an engine share. */
export interface Engine {
  models: Models
  provider: CodeProvider | null
  settings: HarnessSettings
  servers: ToolServers
  tell: (event: EngineEvent) => void
}

/** Models refuse a conversation in which something isn't JSON, also when they wrote it themselves. */
const withoutArguments = (call: ToolCall) => ({ ...call, function: { ...call.function, arguments: '{}' } })

/** Milliseconds before a question that got lost goes out again. Together they outlast a minute without a network. */
const PAUSES = [1000, 2000, 4000, 8000, 15_000, 30_000, 30_000]

/** Whether a connection broke, or a proxy had no service behind it: nobody has refused anything. */
const isLost = ({ code, status }: { code?: string; status?: number }) =>
  status ? [502, 503, 504].includes(status) : typeof code === 'string'

/** Lets the model work until it has nothing more to do: it says something, calls tools, reads what they gave, and goes on. */
const work = async (session: Session, engine: Engine, signal: AbortSignal) => {
  const { settings, models, provider, servers, tell } = engine
  const { trajectory, history, turno } = session
  const turn = turnOf(session)
  const { desligados, config } = settings.plugins
  const most = desligados.has('agent-loop') ? 1 : Math.floor(Math.max(1, config.maxIter))
  const room = { left: BUDGET }

  const ask = async (tools?: object[], [pause, ...later] = PAUSES): Promise<Reply> => {
    const inicio = Date.now()
    const question = { model: session.modelo, messages: messagesFor(session, settings), tools }
    const asking = { models, provider, effort: settings.esforco, session, tell, signal }
    const { reply, failure } = await askModel(question, asking)
    const { usage, ttft, content } = reply
    const { prompt_tokens = 0, completion_tokens = 0, prompt_tokens_details } = usage ?? {}
    const tokens = { in: prompt_tokens, out: completion_tokens, cache: prompt_tokens_details?.cached_tokens ?? 0 }
    trajectory.add(turno, { tipo: 'modelo', inicio, fim: Date.now(), ttft, ...tokens })
    if (content.trim())
      trajectory.add(turno, { tipo: 'assistant', ts: Date.now(), texto: beginning(content, STEP_TEXT) })
    if (!failure) return reply
    // The person has read none of it, so they read nothing twice.
    if (pause && !content && isLost(failure) && !signal.aborted) {
      const message = models.isLocal ? 'O servidor local não responde.' : 'Falha de conexão. Verifique sua internet.'
      tell({ type: 'session.next.retried', data: { ...turn, error: { message } } })
      await wait(pause, undefined, { signal })
      return ask(tools, later)
    }
    // The person has read it, and may speak of it in the next turn.
    if (content.trim()) history.push({ role: 'assistant', content })
    throw failure
  }

  const callAll = async (reply: Reply) => {
    const ids = new Set<string>()
    const calls = reply.tool_calls.map(call => {
      // Each result names its call.
      const id = call.id && !ids.has(call.id) ? call.id : newId('call')
      ids.add(id)
      return { ...call, id }
    })
    history.push({
      role: 'assistant',
      content: reply.content,
      tool_calls: calls.map(call => (call.function.arguments && argumentsOf(call) ? call : withoutArguments(call))),
      ...(reply.reasoning_content && { reasoning_content: reply.reasoning_content }),
    })
    const job = { session, settings, models, tell, signal }
    for (const call of calls) {
      const isCut = reply.isFull && call === calls.at(-1)
      const content = await callTool(call, job, servers, room, isCut)
      history.push({ role: 'tool', tool_call_id: call.id, content })
    }
    signal.throwIfAborted()
  }

  for (let round = 0; round < most; round++) {
    const reply = await ask([...toolsFor(settings, servers, models.isLocal).values()].map(schemaOf))
    if (!reply.tool_calls.length) {
      if (reply.content.trim()) history.push({ role: 'assistant', content: reply.content })
      return
    }
    await callAll(reply)
  }
  const { content } = await ask()
  const closing = content || 'Limite de iterações atingido — resumo indisponível.'
  if (!content) trajectory.add(turno, { tipo: 'assistant', ts: Date.now(), texto: closing })
  history.push({ role: 'assistant', content: closing })
}

/** Takes one turn of a session, which is marked as running, and frees it however the turn ends. */
export const takeTurn = async (session: Session, engine: Engine, turn: AbortController) => {
  const { tell } = engine
  const told = turnOf(session)
  try {
    await work(session, engine, turn.signal)
  } catch (failure) {
    const { message, words } = failure as EngineError
    const error = turn.signal.aborted ? { message: INTERRUPTED } : { message, words }
    if (!turn.signal.aborted) {
      const last = session.history.findLast(entry => entry.role !== 'tool')
      if (last) last.failure = error
      tell({ type: 'session.error', data: { ...told, error } })
    }
    tell({ type: 'session.next.step.failed', data: { ...told, error } })
  }
  session.running = null
  const last = session.history.findLast(entry => entry.role === 'assistant')
  if (last) last.completed = Date.now()
  tell({ type: 'session.idle', data: told })
}
