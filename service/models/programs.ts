import type { ModelMessage } from '../../common/chat'
import type { TranslatableText } from '../../common/coding'
import { complete, searchWeb } from '../../common/completions'
import { Refusal } from '../api/refusal'
import { addRoute, type Backend, type Caller, newApi } from '../api/route'
import type { StreamFormat } from './answer'
import { requireModel } from './chat'
import { agentFormat, MAX_BODY_BYTES, takeTurn } from './completions'
import type { WebSearch } from './context-sources'
import type { Models } from './models'
import { streamWhileConnected, whileConnected } from './while-connected'

/** Programs retry after a 409, a 429 or a 503. So only a failure that may soon pass gets one of these, the 503. */
const refusalForPrograms = (refusal: Refusal) => {
  const { status, refused } = refusal
  const withStatus = (status: 402 | 503) => new Refusal(status, refused.error, refused.values)
  if (refused.after === 0) return withStatus(503)
  if (status === 409)
    return new Refusal(404, 'A API não conhece este modelo. Escolha outro modelo ou confira o endereço da API.')
  return status === 429 ? withStatus(402) : refusal
}

/** An error in the common format of model APIs. The desktop also needs the text to translate, and the status in streams. */
const errorOf = (refusal: Refusal) => {
  const { status, message, refused } = refusalForPrograms(refusal)
  const words: TranslatableText = { text: refused.error, values: refused.values }
  return { status, refused: { error: { message, status, words } } }
}

const PROGRAM_FORMAT: StreamFormat = { ...agentFormat, refusal: refusal => errorOf(refusal).refused }

/** Routes for programs on people's own machines, above all coding agents. */
export const addPrograms = (backend: Backend, models: Models, web: WebSearch) => {
  const app = newApi(errorOf)
  const programs = { ...backend, app }

  const coderOf = async (caller: Caller) => {
    const api = await models.coder(caller)
    if (api) return api
    throw new Refusal(403, 'Sua conta não tem uma IA para agentes de código. Fale com quem administra o Velmora.')
  }

  addRoute(programs, complete, { limit: MAX_BODY_BYTES, devices: true }, async (request, caller, context) => {
    const api = await coderOf(caller)
    const { model: asked, messages, tools, stream, ...own } = request
    const model = requireModel(api.provider, asked)
    const ask = { model, messages: messages as ModelMessage[], tools, own }
    const to = stream ? { page: context.env.outgoing, form: PROGRAM_FORMAT } : undefined
    const runTurn = (signal: AbortSignal) => takeTurn(backend, caller, api, ask, signal, to)
    return stream ? streamWhileConnected(context, PROGRAM_FORMAT, runTurn) : whileConnected(context, runTurn)
  })

  addRoute(programs, searchWeb, { devices: true }, async ({ query }, caller, context) => {
    const { provider } = await coderOf(caller)
    await backend.access.countSearch(caller.member!, provider)
    return whileConnected(context, async signal => ({ results: await web.find(query, signal) }))
  })

  backend.app.route('/', app)
}
