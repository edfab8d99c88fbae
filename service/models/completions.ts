import type { Hono } from 'hono'
import type { ModelMessage } from '../../common/chat'
import { completeWithTools } from '../../common/completions'
import { type Backend, post } from '../api/route'
import { readCompletion } from './answer'
import { modelOf, stale } from './chat'
import { demonstrateTurn } from './demonstration'
import type { Models } from './offer'
import { askApi } from './relay'
import { spend } from './spending'
import { whileWaited } from './waiting'

/** Room for what tools gave back. */
const LIMIT = 48 * 1024 * 1024

/** The turns of an agent: a model that calls tools, which the page carries out. */
export const addCompletions = (app: Hono, backend: Backend, models: Models) => {
  const silence = backend.settings.MODEL_SILENCE_SECONDS * 1000

  post(app, backend, completeWithTools, { limit: LIMIT }, async (request, caller, context) => {
    const api = await models.find(caller, request.provider)
    if (!api) throw stale()
    const messages = request.messages as ModelMessage[]
    const rest = { messages, stream: false, tracker: false, search: false }
    const answer = async (signal: AbortSignal) => {
      if (api.demonstration) return demonstrateTurn(request.messages, request.tools ?? [])
      const ask = { ...request, ...rest, model: modelOf(api.provider, request.model) }
      return readCompletion(await askApi(api, ask, { silence, signal }), api.key)
    }
    const asksFor = request.messages.findLast(({ role }) => role !== 'system')?.role === 'user' ? 'prompt' : 'step'
    const begin = (tokens: number) => backend.access.begin(caller.member!, api.provider, asksFor, tokens)
    return whileWaited(context, signal => spend(begin, messages, signal, () => answer(signal)))
  })
}
