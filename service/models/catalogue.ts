import type { IncomingMessage } from 'node:http'
import * as v from 'valibot'
import { MOST_MODELS, ModelId, type ModelProvider } from '../../common/models'
import { Refusal } from '../api/refusal'
import { readJson } from '../json'
import { complaintIn, refusesKey } from './complaint'
import { type Outside, readText } from './outside'
import { listAddress } from './provider'

export type Place = Pick<ModelProvider, 'baseUrl' | 'protocol' | 'kind'>

/** Somebody waits for a list, and so do all others that are looked at after it. */
const PATIENCE = { silence: 10_000, within: 30_000 }

/** Models in a vendor's list that can't hold a conversation. */
const NO_CHAT = /(^|[-_/:.])(embed\w*|whisper|tts|dall-e|image|moderation|rerank\w*|transcribe|realtime|sora)\b/i

const PICTURES = /image|dall-e|\bwan\d|flux|diffusion|\bsdxl?\b/i

/** Those of an API's models that do its kind of work. An image API may call its own by names that nobody knows. */
const ofKind = (kind: Place['kind'], ids: string[]) => {
  if (kind !== 'image') return ids.filter(id => !NO_CHAT.test(id))
  const pictures = ids.filter(id => PICTURES.test(id))
  return pictures.length ? pictures : ids
}

/** The text of an answer. Fails for one that says that the key is no good. */
const readTaken = async (answer: IncomingMessage) => {
  const text = await readText(answer)
  const status = answer.statusCode!
  if (status === 403 || refusesKey(status, complaintIn(text))) {
    throw new Refusal(424, 'A API recusou a chave. Confira se ela foi copiada inteira.')
  }
  return text
}

/** The models that an API says it has; null when it has no list. */
export const listModels = async (outside: Outside, place: Place, key?: string): Promise<string[] | null> => {
  const address = listAddress(place)
  if (!address) return null
  const answer = await outside(address, { method: 'GET', key, ...PATIENCE })
  const text = await readTaken(answer)
  if (answer.statusCode! >= 500) {
    throw new Refusal(424, 'A API está com problemas agora ({n}). Tente de novo em instantes.', {
      n: answer.statusCode!,
    })
  }
  const list = readJson(text)
  const { data = list } = (list ?? {}) as { data?: unknown }
  if (answer.statusCode !== 200 || !Array.isArray(data)) return null
  const ids = data.flatMap((one: { id?: unknown } | null) => (one?.id && v.is(ModelId, one.id) ? [one.id] : []))
  return ofKind(place.kind, [...new Set(ids)]).slice(0, MOST_MODELS)
}

/**
 * Fails when an API doesn't take the key, or isn't there. Some show their list to anybody, so this asks for an answer without naming a model:
 * a bad key is refused before anything else is looked at, and nothing is charged.
 */
export const checkKey = async (outside: Outside, { baseUrl }: Place, key?: string) => {
  const answer = await outside(baseUrl, { method: 'POST', key, ...PATIENCE, body: '{"model":"","messages":[]}' })
  const complaint = complaintIn(await readTaken(answer))
  // Whoever answers there knows models, and misses the one that nobody named.
  if (answer.statusCode === 404 && !/model/i.test(complaint)) {
    throw new Refusal(424, 'Neste endereço não responde nenhum modelo. Confira se ele está completo.')
  }
}
