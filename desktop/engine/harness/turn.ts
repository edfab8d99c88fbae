import { argumentsOf, type ToolCall } from '../../../common/calls'
import { type EngineError, STEP_TEXT } from '../../../common/coding'
import { isTooLong } from '../../../common/completions'
import { cutBy } from '../../../common/cut'
import { pause } from '../../../common/pause'
import { addTo, type Reply } from '../../../common/reply'
import { beginning } from '../../../common/text'
import { failure, INTERRUPTED, whyStopped } from '../failure'
import { messageOf, tell } from '../session'
import { BUDGET, callTool } from './call'
import { halved, messagesFor } from './conversation'
import { askModel } from './model'
import type { Entry, HarnessSession } from './session'
import { schemaOf, toolsFor } from './tools'
import type { Engine } from './tools/tool'

/** Replaces arguments that aren't valid JSON: models refuse these in a conversation, even if they wrote them themselves. */
const withoutArguments = (call: ToolCall) => ({ ...call, function: { ...call.function, arguments: '{}' } })

/** How long to wait before each repetition of a lost request, in ms. In total, that outlasts a minute without a network. */
const PAUSES = [1000, 2000, 4000, 8000, 15_000, 30_000, 30_000]

/** Whether a request failed because of the network or a gateway, so that repeating it may help. */
const isLost = ({ code, status }: { code?: string; status?: number }) =>
  status ? [502, 503, 504].includes(status) : typeof code === 'string'

/** The longest reply in tokens, thoughts included, and the number of replies in which a longer answer may come. */
const LONGEST = 8192
const MOST_PARTS = 5

/** The last answer if it was cut off, so that the model has to continue it. */
const begunIn = (history: Entry[]) => {
  const last = history.at(-1)
  return last?.role === 'assistant' && last.goesOn ? last : undefined
}

/** Adds a reply to the history. If it continues an answer, both become one. */
const keep = (history: Entry[], { text, calls, back }: Reply, from: string, goesOn?: string) => {
  const begun = begunIn(history)
  const all = { ...begun?.back }
  addTo(all, back)
  const content = (begun?.content ?? '') + text
  if (begun) history.pop()
  history.push({ role: 'assistant', content, back: all, from, goesOn, ...(calls.length && { tool_calls: calls }) })
}

/** Runs the loop of an agent: the model answers or calls tools, and gets their results, until it has finished. */
const work = async (session: HarnessSession, engine: Engine, signal: AbortSignal) => {
  const { settings, models, servers } = engine
  const job = { ...engine, session, signal }
  const { trajectory, history, turno } = session
  const { desligados, config } = settings.plugins
  const most = desligados.has('agent-loop') ? 1 : Math.floor(Math.max(1, config.maxIter))
  const room = { left: BUDGET }

  let max_tokens = LONGEST
  let stream = true
  /** Set once the model has refused a conversation as too long, since its limit isn't known before that. */
  let budget: number | undefined

  const ask = async (tools?: object[], [time, ...later] = PAUSES): Promise<Reply & { part: string }> => {
    const inicio = Date.now()
    const { modelo } = session
    const question = { model: modelo, messages: messagesFor(session, settings, budget), tools, max_tokens, stream }
    const last = begunIn(history)
    const begun = last && { id: last.goesOn!, text: last.content }
    const { reply, failure: trouble, ttft, part } = await askModel(question, job, begun)
    const { usage, text: content } = reply
    const { prompt_tokens = 0, completion_tokens = 0, prompt_tokens_details } = usage ?? {}
    const tokens = { in: prompt_tokens, out: completion_tokens, cache: prompt_tokens_details?.cached_tokens ?? 0 }
    trajectory.add(turno, { tipo: 'modelo', inicio, fim: Date.now(), ttft, ...tokens })
    if (content.trim())
      trajectory.add(turno, { tipo: 'assistant', ts: Date.now(), texto: beginning(content, STEP_TEXT) })
    if (!trouble) return { ...reply, part }
    const less = !content && isTooLong(trouble.message) && halved(history, budget)
    if (less) {
      budget = less
      return ask(tools)
    }
    // The person hasn't seen any text yet, so the repetition doesn't show one twice.
    if (time && !content && isLost(trouble) && !signal.aborted) {
      const { words } = trouble
      const otherwise = models.isLocal ? 'O servidor local não responde.' : 'Falha de conexão. Verifique sua internet.'
      const error = { message: words ? trouble.message : otherwise, words }
      tell(session, 'session.next.retried', { error })
      await pause(time, signal)
      return ask(tools, later)
    }
    // The person has read this text, and may refer to it in the next turn.
    if (content.trim()) keep(history, { ...reply, calls: [] }, modelo)
    throw trouble
  }

  const callAll = async (reply: Reply) => {
    const calls = reply.calls.map(call =>
      call.function.arguments && argumentsOf(call.function.arguments) ? call : withoutArguments(call),
    )
    keep(history, { ...reply, calls }, session.modelo)
    for (const call of reply.calls) {
      const isCut = cutBy(reply.end) === 'length' && call === reply.calls.at(-1)
      const content = await callTool(call, job, room, isCut)
      history.push({ role: 'tool', tool_call_id: call.id, content })
    }
    signal.throwIfAborted()
  }

  /** How many replies in a row were cut off or empty. */
  let parts = 0
  for (let round = 0; round < most; round++) {
    const reply = await ask([...toolsFor(settings, servers, models.isLocal).values()].map(schemaOf))
    if (reply.calls.length) {
      await callAll(reply)
      parts = 0
      continue
    }
    const cut = cutBy(reply.end)
    const isSaid = !!reply.text.trim()
    if (isSaid) keep(history, reply, session.modelo, cut === 'length' ? reply.part : undefined)
    const why = whyStopped(isSaid, cut)
    if (!why) return
    if (cut === 'content_filter' || ++parts >= (isSaid ? MOST_PARTS : 2)) throw failure(why)
    if (isSaid) continue
    // Either the thoughts alone reached the token limit, or the stream got lost on the way.
    if (cut) max_tokens = 4 * LONGEST
    else stream = false
  }
  const reply = await ask()
  const text = reply.text || 'Limite de iterações atingido — resumo indisponível.'
  if (!reply.text) {
    trajectory.add(turno, { tipo: 'assistant', ts: Date.now(), texto: text })
    session.said.set(reply.part, messageOf('assistant', text))
  }
  keep(history, { ...reply, text, calls: [] }, session.modelo)
}

/** Runs one turn of a session, whose `running` is already set, and clears that however the turn ends. */
export const takeTurn = async (session: HarnessSession, engine: Engine, signal: AbortSignal) => {
  try {
    await work(session, engine, signal)
  } catch (failure) {
    const { message, words } = failure as EngineError
    const error = signal.aborted ? INTERRUPTED : { message, words }
    if (!signal.aborted) tell(session, 'session.error', { error })
    tell(session, 'session.next.step.failed', { error })
  }
  session.running = null
  tell(session, 'session.idle', {})
}
