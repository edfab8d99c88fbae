import type { Readable } from 'node:stream'
import { isDeepStrictEqual } from 'node:util'
import type { ModelMessage } from '../../common/chat'
import { isTooLong } from '../../common/completions'
import {
  askConcierge,
  type ConciergeEntry,
  type ConciergeLine,
  REPORT_PREFIX,
  SYSTEM_PREFIX,
  searchImages,
} from '../../common/concierge'
import { Refusal } from '../api/refusal'
import { addRoute, type Backend, type Caller } from '../api/route'
import { relayStream, type StreamFormat } from '../models/answer'
import { askApi } from '../models/ask-api'
import { modelGone, requireModel } from '../models/chat'
import { chosenModel } from '../models/choices'
import { simulatedApi } from '../models/demonstration'
import { asCompletion, countPictures, freeMessages, textOf } from '../models/message'
import type { Models } from '../models/models'
import { askAndCount } from '../models/spending'
import { streamWhileConnected, whileConnected } from '../models/while-connected'
import { demonstrateConcierge } from './demonstration'
import { type HistorySize, questionLength, shortenHistory } from './history'
import { openImageBanks } from './images'
import { systemPrompt } from './prompt'

/** Bytes of a request: each question brings the whole conversation along. */
const MAX_BODY_BYTES = 48 * 1024 * 1024

/** The most characters of a question: a hundred pasted files, of which a model gets the beginnings. */
const MAX_QUESTION_CHARS = 2_000_000

/** How much of a conversation a model gets. If it complains about the length, it is asked again with the next smaller size. */
const HISTORY_SIZES: HistorySize[] = [
  { characters: 120_000, pictures: 10 },
  { characters: 40_000, pictures: 1 },
  { characters: 12_000, pictures: 1 },
]

const CONCIERGE_FORMAT: StreamFormat = {
  piece: ({ text }) => (text ? [{ t: 'delta', txt: text } satisfies ConciergeLine] : []),
  refusal: ({ message, refused }) => ({ t: 'erro', msg: message, ...refused }) satisfies ConciergeLine,
  done: JSON.stringify({ t: 'done' } satisfies ConciergeLine),
  end: '\n',
}

/** Whether the page added a message by itself. */
const isFromPage = (entry: ConciergeEntry) =>
  [REPORT_PREFIX, SYSTEM_PREFIX].some(mark => textOf(entry).startsWith(mark))

const questionIn = (historico: ConciergeEntry[]) =>
  textOf(historico.findLast(entry => entry.role === 'user' && !isFromPage(entry)) ?? { content: '' })

/** The API that was chosen for the concierge. If there are pictures and it can't see them, another one that can. */
const apiFor = async (models: Models, caller: Caller, hasPictures: boolean) => {
  const { api, choice } = await models.serving(caller, 'concierge')
  if (!api) throw modelGone()
  if (!hasPictures || api.provider.vision) return { api, choice }
  const withVision = (await models.offered(caller)).find(({ kind, vision }) => kind === 'chat' && vision)
  return { api: (withVision && (await models.find(caller, withVision.id))) || api, choice }
}

export const addConcierge = (backend: Backend, models: Models) => {
  const findImages = openImageBanks(backend.settings, models.vendors)

  addRoute(backend, searchImages, { guests: true }, async ({ termo }, caller, context) => {
    const { api } = await models.serving(caller, 'concierge')
    if (!api) throw modelGone()
    await backend.access.countSearch(caller.member!, api.provider)
    return whileConnected(context, async signal => ({ imagens: await findImages(termo, signal) }))
  })

  addRoute(backend, askConcierge, { limit: MAX_BODY_BYTES, guests: true }, async (request, caller, context) => {
    const { historico, contexto } = request
    if (questionLength(historico) > MAX_QUESTION_CHARS) throw new Refusal(413, 'O pedido é grande demais.')
    const hasPictures = historico.some(entry => countPictures(entry))
    const { api: chosenApi, choice } = await apiFor(models, caller, hasPictures)
    const { provider, key } = chosenApi
    const outside = simulatedApi(() => asCompletion(demonstrateConcierge(historico, contexto)))
    const api = chosenApi.demonstration ? { ...chosenApi, outside } : chosenApi
    const hasVision = provider.vision
    const chosen = (hasPictures && hasVision && provider.visionModel) || chosenModel(provider, choice)
    const model = requireModel(provider, chosen)
    const system: ModelMessage = { role: 'system', content: systemPrompt(contexto) }
    const messagesIn = ({ characters, pictures }: HistorySize) => [
      system,
      ...shortenHistory(historico, { characters, pictures: hasVision ? pictures : 0 }),
    ]
    const fullHistory = messagesIn(HISTORY_SIZES[0])

    const answer = async (signal: AbortSignal, sizes = HISTORY_SIZES): Promise<Readable> => {
      const messages = messagesIn(sizes[0])
      const ask = { model, messages, stream: true, temperature: 0.3 }
      try {
        const stream = await askApi(api, ask, { signal })
        freeMessages(historico, messages, fullHistory)
        return stream
      } catch (error) {
        if (!isTooLong((error as Error).message)) throw error
        const smaller = sizes.findIndex(size => !isDeepStrictEqual(messagesIn(size), messages))
        if (smaller < 0) throw error
        return answer(signal, sizes.slice(smaller))
      }
    }

    // A message that the page added is a step of the question before it.
    const kind = isFromPage(historico.at(-1)!) ? 'step' : 'prompt'
    const begin = (tokens: number) =>
      backend.access.countRequest(caller.member!, provider, kind, tokens, questionIn(historico))
    return streamWhileConnected(context, CONCIERGE_FORMAT, signal =>
      askAndCount(begin, fullHistory, signal, async () =>
        relayStream(await answer(signal), context.env.outgoing, key, [], CONCIERGE_FORMAT),
      ),
    )
  })
}
