import type { Hono } from 'hono'
import { makePicture, pictureStatus } from '../../common/pictures'
import type { Expense } from '../access'
import { type Backend, type Caller, post, Refusal } from '../api/route'
import { modelOf, stale } from './chat'
import { askForPicture, lookAtTask, typeOf } from './image-apis'
import { paint } from './image-demonstration'
import { openPictureStore, PICTURES } from './image-store'
import type { Models } from './offer'
import { whileWaited } from './waiting'

/** So many tasks are remembered, to give a picture back that never came. */
const MOST_TASKS = 1000

/** Pictures that models make from words. */
export const addImages = async (app: Hono, backend: Backend, models: Models) => {
  const pictures = await openPictureStore(backend.store)
  const silence = backend.settings.MODEL_SILENCE_SECONDS * 1000

  const find = async (caller: Caller, id: string) => {
    const api = await models.find(caller, id)
    if (api?.provider.kind !== 'image') throw stale()
    return api
  }

  const firstOf = async (caller: Caller) => {
    const first = (await models.offered(caller)).find(({ kind }) => kind === 'image')
    if (!first) throw new Refusal(400, 'Nenhuma API de imagem disponível. Adicione uma em Configurações → IA.')
    return first.id
  }

  const underWay = new Map<string, Expense>()
  const remember = (task: string, expense: Expense) => {
    underWay.set(task, expense)
    if (underWay.size > MOST_TASKS) underWay.delete(underWay.keys().next().value!)
  }

  const keep = async ({ uid }: Caller, bytes: Buffer) => ({ imageUrl: await pictures.keep(uid, typeOf(bytes), bytes) })

  post(app, backend, makePicture, { limit: 256 * 1024 }, async ({ prompt, size, ...asked }, caller, context) => {
    const provider = asked.provider || (await firstOf(caller))
    const api = await find(caller, provider)
    const model = modelOf(api.provider, asked.model)
    const expense = await backend.access.begin(caller.member!, api.provider, 'picture')
    return whileWaited(context, async signal => {
      try {
        if (api.demonstration) return await keep(caller, await paint(prompt, size))
        const made = await askForPicture(api, { prompt, size, model }, { silence, signal })
        if ('bytes' in made) return await keep(caller, made.bytes)
        remember(`${caller.uid} ${made.task}`, expense)
        return { task_id: made.task, provider }
      } catch (error) {
        if (!signal.aborted) expense.giveBack()
        throw error
      }
    })
  })

  post(app, backend, pictureStatus, {}, async ({ task_id, provider }, caller, context) => {
    const api = await find(caller, provider)
    if (api.demonstration) return { status: 'FAILED' }
    return whileWaited(context, async signal => {
      const seen = await lookAtTask(api, task_id, { silence, signal })
      const task = `${caller.uid} ${task_id}`
      if ('bytes' in seen) {
        underWay.delete(task)
        return { status: 'SUCCEEDED', ...(await keep(caller, seen.bytes)) }
      }
      if (seen.status === 'FAILED') {
        underWay.get(task)?.giveBack()
        underWay.delete(task)
      }
      return seen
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
