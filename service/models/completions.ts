import type { ModelMessage } from '../../common/chat'
import { completeWithTools, type Turn } from '../../common/completions'
import { type Backend, type Caller, post } from '../api/route'
import { answerOnce, type Form, type Listener } from './answer'
import { modelOf, stale } from './chat'
import { textOf } from './message'
import type { Models } from './offer'
import type { UsableApi } from './registry'
import type { Ask } from './relay'
import { spend } from './spending'
import { whileStreamed } from './waiting'

/** Bytes of a request: room for the results of tools. */
export const LIMIT = 48 * 1024 * 1024

type Fields = Record<string, unknown>

/** The common format of model APIs, with all fields that the API sent. */
export const forAgents: Form = {
  piece({ thoughts, text, calls }, { choices, ...record }) {
    const [choice] = (choices as { message?: Fields; delta?: Fields }[] | null | undefined) ?? []
    if (!choice) return [{ ...record, choices: [] }]
    // Asked for a stream, an API may still answer in one piece, and some send a list of parts instead of a text.
    const { message, delta = message ?? {}, ...rest } = choice
    const { tool_calls: _, ...said } = delta
    if (typeof said.content !== 'string' && (text || 'content' in said)) said.content = text
    if (Array.isArray(delta.content) && thoughts) said.reasoning_content = thoughts
    if (calls.length) said.tool_calls = calls
    return [{ ...record, choices: [{ index: 0, ...rest, delta: said }] }]
  },
  refusal: ({ status, refused }) => ({ status, ...refused }),
  rest: velmora_rest => ({ choices: [], velmora_rest }),
  done: '[DONE]',
  end: '\n\n',
}

/** A request that ends with the person's message counts as a prompt. One that ends with a tool's result is a step of it. */
const kindOf = (messages: Turn[]) =>
  messages.findLast(({ role }) => role !== 'system')?.role === 'user' ? 'prompt' : 'step'

const questionIn = (messages: Turn[]) => textOf(messages.findLast(({ role }) => role === 'user') ?? { content: '' })

/** Asks for an agent's next turn, counts it for the caller, and notes when the agent is done with the person's question. */
export const takeTurn = async (
  { access }: Backend,
  { member }: Caller,
  api: UsableApi,
  ask: Ask,
  signal: AbortSignal,
  to?: Listener,
) => {
  const { messages, own, tools } = ask
  const kind = kindOf(messages)
  const question = questionIn(messages)
  const begin = (tokens: number) => access.begin(member!, api.provider, kind, tokens, question)
  const whole = await spend(begin, messages, signal, () => answerOnce(api, ask, signal, to), { ...own, tools })
  const { choices, goesOn = !!choices?.[0]?.message?.tool_calls } = whole
  if (!goesOn) await access.answered(member!, question)
  return whole
}

/** The route for the page's agents: the model calls tools, and the page runs them. */
export const addCompletions = (backend: Backend, models: Models) => {
  post(backend, completeWithTools, { limit: LIMIT }, async (request, caller, context) => {
    const api = await models.find(caller, request.provider)
    if (!api) throw stale()
    const messages = request.messages as ModelMessage[]
    const ask = { ...request, messages, model: modelOf(api.provider, request.model) }
    const to = { page: context.env.outgoing, form: forAgents, ahead: [] }
    return whileStreamed(context, forAgents, signal => takeTurn(backend, caller, api, ask, signal, to))
  })
}
