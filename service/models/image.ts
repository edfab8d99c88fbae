import { Readable } from 'node:stream'
import { makePicture, pictureStatus } from '../../common/pictures'
import type { Place } from '../access/usage'
import { Refusal } from '../api/refusal'
import { type Backend, type Caller, post } from '../api/route'
import { modelOf, stale } from './chat'
import { askForPicture, lookAtTask, typeOf } from './image-apis'
import { paint } from './image-demonstration'
import { openPictureStore, PICTURES } from './image-store'
import type { Models } from './offer'
import { whileWaited } from './waiting'

/** Milliseconds for which a task is remembered. If it fails in that time, its picture is refunded. */
const REMEMBERED = 24 * 60 * 60 * 1000

/** Routes for pictures that models make. */
export const addImages = async (backend: Backend, models: Models) => {
  const { app, store, access } = backend
  const pictures = await openPictureStore(store)
  // In the database, since another copy of the service may be asked how a task ended.
  await store.makeTables({ picture_tasks: 'task text primary key, place text not null, begun_at integer not null' })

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

  /** Names the API too: a person's own one could otherwise report any task as failed, and have its picture refunded. */
  const taskOf = ({ uid }: Caller, provider: string, id: string) => `${uid} ${provider} ${id}`

  const remember = (task: string, place: Place) =>
    store.batch(
      [
        ['delete from picture_tasks where begun_at < ?', [Date.now() - REMEMBERED]],
        ['insert or replace into picture_tasks values (?, ?, ?)', [task, JSON.stringify(place), Date.now()]],
      ],
      'write',
    )
  /** Removes a task, and returns where its picture was counted; null if it was removed before, so none is refunded twice. */
  const forget = async (task: string): Promise<Place | null> => {
    const [row] = (await store.execute('delete from picture_tasks where task = ? returning place', [task])).rows
    return row ? JSON.parse(row.place) : null
  }

  const keep = async ({ uid }: Caller, bytes: Buffer) => ({ imageUrl: await pictures.keep(uid, typeOf(bytes), bytes) })

  post(backend, makePicture, { limit: 256 * 1024 }, async ({ prompt, size, ...asked }, caller, context) => {
    const provider = asked.provider || (await firstOf(caller))
    const api = await find(caller, provider)
    const model = modelOf(api.provider, asked.model)
    const expense = await access.begin(caller.member!, api.provider, 'picture')
    return whileWaited(context, async signal => {
      try {
        if (api.demonstration) return await keep(caller, await paint(prompt, size))
        const made = await askForPicture(api, { prompt, size, model }, signal)
        if ('bytes' in made) return await keep(caller, made.bytes)
        await remember(taskOf(caller, provider, made.task), expense.place)
        return { task_id: made.task, provider }
      } catch (error) {
        if (!signal.aborted) expense.giveBack()
        throw error
      }
    })
  })

  post(backend, pictureStatus, {}, async ({ task_id, provider }, caller, context) => {
    const api = await find(caller, provider)
    if (api.demonstration) return { status: 'FAILED' }
    return whileWaited(context, async signal => {
      const seen = await lookAtTask(api, task_id, signal)
      const task = taskOf(caller, provider, task_id)
      if ('bytes' in seen) {
        await forget(task)
        return { status: 'SUCCEEDED', ...(await keep(caller, seen.bytes)) }
      }
      if (seen.status === 'FAILED') {
        const place = await forget(task)
        if (place) access.usage.correct(place, { images: -1 })
      }
      return seen
    })
  })

  // Open to anybody with the address, since an <img> element sends no token.
  app.get(`${PICTURES}:id`, async context => {
    const found = await pictures.find(context.req.param('id'))
    if (!found) throw new Refusal(404, 'Esta imagem não está mais guardada.')
    return new Response(Readable.toWeb(Readable.from(found.parts)) as ReadableStream, {
      headers: {
        'Content-Type': found.type,
        'Cache-Control': `private, max-age=${found.secondsLeft}, immutable`,
        'X-Content-Type-Options': 'nosniff',
      },
    })
  })
}
