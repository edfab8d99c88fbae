import type { Form, Given, Refused, Route } from '../../common/route'
import { failure, t } from '../kernel/language'
import { getAuthHeader, reached } from './hosted'
import { edition } from './settings'

interface Options {
  signal?: AbortSignal
  /** Milliseconds for the whole answer. */
  timeout?: number
  /** Throws when the request may not leave after all. It is asked last of all, when nothing more is waited for. */
  guard?: () => void
}

/** A refusal's text in the person's language; undefined for a body that is none. */
export const refusalText = (body: Partial<Refused> | null | undefined): string | undefined =>
  typeof body?.error === 'string' && body.error ? t(body.error, body.values) : undefined

/** The service wasn't reached: the same may be asked once it can be. */
export const offline = () => Object.assign(failure('Falha de conexão. Verifique sua internet.'), { isOffline: true })

/** Like `fetch`, for answers that are read as they come, and for callers that tell refusals apart by themselves. */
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
  // The service may have got a new key, or its clock was put right. Whoever's session has ended is signed out by this.
  if (answer.status === 401 && identity.Authorization) answer = await send(await getAuthHeader(true))
  reached()
  return answer
}

/**
 * Asks the service for the signed-in person. Fails with a text for them, whatever went wrong; only a request that `signal`
 * stopped fails with the signal's own reason.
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
