import { importPKCS8, SignJWT } from 'jose'
import type { ServiceAccount } from '../settings'
import type { LiveDatabase } from './database'

/** Milliseconds for one request: somebody waits for it. */
const PATIENCE = 20_000

/** The service's access to the live database of a real hosted project, over its REST interface. */
export const remoteDatabase = (
  databaseURL: string,
  { client_email, private_key, token_uri = 'https://oauth2.googleapis.com/token' }: ServiceAccount,
): Pick<LiveDatabase, 'get' | 'names' | 'update' | 'transact'> => {
  /** `until` is on the clock that nobody sets. */
  let token = { text: '', until: 0 }

  const bearer = async () => {
    if (performance.now() < token.until) return token.text
    const scope = 'https://www.googleapis.com/auth/firebase.database https://www.googleapis.com/auth/userinfo.email'
    const assertion = await new SignJWT({ scope })
      .setProtectedHeader({ alg: 'RS256', typ: 'JWT' })
      .setIssuer(client_email)
      .setAudience(token_uri)
      .setIssuedAt()
      .setExpirationTime('1h')
      .sign(await importPKCS8(private_key, 'RS256'))
    const answer = await fetch(token_uri, {
      method: 'POST',
      signal: AbortSignal.timeout(PATIENCE),
      body: new URLSearchParams({ grant_type: 'urn:ietf:params:oauth:grant-type:jwt-bearer', assertion }),
    })
    if (!answer.ok) throw new Error(`The service account was refused: ${answer.status}`)
    const { access_token, expires_in } = (await answer.json()) as { access_token: string; expires_in: number }
    token = { text: access_token, until: performance.now() + (expires_in - 300) * 1000 }
    return token.text
  }

  const call = async (path: string, method = 'GET', body?: unknown, headers = {}, query = '') => {
    const place = path.split('/').map(encodeURIComponent).join('/')
    const answer = await fetch(`${databaseURL.replace(/\/+$/, '')}/${place}.json${query}`, {
      method,
      signal: AbortSignal.timeout(PATIENCE),
      headers: { Authorization: `Bearer ${await bearer()}`, ...headers },
      body: body === undefined ? undefined : JSON.stringify(body),
    })
    if (!answer.ok && answer.status !== 412)
      throw new Error(`The live database answered ${answer.status} to ${method} ${path}`)
    return answer
  }

  return {
    async get(path, most = Number.POSITIVE_INFINITY) {
      const { body } = await call(path)
      const pieces: Uint8Array[] = []
      let size = 0
      for await (const piece of body!) {
        size += piece.length
        if (size > most) return null
        pieces.push(piece)
      }
      return JSON.parse(Buffer.concat(pieces).toString())
    },
    async names(path) {
      const answer = await call(path, 'GET', undefined, {}, '?shallow=true')
      return Object.keys((await answer.json()) ?? {})
    },
    async update(changes) {
      await call('', 'PATCH', changes)
    },
    async transact(path, change) {
      for (;;) {
        const answer = await call(path, 'GET', undefined, { 'X-Firebase-ETag': 'true' })
        const old = await answer.json()
        const value = change(old)
        if (value === undefined) return { committed: false, value: old }
        const written = await call(path, 'PUT', value, { 'If-Match': answer.headers.get('ETag') ?? '' })
        if (written.status !== 412) return { committed: true, value }
      }
    },
  }
}
