import { argumentsOf, type ToolCall } from '../../../common/calls'
import { type EngineError, MAX_STEP_CHARS } from '../../../common/coding'
import { isTooLong } from '../../../common/completions'
import { cutReasonOf } from '../../../common/cut-reason'
import { delay } from '../../../common/delay'
import { mergeFields, type Reply } from '../../../common/reply'
import { beginning } from '../../../common/text'
import { failure, INTERRUPTED, whyStopped } from '../failure'
import { messageOf, sendEvent } from '../session'
import { callTool, MAX_TURN_CHARS } from './call'
import { messagesForModel, smallerBudget } from './conversation'
import { askModel } from './model'
import type { HarnessSession, HistoryEntry } from './session'
import { schemaOf, toolsFor } from './tools'
import type { EngineContext } from './tools/tool'

/** Replaces arguments that aren't valid JSON: models refuse these in a conversation, even if they wrote them themselves. */
const withoutArguments = (call: ToolCall) => ({ ...call, function: { ...call.function, arguments: '{}' } })

/** How long to wait before each repetition of a lost request, in ms. In total, that outlasts a minute without a network. */
const RETRY_PAUSES_MS = [1000, 2000, 4000, 8000, 15_000, 30_000, 30_000]

/** Whether a request failed because of the network or a gateway, so that repeating it may help. */
const mayRetry = ({ code, status }: { code?: string; status?: number }) =>
  status ? [502, 503, 504].includes(status) : typeof code === 'string'

/** The longest reply in tokens, thoughts included, and the number of replies in which a longer answer may come. */
const MAX_REPLY_TOKENS = 8192
const MAX_REPLY_PARTS = 5

/** The last answer if it was cut off, so that the model has to continue it. */
const unfinishedAnswer = (history: HistoryEntry[]) => {
  const last = history.at(-1)
  return last?.role === 'assistant' && last.unfinishedPartId ? last : undefined
}

/** Adds a reply to the history. If it continues an answer, both become one. */
const addReply = (history: HistoryEntry[], { text, calls, back }: Reply, from: string, unfinishedPartId?: string) => {
  const unfinished = unfinishedAnswer(history)
  const fields = { ...unfinished?.back }
  mergeFields(fields, back)
  const content = (unfinished?.content ?? '') + text
  if (unfinished) history.pop()
  history.push({
    role: 'assistant',
    content,
    back: fields,
    from,
    unfinishedPartId,
    ...(calls.length && { tool_calls: calls }),
  })
}

