import { createHash } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { retryAfterSeconds } from '../../common/api-error'
import type { ModelMessage } from '../../common/chat'
import { isTooLong, type Tool } from '../../common/completions'
import { type CompletionRequest, newRequestFixes, thinkingFields } from '../../common/request-fixes'
import { jsonBuffers } from '../json'
import { apiErrorIn, refusalByModel, tooManyRequests } from './api-errors'
import { type OutsideRequest, readText } from './outside-fetch'
import { noteLimit, sideJobDelay, waitForLimit } from './rate-limits'
import type { UsableApi } from './registry'

/** A request to a model, in a form that is the same for all APIs. */
export interface ModelRequest {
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
  isSideJob?: boolean
}

/** Seconds for which a request is retried while its API gets too many. */
const RETRY_SECONDS = 90

interface AskOptions {
  signal?: AbortSignal
  /** Called with the seconds for which the API takes no requests. */
  onRateLimit?: (seconds: number) => void
  /** Called if the API refused the pictures and answers without them. */
  onPicturesRefused?: () => void
}

/** Sends a request to an API, and retries in other forms if one is refused. Resolves to the response that accepts it. */
export const askApi = async (
  { provider, key, outside, isLent }: UsableApi,
  ask: ModelRequest,
  { signal, onRateLimit, onPicturesRefused }: AskOptions = {},
): Promise<IncomingMessage> => {
  const { model, stream = false, messages, temperature, tools, max_tokens, own } = ask
  const dialect = own ?? thinkingFields(provider.thinking, !!ask.tracker, ask.effort)
  const body: CompletionRequest = { model, stream, messages, temperature, tools, max_tokens, ...dialect }
  if (stream) body.stream_options = { include_usage: true }
  if (ask.search && provider.nativeSearch && provider.thinking === 'qwen') body.enable_search = true
  const settings = createHash('sha256').update(JSON.stringify([temperature, max_tokens, own]))
  const fixes = newRequestFixes(body, `${provider.id} ${model} ${settings.digest('base64url')}`)
  // A new key has limits of its own.
  const apiAndModel = `${provider.id} ${model} ${key}`
  const retryUntil = Date.now() + RETRY_SECONDS * 1000
  if (ask.isSideJob && sideJobDelay(apiAndModel)) throw tooManyRequests(sideJobDelay(apiAndModel))
  let delaySeconds = 0
  for (;;) {
    await waitForLimit(apiAndModel, onRateLimit, signal, delaySeconds)
    const request: OutsideRequest = { method: 'POST', key, body: await jsonBuffers(body), mayRepeat: true, signal }
    const answer = await outside(provider.baseUrl, request)
    // Frees the body: it isn't sent again, but the connection refers to `request` until the answer is done.
    request.body = undefined
    if (answer.statusCode! >= 200 && answer.statusCode! < 300) {
      fixes.learn()
      if (fixes.omitsPictures()) onPicturesRefused?.()
      return answer
    }
    const complaint = apiErrorIn(await readText(answer), key)
    // Some APIs answer 429 to a request that is too large. Waiting wouldn't help.
    const status = isTooLong(complaint) ? 400 : answer.statusCode!
    const after = status === 429 ? retryAfterSeconds(complaint, answer.headers['retry-after']) : 0
    if (after && after <= RETRY_SECONDS) {
      noteLimit(apiAndModel, after)
      const secondsLeft = (retryUntil - Date.now()) / 1000
      // Some APIs announce a short wait each time, so the delay doubles.
      delaySeconds = Math.min(2 * delaySeconds || 1, secondsLeft)
      if (!ask.isSideJob && after <= secondsLeft) continue
    }
    if (!fixes.mend(status, complaint)) throw refusalByModel(status, complaint, { tools, after, isLent })
    delaySeconds = 0
  }
}
