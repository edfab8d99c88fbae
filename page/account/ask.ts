import type { Form, Given, Refused, Route } from '../../common/route'
import { failure, t } from '../kernel/language'
import { getAuthHeader, reached } from './hosted'
import { edition } from './settings'

interface Options {
  signal?: AbortSignal
  /** Milliseconds for the whole answer. */
  timeout?: number
  /** Throws if the request must not be sent after all. Called right before sending, after the last asynchronous step. */
  guard?: () => void
}

/** The reason in a refused request's response, translated; undefined if the body has none. */
export const refusalText = (body: Partial<Refused> | null | undefined): string | undefined =>
  typeof body?.error === 'string' && body.error ? t(body.error, body.values) : undefined

/** The error for a service that can't be reached. `isOffline` means that a retry may succeed. */
export const offline = () => Object.assign(failure('Falha de conexão. Verifique sua internet.'), { isOffline: true })

/** Like `ask`, but resolves to the response itself: for streams, and for callers that handle refusals on their own. */
export const fetchRoute = async <Body extends Form>(
  { path }: Route<Body>,
  body: Given<Body>,
  { signal, timeout, guard }: Options = {},
): Promise<Response> => {
  if (!edition.backend) throw failure('Backend não configurado. Defina BACKEND_URL em state')
  const send = async (identity: Record<string, string>) => {
    guard?.()
    const ends = [signal, timeout && AbortSignal.timeout(timeout)].filter(one => !!one)
    return fetch(edition.backend + path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...identity },
      body: JSON.stringify(body),
      signal: AbortSignal.any(ends),
    }).catch(error => {
      throw signal?.aborted ? error : offline()
    })
  }
  const identity = await getAuthHeader()
  let answer = await send(identity)
  // The service may have a new key or a corrected clock: retry with a new token. If the session has ended, that signs out.
  if (answer.status === 401 && identity.Authorization) answer = await send(await getAuthHeader(true))
  reached()
  return answer
}

/**
 * Sends a request for the signed-in person. Whatever goes wrong, it rejects with a message for people, except after an abort by
 * `signal`: then with the signal's reason.
 */
export const ask = async <Body extends Form, Answer>(
  route: Route<Body, Answer>,
  body: Given<Body>,
  options?: Options,
): Promise<Answer> => {
  const answer = await fetchRoute(route, body, options)
  const read = await answer.json().catch(() => undefined)
  options?.signal?.throwIfAborted()
  if (!answer.ok) throw refusalText(read) ? failure(read.error, read.values) : failure('Erro {n}', { n: answer.status })
  if (read === undefined) throw offline()
  return read
}
