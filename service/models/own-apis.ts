import type { Hono } from 'hono'
import * as v from 'valibot'
import { type Backend, type Caller, post, Refusal } from '../api/route'
import { checkKey, listModels } from './catalogue'
import type { Models } from './offer'
import { ApiEntry, Probe } from './provider'

const Id = v.object({ id: v.pipe(v.string(), v.trim(), v.toLowerCase(), v.maxLength(60)) })

/** A catalogue of thousands of models has long ids. */
const limit = 512 * 1024

/** The APIs that a person registers for themselves. */
export const addOwnApis = (app: Hono, backend: Backend, { registry, outside }: Models) => {
  const mine = ({ uid }: Caller) => `person:${uid}` as const

  post(app, backend, '/me/llm-list', { body: v.object({}) }, async (_, caller) => ({
    providers: await registry.owned(mine(caller)),
  }))
  post(app, backend, '/me/llm-probe', { body: Probe }, async (api, caller) => {
    try {
      const key = api.apiKey || (await registry.keyFor(mine(caller), api.id, api.baseUrl))
      const models = await listModels(outside, api, key)
      await checkKey(outside, api, key)
      if (models?.length) return { ok: true, models }
      return { ok: true, aviso: 'A API respondeu, mas não lista os modelos dela. Digite os modelos abaixo.' }
    } catch (error) {
      if (error instanceof Refusal) return { ok: false, error: error.message }
      throw error
    }
  })
  post(app, backend, '/me/llm-save', { body: ApiEntry, limit }, (entry, caller) =>
    registry.save(mine(caller), { ...entry, shared: false }),
  )
  post(app, backend, '/me/llm-delete', { body: Id }, ({ id }, caller) => registry.remove(mine(caller), id))
  post(app, backend, '/me/llm-ack', { body: Id }, ({ id }, caller) => registry.acknowledge(mine(caller), id))
}
