import type { IncomingMessage } from 'node:http'
import * as v from 'valibot'
import { MAX_MODELS, ModelId, type ModelProvider, mayChat } from '../../common/models'
import { Refusal } from '../api/refusal'
import { readJson } from '../json'
import { apiErrorIn, refusesKey } from './api-errors'
import { type OutsideFetch, readText } from './outside-fetch'
import { modelListAddress } from './provider'

export type ApiEndpoint = Pick<ModelProvider, 'baseUrl' | 'protocol' | 'kind'>

/** Milliseconds for a model list. Lists are read one after the other, so a slow one delays the rest. */
const TIMEOUTS = { silenceTimeoutMs: 10_000, timeoutMs: 30_000 }

const PICTURES = /image|dall-e|\bwan\d|flux|diffusion|\bsdxl?\b/i

/** The models that do the work of this kind of API. If no name sounds like pictures, an image API keeps all of them. */
const ofKind = (kind: ApiEndpoint['kind'], ids: string[]) => {
  if (kind !== 'image') return ids.filter(mayChat)
  const pictures = ids.filter(id => PICTURES.test(id))
  return pictures.length ? pictures : ids
}

/** Reads the text of a response. Throws if the key is refused; here, every 403 counts as that. */
const readUnlessKeyRefused = async (answer: IncomingMessage) => {
  const text = await readText(answer)
  const status = answer.statusCode!
  if (status === 403 || refusesKey(status, apiErrorIn(text))) {
    throw new Refusal(424, 'A API recusou a chave. Confira se ela foi copiada inteira.')
  }
  return text
}

/** The models that an API says it has; null when it has no list. */
export const listModels = async (
  outside: OutsideFetch,
  endpoint: ApiEndpoint,
  key?: string,
): Promise<string[] | null> => {
  const address = modelListAddress(endpoint)
  if (!address) return null
  const answer = await outside(address, { method: 'GET', key, ...TIMEOUTS })
  const text = await readUnlessKeyRefused(answer)
  if (answer.statusCode! >= 500) {
    throw new Refusal(424, 'A API está com problemas agora ({n}). Tente de novo em instantes.', {
      n: answer.statusCode!,
    })
  }
  const list = readJson(text)
  const { data = list } = (list ?? {}) as { data?: unknown }
  if (answer.statusCode !== 200 || !Array.isArray(data)) return null
  const ids = data.flatMap((one: { id?: unknown } | null) => (one?.id && v.is(ModelId, one.id) ? [one.id] : []))
  return ofKind(endpoint.kind, [...new Set(ids)]).slice(0, MAX_MODELS)
}

/**
 * Throws if an API refuses the key, or isn't there. Some APIs show their model list without a key, so this asks for an answer
 * instead, but names no model: a bad key is refused before that is noticed, and nothing is charged.
 */
export const checkKey = async (outside: OutsideFetch, { baseUrl }: ApiEndpoint, key?: string) => {
  const answer = await outside(baseUrl, { method: 'POST', key, ...TIMEOUTS, body: '{"model":"","messages":[]}' })
  const complaint = apiErrorIn(await readUnlessKeyRefused(answer))
  // A model API may answer 404 because no model is named, and then says so. Otherwise there is none at this address.
  if (answer.statusCode === 404 && !/model/i.test(complaint)) {
    throw new Refusal(424, 'Neste endereço não responde nenhum modelo. Confira se ele está completo.')
  }
}