/** Runs the loop of an agent: the model answers or calls tools, and gets their results, until it has finished. */
const runAgentLoop = async (session: HarnessSession, engine: EngineContext, signal: AbortSignal) => {
  const { settings, models, servers } = engine
  const context = { ...engine, session, signal }
  const { trajectory, history, turno } = session
  const { desligados, config } = settings.plugins
  const maxRounds = desligados.has('agent-loop') ? 1 : Math.floor(Math.max(1, config.maxIter))
  const resultBudget = { left: MAX_TURN_CHARS }

  let max_tokens = MAX_REPLY_TOKENS
  let stream = true
  /** Set once the model has refused a conversation as too long, since its limit isn't known before that. */
  let budget: number | undefined

  const requestReply = async (
    tools?: object[],
    [pauseMs, ...laterPauses] = RETRY_PAUSES_MS,
  ): Promise<Reply & { part: string }> => {
    const inicio = Date.now()
    const { modelo } = session
    const request = { model: modelo, messages: messagesForModel(session, settings, budget), tools, max_tokens, stream }
    const last = unfinishedAnswer(history)
    const unfinished = last && { id: last.unfinishedPartId!, text: last.content }
    const { reply, failure: problem, ttft, part } = await askModel(request, context, unfinished)
    const { usage, text: content } = reply
    const { prompt_tokens = 0, completion_tokens = 0, prompt_tokens_details } = usage ?? {}
    const tokens = { in: prompt_tokens, out: completion_tokens, cache: prompt_tokens_details?.cached_tokens ?? 0 }
    trajectory.add(turno, { tipo: 'modelo', inicio, fim: Date.now(), ttft, ...tokens })
    if (content.trim())
      trajectory.add(turno, { tipo: 'assistant', ts: Date.now(), texto: beginning(content, MAX_STEP_CHARS) })
    if (!problem) return { ...reply, part }
    const smaller = !content && isTooLong(problem.message) && smallerBudget(history, budget)
    if (smaller) {
      budget = smaller
      return requestReply(tools)
    }
    // The person hasn't seen any text yet, so the repetition doesn't show one twice.
    if (pauseMs && !content && mayRetry(problem) && !signal.aborted) {
      const { words } = problem
      const fallback = models.isLocal ? 'O servidor local não responde.' : 'Falha de conexão. Verifique sua internet.'
      const error = { message: words ? problem.message : fallback, words }
      sendEvent(session, 'session.next.retried', { error })
      await delay(pauseMs, signal)
      return requestReply(tools, laterPauses)
    }
    // The person has read this text, and may refer to it in the next turn.
    if (content.trim()) addReply(history, { ...reply, calls: [] }, modelo)
    throw problem
  }

  const runCalls = async (reply: Reply) => {
    const calls = reply.calls.map(call =>
      call.function.arguments.trim() && argumentsOf(call.function.arguments) ? call : withoutArguments(call),
    )
    addReply(history, { ...reply, calls }, session.modelo)
    for (const call of reply.calls) {
      const isCut = cutReasonOf(reply.finishReason) === 'length' && call === reply.calls.at(-1)
      const content = await callTool(call, context, resultBudget, isCut)
      history.push({ role: 'tool', tool_call_id: call.id, content })
    }
    signal.throwIfAborted()
  }

  /** How many replies in a row were cut off or empty. */
  let incompleteReplies = 0
  for (let round = 0; round < maxRounds; round++) {
    const reply = await requestReply([...toolsFor(settings, servers, models.isLocal).values()].map(schemaOf))
    if (reply.calls.length) {
      await runCalls(reply)
      incompleteReplies = 0
      continue
    }
    const cutReason = cutReasonOf(reply.finishReason)
    const hasText = !!reply.text.trim()
    if (hasText) addReply(history, reply, session.modelo, cutReason === 'length' ? reply.part : undefined)
    const stopReason = whyStopped(hasText, cutReason)
    if (!stopReason) return
    if (cutReason === 'content_filter' || ++incompleteReplies >= (hasText ? MAX_REPLY_PARTS : 2))
      throw failure(stopReason)
    if (hasText) continue
    // Either the thoughts alone reached the token limit, or the stream got lost on the way.
    if (cutReason) max_tokens = 4 * MAX_REPLY_TOKENS
    else stream = false
  }
  const reply = await requestReply()
  const text = reply.text || 'Limite de iterações atingido — resumo indisponível.'
  if (!reply.text) {
    trajectory.add(turno, { tipo: 'assistant', ts: Date.now(), texto: text })
    session.messages.set(reply.part, messageOf('assistant', text))
  }
  addReply(history, { ...reply, text, calls: [] }, session.modelo)
}

/** Runs one turn of a session, whose `runningTurn` is already set, and clears that however the turn ends. */
export const runTurn = async (session: HarnessSession, engine: EngineContext, signal: AbortSignal) => {
  try {
    await runAgentLoop(session, engine, signal)
  } catch (failure) {
    const { message, words } = failure as EngineError
    const error = signal.aborted ? INTERRUPTED : { message, words }
    if (!signal.aborted) sendEvent(session, 'session.error', { error })
    sendEvent(session, 'session.next.step.failed', { error })
  }
  session.runningTurn = null
  sendEvent(session, 'session.idle', {})
}
