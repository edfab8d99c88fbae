import { Readable } from 'node:stream'
import { delay } from '../../common/delay'
import { makePicture, pictureStatus } from '../../common/pictures'
import type { UsageKey } from '../access/usage'
import { Refusal } from '../api/refusal'
import { addRoute, type Backend, type Caller, type RequestContext } from '../api/route'
import { addressOf } from '../caller'
import { type Memory, memoryShare } from '../memory'
import { modelGone, requireModel } from './chat'
import {
  askForPicture,
  checkPictureTask,
  imageTypeOf,
  orderPicture,
  type PicturePrompt,
  worksWithTasks,
} from './image-apis'
import { paint } from './image-demonstration'
import { openPictureStore, PICTURE_PATH } from './image-store'
import type { Models } from './models'
import type { UsableApi } from './registry'
import { openSlowPictures } from './slow-pictures'
import { whileConnected } from './while-connected'

/** Milliseconds for which a task is remembered. If it fails in that time, its picture is refunded. */
const TASK_KEPT_MS = 24 * 60 * 60 * 1000

/** Milliseconds that a request waits for its picture. After that, it is answered with the id of a task. */
const PATIENCE_MS = 3000

/** Routes for pictures that models make. */
export const addImages = async (backend: Backend, models: Models, memory: Memory) => {
  const { app, store, access } = backend
  const pictures = await openPictureStore(store)
  const slowPictures = await openSlowPictures(store, access.usage)
  // In the database, since another copy of the service may be asked how a task ended.
  await store.makeTables({ picture_tasks: 'task text primary key, place text not null, begun_at integer not null' })

  const find = async (caller: Caller, id: string) => {
    const api = await models.find(caller, id)
    if (api?.provider.kind !== 'image') throw modelGone()
    return api
  }

  const firstImageApi = async (caller: Caller) => {
    const first = (await models.offered(caller)).find(({ kind }) => kind === 'image')
    if (!first) throw new Refusal(400, 'Nenhuma API de imagem disponível. Adicione uma em Configurações → IA.')
    return first.id
  }

  /** The key names the API too: a person's own API could otherwise report any task as failed, and have its picture refunded. */
  const taskKey = ({ uid }: Caller, provider: string, id: string) => `${uid} ${provider} ${id}`

  const remember = (task: string, usageKey: UsageKey) =>
    store.batch(
      [
        ['delete from picture_tasks where begun_at < ?', [Date.now() - TASK_KEPT_MS]],
        ['insert or replace into picture_tasks values (?, ?, ?)', [task, JSON.stringify(usageKey), Date.now()]],
      ],
      'write',
    )
  /** Removes a task, and returns where its picture was counted; null if it was removed before, so none is refunded twice. */
  const forget = async (task: string): Promise<UsageKey | null> => {
    const [row] = (await store.execute('delete from picture_tasks where task = ? returning place', [task])).rows
    return row ? JSON.parse(row.place) : null
  }

  const keep = async ({ uid }: Caller, bytes: Buffer) => ({
    imageUrl: await pictures.keep(uid, imageTypeOf(bytes), bytes),
  })

  /** Makes a picture, in memory that counts for the caller even after the request has ended. */
  const make = (
    api: UsableApi,
    wanted: PicturePrompt,
    caller: Caller,
    context: RequestContext,
    signal: AbortSignal,
  ) => {
    const tooMuch = new AbortController()
    const share = memory.open(addressOf(context.env.incoming), () => tooMuch.abort())
    share.assignTo(caller.uid)
    const stop = AbortSignal.any([signal, slowPictures.closing, tooMuch.signal])
    const work = async () => keep(caller, await askForPicture(api, wanted, stop))
    return memoryShare.run(share, work).finally(share.end)
  }

  addRoute(backend, makePicture, { limit: 256 * 1024 }, async ({ prompt, size, ...asked }, caller, context) => {
    const provider = asked.provider || (await firstImageApi(caller))
    const api = await find(caller, provider)
    const wanted = { prompt, size, model: requireModel(api.provider, asked.model) }
    const expense = await access.countRequest(caller.member!, api.provider, 'picture')
    return whileConnected(context, async signal => {
      try {
        if (api.demonstration) return await keep(caller, await paint(prompt, size))
        if (worksWithTasks(api)) {
          const task_id = await orderPicture(api, wanted, signal)
          await remember(taskKey(caller, provider, task_id), expense.usageKey)
          return { task_id, provider }
        }
        const picture = make(api, wanted, caller, context, signal)
        const made = await Promise.race([picture, delay(PATIENCE_MS)])
        return made ?? { task_id: await slowPictures.add(picture, expense), provider }
      } catch (error) {
        if (!signal.aborted) expense.refund()
        throw error
      }
    })
  })

  addRoute(backend, pictureStatus, {}, async ({ task_id, provider }, caller, context) =>
    whileConnected(context, async signal => {
      const state = await slowPictures.find(task_id, signal)
      if (state) return state
      const api = await find(caller, provider)
      if (api.demonstration || !worksWithTasks(api)) return { status: 'FAILED' }
      const result = await checkPictureTask(api, task_id, signal)
      const task = taskKey(caller, provider, task_id)
      if ('bytes' in result) {
        await forget(task)
        return { status: 'SUCCEEDED', ...(await keep(caller, result.bytes)) }
      }
      if (result.status === 'FAILED') {
        const usageKey = await forget(task)
        if (usageKey) access.usage.correct(usageKey, { images: -1 })
      }
      return result
    }),
  )

  // Open to anybody with the address, since an <img> element sends no token.
  app.get(`${PICTURE_PATH}:id`, async context => {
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

  return slowPictures
}
