import type { Hono } from 'hono'
import { makePicture, pictureStatus } from '../../common/pictures'
import { type Backend, type Caller, post, Refusal } from '../api/route'
import { modelOf, stale } from './chat'
import { askForPicture, lookAtTask, typeOf } from './image-apis'
import { paint } from './image-demonstration'
import { openPictureStore, PICTURES } from './image-store'
import type { Models } from './offer'
import { whileWaited } from './waiting'

/** Pictures that models make from words. */
export const addImages = async (app: Hono, backend: Backend, models: Models) => {
  const pictures = await openPictureStore(backend.store)
  const silence = backend.settings.MODEL_SILENCE_SECONDS * 1000

  const find = async (caller: Caller, id: string) => {
    const api = await models.find(caller, id)
    if (!api || (api !== 'demonstration' && api.provider.kind !== 'image')) throw stale()
    return api
  }

  const firstOf = async (caller: Caller) => {
    const first = (await models.offered(caller)).find(({ kind }) => kind === 'image')
    if (!first) throw new Refusal(400, 'Nenhuma API de imagem disponível. Adicione uma em Configurações → IA.')
    return first.id
  }

  const keep = async ({ uid }: Caller, bytes: Buffer) => ({ imageUrl: await pictures.keep(uid, typeOf(bytes), bytes) })

  post(app, backend, makePicture, { limit: 256 * 1024 }, async ({ prompt, size, ...asked }, caller, context) => {
    const provider = asked.provider || (await firstOf(caller))
    const api = await find(caller, provider)
    if (api === 'demonstration') return keep(caller, await paint(prompt, size))
    const ask = { prompt, size, model: modelOf(api.provider, asked.model) }
    return whileWaited(context, async signal => {
      const made = await askForPicture(api, ask, { silence, signal })
      return 'task' in made ? { task_id: made.task, provider } : keep(caller, made.bytes)
    })
  })

  post(app, backend, pictureStatus, {}, async ({ task_id, provider }, caller, context) => {
    const api = await find(caller, provider)
    if (api === 'demonstration') return { status: 'FAILED' }
    return whileWaited(context, async signal => {
      const seen = await lookAtTask(api, task_id, { silence, signal })
      return 'bytes' in seen ? { status: 'SUCCEEDED', ...(await keep(caller, seen.bytes)) } : seen
    })
  })

  // A picture element sends no token.
  app.get(`${PICTURES}:id`, async context => {
    const found = await pictures.find(context.req.param('id'))
    if (!found) throw new Refusal(404, 'Esta imagem não está mais guardada.')
    return new Response(found.bytes, {
      headers: {
        'Content-Type': found.type,
        'Cache-Control': `private, max-age=${found.secondsLeft}, immutable`,
        'X-Content-Type-Options': 'nosniff',
      },
    })
  })
}
