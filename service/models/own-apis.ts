import { listApis, ownApiRoutes } from '../../common/models'
import type { ValidBody } from '../../common/route'
import { addRoute, type Backend, type Caller, catchRefusal } from '../api/route'
import { checkKey, listModels } from './list-models'
import type { Models } from './models'
import { completed, completeEntry } from './provider'
import type { Owner } from './registry'

/** Bytes of a request that saves an API: it may name thousands of models with long ids. */
export const MAX_API_BODY_BYTES = 512 * 1024

/** Tries an API out, with the key that its owner typed or has stored for it. */
export const probe = ({ registry, outside }: Models, owner: Owner, asked: ValidBody<typeof ownApiRoutes.probe.body>) =>
  catchRefusal(async () => {
    const api = completed(asked)
    const key = api.apiKey || (await registry.keyFor(owner, api.id, api.baseUrl))
    const models = await listModels(outside, api, key)
    await checkKey(outside, api, key)
    return models?.length
      ? { models }
      : { aviso: 'A API respondeu, mas não lista os modelos dela. Digite os modelos abaixo.' }
  })

/** Routes for the APIs that people add for themselves. */
export const addOwnApis = (backend: Backend, models: Models) => {
  const { registry } = models
  const ownerOf = ({ uid }: Caller) => `person:${uid}` as const

  addRoute(backend, listApis, { open: true }, async (_, caller) => ({
    providers: await registry.owned(ownerOf(caller)),
  }))
  addRoute(backend, ownApiRoutes.probe, {}, (asked, caller) => probe(models, ownerOf(caller), asked))
  addRoute(backend, ownApiRoutes.save, { limit: MAX_API_BODY_BYTES }, (entry, caller) =>
    registry.save(ownerOf(caller), { ...completeEntry(entry), shared: false }),
  )
  addRoute(backend, ownApiRoutes.remove, {}, ({ id }, caller) => registry.remove(ownerOf(caller), id))
  addRoute(backend, ownApiRoutes.acknowledge, {}, ({ id }, caller) => registry.acknowledge(ownerOf(caller), id))
}
