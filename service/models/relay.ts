import { createHash } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { ModelMessage } from '../../common/chat'
import { waitIn } from '../../common/complaint'
import { isTooLong, type Tool } from '../../common/completions'
import { type Body, newForms, thinkingFor } from '../../common/forms'
import { writtenInPieces } from '../json'
import { complaintIn, refusalByModel, tooMany } from './complaint'
import { limit, reserved, rest } from './limits'
import { type OutsideRequest, readText } from './outside'
import type { UsableApi } from './registry'

/** A request to a model, in a form that is the same for all APIs. */
export interface Ask {
  stream?: boolean
  model: string
  messages: ModelMessage[]
  temperature?: number
  effort?: 'low' | 'medium' | 'high'
  /** Whether the model reasons before it answers. */
  tracker?: boolean
  search?: boolean
  tools?: Tool[]
  max_tokens?: number
  /** Fields that a program set itself for this API. They replace the vendor's fields for thinking. */
  own?: object
  /** A background request, such as for a title: it gives way to those that a person waits for. */
  isAside?: boolean
}

/** Seconds for which a request is retried while its API gets too many. */
const PATIENCE = 90

interface Asking {
  signal?: AbortSignal
  /** Called with the seconds for which the API takes no requests. */
  rests?: (seconds: number) => void
  /** Called if the API refused the pictures and answers without them. */
  unseen?: () => void
}

/** Sends a request to an API, and retries in other forms if one is refused. Resolves to the response that accepts it. */
export const askApi = async (
  { provider, key, outside, isLent }: UsableApi,
  ask: Ask,
  { signal, rests, unseen }: Asking = {},
): Promise<IncomingMessage> => {
  const { model, stream = false, messages, temperature, tools, max_tokens, own } = ask
  const dialect = own ?? thinkingFor(provider.thinking, !!ask.tracker, ask.effort)
  const body: Body = { model, stream, messages, temperature, tools, max_tokens, ...dialect }
  if (stream) body.stream_options = { include_usage: true }
  if (ask.search && provider.nativeSearch && provider.thinking === 'qwen') body.enable_search = true
  const settings = createHash('sha256').update(JSON.stringify([temperature, max_tokens, own]))
  const forms = newForms(body, `${provider.id} ${model} ${settings.digest('base64url')}`)
  const place = `${provider.id} ${model}`
  const patience = Date.now() + PATIENCE * 1000
  if (ask.isAside && reserved(place)) throw tooMany(reserved(place))
  let pause = 0
  for (;;) {
    await rest(place, rests, signal, pause)
    const request: OutsideRequest = { method: 'POST', key, body: await writtenInPieces(body), signal }
    const answer = await outside(provider.baseUrl, request)
    // Frees the body: it isn't sent again, but the connection refers to `request` until the answer is done.
    request.body = undefined
    if (answer.statusCode! >= 200 && answer.statusCode! < 300) {
      forms.keep()
      if (forms.isUnseen()) unseen?.()
      return answer
    }
    const complaint = complaintIn(await readText(answer), key)
    // Some APIs answer 429 to a request that is too large. Waiting wouldn't help.
    const status = isTooLong(complaint) ? 400 : answer.statusCode!
    const after = status === 429 ? waitIn(complaint, answer.headers['retry-after']) : 0
    if (after && after <= PATIENCE) {
      limit(place, after)
      const left = (patience - Date.now()) / 1000
      // Some APIs announce a short wait each time, so the pause doubles.
      pause = Math.min(2 * pause || 1, left)
      if (!ask.isAside && after <= left) continue
    }
    if (!forms.mend(status, complaint)) throw refusalByModel(status, complaint, { tools, after, isLent })
    pause = 0
  }
}
