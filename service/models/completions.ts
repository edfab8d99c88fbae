import type { ModelMessage } from '../../common/chat'
import { type CompletionMessage, completeWithTools } from '../../common/completions'
import { addRoute, type Backend, type Caller } from '../api/route'
import { askAndRelay, type StreamFormat, type StreamTarget } from './answer'
import type { ModelRequest } from './ask-api'
import { modelGone, requireModel } from './chat'
import { textOf } from './message'
import type { Models } from './models'
import type { UsableApi } from './registry'
import { askAndCount } from './spending'
import { streamWhileConnected } from './while-connected'

/** Bytes of a request: room for the results of tools. */
export const MAX_BODY_BYTES = 48 * 1024 * 1024

type Fields = Record<string, unknown>

/** The common format of model APIs, with all fields that the API sent. */
export const agentFormat: StreamFormat = {
  piece({ thoughts, text, calls }, { choices, ...record }) {
    const [choice] = (choices as { message?: Fields; delta?: Fields }[] | null | undefined) ?? []
    if (!choice) return [{ ...record, choices: [] }]
    // Asked for a stream, an API may still answer in one piece, and some send a list of parts instead of a text.
    const { message, delta = message ?? {}, ...rest } = choice
    const { tool_calls: _, ...fields } = delta
    if (typeof fields.content !== 'string' && (text || 'content' in fields)) fields.content = text
    if (Array.isArray(delta.content) && thoughts) fields.reasoning_content = thoughts
    if (calls.length) fields.tool_calls = calls
    return [{ ...record, choices: [{ index: 0, ...rest, delta: fields }] }]
  },
  refusal: ({ status, refused }) => ({ status, ...refused }),
  waitRecord: velmora_rest => ({ choices: [], velmora_rest }),
  done: '[DONE]',
  end: '\n\n',
}

/** A request that ends with the person's message counts as a prompt. One that ends with a tool's result is a step of it. */
const kindOf = (messages: CompletionMessage[]) =>
  messages.findLast(({ role }) => role !== 'system')?.role === 'user' ? 'prompt' : 'step'

const questionIn = (messages: CompletionMessage[]) =>
  textOf(messages.findLast(({ role }) => role === 'user') ?? { content: '' })

/** Asks for an agent's next turn, counts it for the caller, and notes when the agent is done with the person's question. */
export const takeTurn = async (
  { access }: Backend,
  { member }: Caller,
  api: UsableApi,
  ask: ModelRequest,
  signal: AbortSignal,
  to?: StreamTarget,
) => {
  const { messages, own, tools } = ask
  const kind = kindOf(messages)
  const question = questionIn(messages)
  const begin = (tokens: number) => access.countRequest(member!, api.provider, kind, tokens, question)
  const answer = await askAndCount(begin, messages, signal, () => askAndRelay(api, ask, signal, to), { ...own, tools })
  const { choices, goesOn = !!choices?.[0]?.message?.tool_calls } = answer
  if (!goesOn) await access.endQuestion(member!, question)
  return answer
}

/** The route for the page's agents: the model calls tools, and the page runs them. */
export const addCompletions = (backend: Backend, models: Models) => {
  addRoute(backend, completeWithTools, { limit: MAX_BODY_BYTES }, async (request, caller, context) => {
    const api = await models.find(caller, request.provider)
    if (!api) throw modelGone()
    const messages = request.messages as ModelMessage[]
    const ask = { ...request, messages, model: requireModel(api.provider, request.model) }
    const to = { page: context.env.outgoing, form: agentFormat, ahead: [] }
    return streamWhileConnected(context, agentFormat, signal => takeTurn(backend, caller, api, ask, signal, to))
  })
}
