import type { Hono } from 'hono'
import type * as v from 'valibot'
import { acknowledgeApi, listApis, probeApi, removeApi, saveApi } from '../../common/models'
import { type Backend, type Caller, post, Refusal } from '../api/route'
import { checkKey, listModels } from './catalogue'
import type { Models } from './offer'
import { completed, completeEntry } from './provider'
import type { Owner } from './registry'

/** A catalogue of thousands of models has long ids. */
export const CATALOGUE_LIMIT = 512 * 1024

/** Tries an API out, with the key that its owner typed or has stored for it. */
export const probe = async (
  { registry, outside }: Models,
  owner: Owner,
  asked: v.InferOutput<typeof probeApi.body>,
) => {
  const api = completed(asked)
  try {
    const key = api.apiKey || (await registry.keyFor(owner, api.id, api.baseUrl))
    const models = await listModels(outside, api, key)
    await checkKey(outside, api, key)
    if (models?.length) return { ok: true as const, models }
    return { ok: true as const, aviso: 'A API respondeu, mas não lista os modelos dela. Digite os modelos abaixo.' }
  } catch (error) {
    if (error instanceof Refusal) return { ok: false as const, ...error.refused }
    throw error
  }
}

/** The APIs that a person registers for themselves. */
export const addOwnApis = (app: Hono, backend: Backend, models: Models) => {
  const { registry } = models
  const mine = ({ uid }: Caller) => `person:${uid}` as const

  post(app, backend, listApis, { open: true }, async (_, caller) => ({
    providers: await registry.owned(mine(caller)),
  }))
  post(app, backend, probeApi, {}, (asked, caller) => probe(models, mine(caller), asked))
  post(app, backend, saveApi, { limit: CATALOGUE_LIMIT }, (entry, caller) =>
    registry.save(mine(caller), { ...completeEntry(entry), shared: false }),
  )
  post(app, backend, removeApi, {}, ({ id }, caller) => registry.remove(mine(caller), id))
  post(app, backend, acknowledgeApi, {}, ({ id }, caller) => registry.acknowledge(mine(caller), id))
}
