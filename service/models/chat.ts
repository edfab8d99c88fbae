import { chat, followed } from '../../common/chat'
import type { ModelProvider } from '../../common/models'
import { Refusal } from '../api/refusal'
import { type Backend, post } from '../api/route'
import { answerOnce, forPage, saidIn } from './answer'
import type { Instructions, Knowledge, WebSearch } from './helpers'
import { tellBefore, whole } from './message'
import type { Models } from './offer'
import { type Answered, spend } from './spending'
import { whileStreamed, whileWaited } from './waiting'

/** Bytes of a request: room for a long history with several pictures. */
const LIMIT = 48 * 1024 * 1024

export const stale = () => new Refusal(409, 'MODEL_CATALOG_STALE')

/** The model to ask: `asked`, or else the API's default. Throws if the API no longer has it. */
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
    const { messages } = request
    // Pages send the instructions along. A guest's page never gets to see any, so the platform's are added here.
    const wanted = caller.member!.host && (await instructions.for(null))
    if (wanted) {
      const at = messages.findIndex(({ role }) => role !== 'system')
      messages.splice(at, 0, { role: 'system', content: followed(wanted) })
    }

    const answerIn = async (signal: AbortSignal) => {
      const { told, count } = await knowledge.join(caller, request)
      const { features } = await backend.access.rightsOf(caller.member!)
      const search = request.search && features.busca
      const isHelped = search && request.stream && !api.provider.nativeSearch
      const ask = async (): Promise<Answered> => {
        const found = isHelped ? await web.about(messages, signal) : null
        tellBefore(messages, found?.text)
        const model = modelOf(api.provider, request.model)
        const to = request.stream
          ? { page: context.env.outgoing, form: forPage, ahead: [told, found?.told] }
          : undefined
        return answerOnce(api, { ...request, search, model }, signal, to)
      }
      backend.people.lookLater(backend, caller)
      const begin = (tokens: number) => backend.access.begin(caller.member!, api.provider, 'prompt', tokens)
      const answer = await spend(begin, messages, signal, ask)
      if (request.stream) await count()
      return whole(saidIn(answer))
    }
    return request.stream ? whileStreamed(context, forPage, answerIn) : whileWaited(context, answerIn)
  })
}
