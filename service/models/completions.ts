import type { ModelMessage } from '../../common/chat'
import { completeWithTools, type Turn } from '../../common/completions'
import type { ModelProvider } from '../../common/models'
import { type Backend, type Caller, post } from '../api/route'
import { answerOnce } from './answer'
import { modelOf, stale } from './chat'
import { textOf } from './message'
import type { Models } from './offer'
import { type Answered, spend } from './spending'
import { whileWaited } from './waiting'

/** Room for what tools gave back. */
export const LIMIT = 48 * 1024 * 1024

/** An agent's turn is a prompt, and all that follow upon what its tools gave are steps of it. */
const kindOf = (messages: Turn[]) =>
  messages.findLast(({ role }) => role !== 'system')?.role === 'user' ? 'prompt' : 'step'

const questionIn = (messages: Turn[]) => textOf(messages.findLast(({ role }) => role === 'user') ?? { content: '' })

/** A turn of an agent on somebody's account: how it is let through, and what is noted of its answer. */
export const agentTurn = ({ access }: Backend, { member }: Caller, api: ModelProvider, messages: Turn[]) => {
  const kind = kindOf(messages)
  const question = questionIn(messages)
  return {
    begin: (tokens: number) => access.begin(member!, api, kind, tokens, question),
    async note({ choices, goesOn = !!choices?.[0]?.message?.tool_calls }: Answered) {
      if (!goesOn) await access.answered(member!, question)
    },
  }
}

/** The turns of an agent: a model that calls tools, which the page carries out. */
export const addCompletions = (backend: Backend, models: Models) => {
  post(backend, completeWithTools, { limit: LIMIT }, async (request, caller, context) => {
    const api = await models.find(caller, request.provider)
    if (!api) throw stale()
    const messages = request.messages as ModelMessage[]
    const { begin, note } = agentTurn(backend, caller, api.provider, request.messages)
    return whileWaited(context, async signal => {
      const answer = async () =>
        answerOnce(api, { ...request, messages, model: modelOf(api.provider, request.model) }, signal)
      const whole = await spend(begin, messages, signal, answer, { tools: request.tools })
      await note(whole)
      return whole
    })
  })
}
