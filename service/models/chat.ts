import { chat, instructionsForPrompt } from '../../common/chat'
import type { ModelProvider } from '../../common/models'
import { Refusal } from '../api/refusal'
import { addRoute, type Backend } from '../api/route'
import { answerText, askAndRelay, pageFormat } from './answer'
import type { Instructions, Knowledge, WebSearch } from './context-sources'
import { asCompletion, insertBeforeQuestion } from './message'
import type { Models } from './models'
import { askAndCount, type CountedAnswer } from './spending'
import { streamWhileConnected, whileConnected } from './while-connected'

/** Bytes of a request: room for a long history with several pictures. */
const MAX_BODY_BYTES = 48 * 1024 * 1024

export const modelGone = () => new Refusal(409, 'MODEL_CATALOG_STALE')

/** The model to ask: `asked`, or else the API's default. Throws if the API no longer has it. */
export const requireModel = (
  { models, defaultModel, visionModel, modelsComplete, modelUpdate }: ModelProvider,
  asked: string,
) => {
  const model = asked || defaultModel || models[0]
  if (!model) throw new Refusal(400, 'Esta API não tem nenhum modelo. Adicione um em Configurações → IA.')
  const gone = modelsComplete ? !models.includes(model) : modelUpdate?.removed.includes(model)
  if (gone && model !== visionModel) throw modelGone()
  return model
}

export const addChat = (
  backend: Backend,
  models: Models,
  instructions: Instructions,
  knowledge: Knowledge,
  web: WebSearch,
) => {
  addRoute(backend, chat, { limit: MAX_BODY_BYTES, guests: true }, async (request, caller, context) => {
    if (!request.provider) throw new Refusal(400, 'Nenhuma IA escolhida. Escolha uma no seletor de IA do chat.')
    const api = await models.find(caller, request.provider)
    if (!api) throw modelGone()
    const { messages } = request
    // Pages send the instructions along. A guest's page never gets to see any, so the platform's are added here.
    const platformInstructions = caller.member!.host && (await instructions.for(null))
    if (platformInstructions) {
      const at = messages.findIndex(({ role }) => role !== 'system')
      messages.splice(at, 0, { role: 'system', content: instructionsForPrompt(platformInstructions) })
    }

    const answerIn = async (signal: AbortSignal) => {
      const { sourcesRecord, count } = await knowledge.addPassages(caller, request)
      const { features } = await backend.access.rightsOf(caller.member!)
      const search = request.search && features.busca
      const needsWebSearch = search && request.stream && !api.provider.nativeSearch
      const ask = async (): Promise<CountedAnswer> => {
        const found = needsWebSearch ? await web.about(messages, signal) : null
        insertBeforeQuestion(messages, found?.text)
        const model = requireModel(api.provider, request.model)
        const to = request.stream
          ? { page: context.env.outgoing, form: pageFormat, ahead: [sourcesRecord, found?.sourcesRecord] }
          : undefined
        return askAndRelay(api, { ...request, search, model }, signal, to)
      }
      backend.people.refreshLater(backend, caller)
      const begin = (tokens: number) => backend.access.countRequest(caller.member!, api.provider, 'prompt', tokens)
      const answer = await askAndCount(begin, messages, signal, ask)
      if (request.stream) await count()
      return asCompletion(answerText(answer))
    }
    return request.stream ? streamWhileConnected(context, pageFormat, answerIn) : whileConnected(context, answerIn)
  })
}
