import type { ModelMessage } from '../../common/chat'
import type { Words } from '../../common/coding'
import { complete, searchWeb } from '../../common/completions'
import { Refusal } from '../api/refusal'
import { type Backend, type Caller, newApi, post } from '../api/route'
import type { Form } from './answer'
import { modelOf } from './chat'
import { forAgents, LIMIT, takeTurn } from './completions'
import type { WebSearch } from './helpers'
import type { Models } from './offer'
import { whileStreamed, whileWaited } from './waiting'

/** Programs retry after a 409, a 429 or a 503. So only a failure that may soon pass gets one of these, the 503. */
const forPrograms = (refusal: Refusal) => {
  const { status, refused } = refusal
  const as = (status: 402 | 503) => new Refusal(status, refused.error, refused.values)
  if (refused.after === 0) return as(503)
  if (status === 409)
    return new Refusal(404, 'A API não conhece este modelo. Escolha outro modelo ou confira o endereço da API.')
  return status === 429 ? as(402) : refusal
}

/** An error in the common format of model APIs. The desktop also needs the text to translate, and the status in streams. */
const errorOf = (refusal: Refusal) => {
  const { status, message, refused } = forPrograms(refusal)
  const words: Words = { text: refused.error, values: refused.values }
  return { status, refused: { error: { message, status, words } } }
}

const FORM: Form = { ...forAgents, refusal: refusal => errorOf(refusal).refused }

/** Routes for programs on people's own machines, above all coding agents. */
export const addPrograms = (backend: Backend, models: Models, web: WebSearch) => {
  const app = newApi(errorOf)
  const programs = { ...backend, app }

  const coderOf = async (caller: Caller) => {
    const api = await models.coder(caller)
    if (api) return api
    throw new Refusal(403, 'Sua conta não tem uma IA para agentes de código. Fale com quem administra o Velmora.')
  }

  post(programs, complete, { limit: LIMIT, devices: true }, async (request, caller, context) => {
    const api = await coderOf(caller)
    const { model: asked, messages, tools, stream, ...own } = request
    const model = modelOf(api.provider, asked)
    const ask = { model, messages: messages as ModelMessage[], tools, own }
    const to = stream ? { page: context.env.outgoing, form: FORM } : undefined
    const take = (signal: AbortSignal) => takeTurn(backend, caller, api, ask, signal, to)
    return stream ? whileStreamed(context, FORM, take) : whileWaited(context, take)
  })

  post(programs, searchWeb, { devices: true }, async ({ query }, caller, context) => {
    const { provider } = await coderOf(caller)
    await backend.access.search(caller.member!, provider)
    return whileWaited(context, async signal => ({ results: await web.find(query, signal) }))
  })

  backend.app.route('/', app)
}
