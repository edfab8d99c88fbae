import type { Readable } from 'node:stream'
import { isDeepStrictEqual } from 'node:util'
import type { ModelMessage } from '../../common/chat'
import { isTooLong } from '../../common/completions'
import {
  askConcierge,
  type ConciergeEntry,
  type ConciergeLine,
  REPORT,
  SYSTEM,
  searchImages,
} from '../../common/concierge'
import { Refusal } from '../api/refusal'
import { type Backend, type Caller, post } from '../api/route'
import { type Form, passOn } from '../models/answer'
import { modelOf, stale } from '../models/chat'
import { modelFor } from '../models/choices'
import { played } from '../models/demonstration'
import { letGo, picturesOf, textOf, whole } from '../models/message'
import type { Models } from '../models/offer'
import { askApi } from '../models/relay'
import { spend } from '../models/spending'
import { whileStreamed, whileWaited } from '../models/waiting'
import { demonstrateConcierge } from './demonstration'
import { fitted, questionLength, type Room } from './history'
import { openImageBanks } from './images'
import { systemPrompt } from './prompt'

/** Bytes of a request: each question brings the whole conversation along. */
const LIMIT = 48 * 1024 * 1024

/** The most characters of a question: a hundred pasted files, of which a model gets the beginnings. */
const LONGEST_QUESTION = 2_000_000

/** How much of a conversation a model gets. If it complains about the length, it is asked again with the next smaller room. */
const ROOMS: Room[] = [
  { characters: 120_000, pictures: 10 },
  { characters: 40_000, pictures: 1 },
  { characters: 12_000, pictures: 1 },
]

const FORM: Form = {
  piece: ({ text }) => (text ? [{ t: 'delta', txt: text } satisfies ConciergeLine] : []),
  refusal: ({ message, refused }) => ({ t: 'erro', msg: message, ...refused }) satisfies ConciergeLine,
  done: JSON.stringify({ t: 'done' } satisfies ConciergeLine),
  end: '\n',
}

/** Whether the page added a message by itself. */
const isAdded = (entry: ConciergeEntry) => [REPORT, SYSTEM].some(mark => textOf(entry).startsWith(mark))

const questionIn = (historico: ConciergeEntry[]) =>
  textOf(historico.findLast(entry => entry.role === 'user' && !isAdded(entry)) ?? { content: '' })

/** The API that was chosen for the concierge. If there are pictures and it can't see them, another one that can. */
const apiFor = async (models: Models, caller: Caller, hasPictures: boolean) => {
  const { api, choice } = await models.serving(caller, 'concierge')
  if (!api) throw stale()
  if (!hasPictures || api.provider.vision) return { api, choice }
  const seeing = (await models.offered(caller)).find(({ kind, vision }) => kind === 'chat' && vision)
  return { api: (seeing && (await models.find(caller, seeing.id))) || api, choice }
}

export const addConcierge = (backend: Backend, models: Models) => {
  const findImages = openImageBanks(backend.settings, models.vendors)

  post(backend, searchImages, { guests: true }, async ({ termo }, caller, context) => {
    const { api } = await models.serving(caller, 'concierge')
    if (!api) throw stale()
    await backend.access.search(caller.member!, api.provider)
    return whileWaited(context, async signal => ({ imagens: await findImages(termo, signal) }))
  })

  post(backend, askConcierge, { limit: LIMIT, guests: true }, async (request, caller, context) => {
    const { historico, contexto } = request
    if (questionLength(historico) > LONGEST_QUESTION) throw new Refusal(413, 'O pedido é grande demais.')
    const hasPictures = historico.some(entry => picturesOf(entry))
    const { api: found, choice } = await apiFor(models, caller, hasPictures)
    const { provider, key } = found
    const outside = played(() => whole(demonstrateConcierge(historico, contexto)))
    const api = found.demonstration ? { ...found, outside } : found
    const sees = provider.vision
    const chosen = (hasPictures && sees && provider.visionModel) || modelFor(provider, choice)
    const model = modelOf(provider, chosen)
    const system: ModelMessage = { role: 'system', content: systemPrompt(contexto) }
    const messagesIn = ({ characters, pictures }: Room) => [
      system,
      ...fitted(historico, { characters, pictures: sees ? pictures : 0 }),
    ]
    const begun = messagesIn(ROOMS[0])

    const answer = async (signal: AbortSignal, rooms = ROOMS): Promise<Readable> => {
      const messages = messagesIn(rooms[0])
      const ask = { model, messages, stream: true, temperature: 0.3 }
      try {
        const told = await askApi(api, ask, { signal })
        letGo(historico, messages, begun)
        return told
      } catch (error) {
        if (!isTooLong((error as Error).message)) throw error
        const smaller = rooms.findIndex(room => !isDeepStrictEqual(messagesIn(room), messages))
        if (smaller < 0) throw error
        return answer(signal, rooms.slice(smaller))
      }
    }

    // A message that the page added is a step of the question before it.
    const kind = isAdded(historico.at(-1)!) ? 'step' : 'prompt'
    const begin = (tokens: number) =>
      backend.access.begin(caller.member!, provider, kind, tokens, questionIn(historico))
    return whileStreamed(context, FORM, signal =>
      spend(begin, begun, signal, async () => passOn(await answer(signal), context.env.outgoing, key, [], FORM)),
    )
  })
}
