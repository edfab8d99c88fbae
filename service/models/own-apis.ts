import { listApis, ownApis } from '../../common/models'
import type { Taken } from '../../common/route'
import { type Backend, type Caller, orRefused, post } from '../api/route'
import { checkKey, listModels } from './catalogue'
import type { Models } from './offer'
import { completed, completeEntry } from './provider'
import type { Owner } from './registry'

/** Bytes of a request that saves an API: it may name thousands of models with long ids. */
export const CATALOGUE_LIMIT = 512 * 1024

/** Tries an API out, with the key that its owner typed or has stored for it. */
export const probe = ({ registry, outside }: Models, owner: Owner, asked: Taken<typeof ownApis.probe.body>) =>
  orRefused(async () => {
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
  const mine = ({ uid }: Caller) => `person:${uid}` as const

  post(backend, listApis, { open: true }, async (_, caller) => ({
    providers: await registry.owned(mine(caller)),
  }))
  post(backend, ownApis.probe, {}, (asked, caller) => probe(models, mine(caller), asked))
  post(backend, ownApis.save, { limit: CATALOGUE_LIMIT }, (entry, caller) =>
    registry.save(mine(caller), { ...completeEntry(entry), shared: false }),
  )
  post(backend, ownApis.remove, {}, ({ id }, caller) => registry.remove(mine(caller), id))
  post(backend, ownApis.acknowledge, {}, ({ id }, caller) => registry.acknowledge(mine(caller), id))
}
