import type { Hono } from 'hono'
import { acknowledgeApi, listApis, probeApi, removeApi, saveApi } from '../../common/models'
import { type Backend, type Caller, post, Refusal } from '../api/route'
import { checkKey, listModels } from './catalogue'
import type { Models } from './offer'
import { completed, completeEntry } from './provider'

/** A catalogue of thousands of models has long ids. */
const limit = 512 * 1024

/** The APIs that a person registers for themselves. */
export const addOwnApis = (app: Hono, backend: Backend, { registry, outside }: Models) => {
  const mine = ({ uid }: Caller) => `person:${uid}` as const

  post(app, backend, listApis, { open: true }, async (_, caller) => ({
    providers: await registry.owned(mine(caller)),
  }))
  post(app, backend, probeApi, {}, async (asked, caller) => {
    const api = completed(asked)
    try {
      const key = api.apiKey || (await registry.keyFor(mine(caller), api.id, api.baseUrl))
      const models = await listModels(outside, api, key)
      await checkKey(outside, api, key)
      if (models?.length) return { ok: true, models }
      return { ok: true, aviso: 'A API respondeu, mas não lista os modelos dela. Digite os modelos abaixo.' }
    } catch (error) {
      if (error instanceof Refusal) return { ok: false, ...error.refused }
      throw error
    }
  })
  post(app, backend, saveApi, { limit }, (entry, caller) =>
    registry.save(mine(caller), { ...completeEntry(entry), shared: false }),
  )
  post(app, backend, removeApi, {}, ({ id }, caller) => registry.remove(mine(caller), id))
  post(app, backend, acknowledgeApi, {}, ({ id }, caller) => registry.acknowledge(mine(caller), id))
}
