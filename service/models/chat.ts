import type { HttpBindings } from '@hono/node-server'
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response'
import { chat, followed } from '../../common/chat'
import type { ModelProvider } from '../../common/models'
import { Refusal } from '../api/refusal'
import { type Backend, post } from '../api/route'
import { forPage, passOn, readCompletion, saidIn, tellRest } from './answer'
import type { Instructions, Knowledge, WebSearch } from './helpers'
import { letGo, tellBefore, whole } from './message'
import type { Models } from './offer'
import { askApi } from './relay'
import { type Answered, spend } from './spending'
import { keepAlive, whileWaited } from './waiting'

/** Room for a long history with several pictures in it. */
const LIMIT = 48 * 1024 * 1024

export const stale = () => new Refusal(409, 'MODEL_CATALOG_STALE')

/** The model to ask: the one that was chosen, if the API still has it. */
export const modelOf = (
  { models, defaultModel, visionModel, modelsComplete, modelUpdate }: ModelProvider,
  asked: string,
) => {
  const model = asked || defaultModel || models[0]
  if (!model) throw new Refusal(400, 'Esta API não tem nenhum modelo. Adicione um em Configurações → IA.')
  const gone = modelsComplete ? !models.includes(model) : modelUpdate?.removed.includes(model)
  if (gone && model !== visionModel) throw stale()
  return model
}

export const addChat = (
  backend: Backend,
  models: Models,
  instructions: Instructions,
  knowledge: Knowledge,
  web: WebSearch,
) => {
  post(backend, chat, { limit: LIMIT, guests: true }, async (request, caller, context) => {
    if (!request.provider) throw new Refusal(400, 'Nenhuma IA escolhida. Escolha uma no seletor de IA do chat.')
    const api = await models.find(caller, request.provider)
    if (!api) throw stale()
    const { outgoing } = context.env as HttpBindings
    // A guest belongs to no organisation: their answers follow the platform's text alone, which their browser never gets.
    const wanted = caller.member!.host && (await instructions.for(null))
    if (wanted) {
      const { messages } = request
      const at = messages.findIndex(({ role }) => role !== 'system')
      messages.splice(at, 0, { role: 'system', content: followed(wanted) })
    }

    const answerIn = async (signal: AbortSignal) => {
      const known = await knowledge.join(caller, request)
      const { features } = await backend.access.rightsOf(caller.member!)
      const search = request.search && features.busca
      const isHelped = search && request.stream && !api.provider.nativeSearch
      const ask = async (): Promise<Answered> => {
        const found = isHelped ? await web.about(request.messages, signal) : null
        const messages = tellBefore(known.messages, found?.text)
        const told = [known.told, found?.told]
        const model = modelOf(api.provider, request.model)
        const rests = request.stream ? tellRest(outgoing, forPage) : undefined
        const answer = await askApi(api, { ...request, search, messages, model }, { signal, rests })
        letGo(request.messages, known.messages, messages)
        return request.stream ? passOn(answer, outgoing, api.key, told) : readCompletion(answer, api.key)
      }
      backend.people.lookLater(backend, caller)
      const begin = (tokens: number) => backend.access.begin(caller.member!, api.provider, 'prompt', tokens)
      const answer = await spend(begin, known.messages, signal, ask)
      if (!request.stream) return whole(saidIn(answer))
      await known.count()
      return RESPONSE_ALREADY_SENT
    }
    return whileWaited(context, signal =>
      request.stream ? keepAlive(outgoing, forPage, () => answerIn(signal)) : answerIn(signal),
    )
  })
}
