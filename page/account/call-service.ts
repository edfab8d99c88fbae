import { type BodySchema, type ErrorBody, REQUEST_ID_HEADER, type Route, type SentBody } from '../../common/route'
import { t, translatedError } from '../kernel/language'
import { getAuthHeader, reconnectLive } from './firebase'
import { edition } from './settings'

interface Options {
  signal?: AbortSignal
  /** How long the whole response may take, in ms. */
  timeout?: number
  /** Throws if the request must not be sent after all. Called right before sending, after the last asynchronous step. */
  guard?: () => void
}

/** The reason in a refused request's response, translated; undefined if the body has none. */
export const refusalText = (body: Partial<ErrorBody> | null | undefined): string | undefined =>
  typeof body?.error === 'string' && body.error ? t(body.error, body.values) : undefined

/** The error for a service that can't be reached. `isOffline` means that a retry may succeed. */
export const offlineError = () =>
  Object.assign(translatedError('Falha de conexão. Verifique sua internet.'), { isOffline: true })

/** Like `callService`, but resolves to the response itself: for streams, and for callers that handle refusals on their own. */
export const fetchRoute = async <Body extends BodySchema>(
  { path }: Route<Body>,
  body: SentBody<Body>,
  { signal, timeout, guard }: Options = {},
): Promise<Response> => {
  if (!edition.backend) throw translatedError('Backend não configurado. Defina BACKEND_URL em state')
  const requestId = crypto.getRandomValues(new Uint32Array(4)).join('-')
  const send = async (identity: Record<string, string>) => {
    guard?.()
    const signals = [signal, timeout && AbortSignal.timeout(timeout)].filter(one => !!one)
    return fetch(edition.backend + path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', [REQUEST_ID_HEADER]: requestId, ...identity },
      body: JSON.stringify(body),
      signal: AbortSignal.any(signals),
    }).catch(error => {
      throw signal?.aborted ? error : offlineError()
    })
  }
  const identity = await getAuthHeader()
  let response = await send(identity)
  // The service may have a new key or a corrected clock: retry with a new token. If the session has ended, that signs out.
  if (response.status === 401 && identity.Authorization) response = await send(await getAuthHeader(true))
  reconnectLive()
  return response
}

/**
 * Sends a request for the signed-in person. Whatever goes wrong, it rejects with a message for people, except after an abort by
 * `signal`: then with the signal's reason.
 */
export const callService = async <Body extends BodySchema, Answer>(
  route: Route<Body, Answer>,
  body: SentBody<Body>,
  options?: Options,
): Promise<Answer> => {
  const response = await fetchRoute(route, body, options)
  const content = await response.json().catch(() => undefined)
  options?.signal?.throwIfAborted()
  if (!response.ok)
    throw refusalText(content)
      ? translatedError(content.error, content.values)
      : translatedError('Erro {n}', { n: response.status })
  if (content === undefined) throw offlineError()
  return content
}
