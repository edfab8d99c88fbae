import { importPKCS8, SignJWT } from 'jose'
import type { ServiceAccount } from '../settings'

/** Timeout of a request, in ms. */
const TIMEOUT_MS = 20_000

const SCOPE = ['firebase.database', 'identitytoolkit', 'userinfo.email']
  .map(name => `https://www.googleapis.com/auth/${name}`)
  .join(' ')

/** Returns a kind of `fetch` for the services of a hosted project, with the rights of its service account. */
export const openServiceAccount = ({
  client_email,
  private_key,
  token_uri = 'https://oauth2.googleapis.com/token',
}: ServiceAccount) => {
  /** `until` is a time of `performance.now()`, since the system clock can be changed. */
  let token = { text: '', until: 0 }

  const bearer = async () => {
    if (performance.now() < token.until) return token.text
    const assertion = await new SignJWT({ scope: SCOPE })
      .setProtectedHeader({ alg: 'RS256', typ: 'JWT' })
      .setIssuer(client_email)
      .setAudience(token_uri)
      .setIssuedAt()
      .setExpirationTime('1h')
      .sign(await importPKCS8(private_key, 'RS256'))
    const answer = await fetch(token_uri, {
      method: 'POST',
      signal: AbortSignal.timeout(TIMEOUT_MS),
      body: new URLSearchParams({ grant_type: 'urn:ietf:params:oauth:grant-type:jwt-bearer', assertion }),
    })
    if (!answer.ok) throw new Error(`The service account was refused: ${answer.status}`)
    const { access_token, expires_in } = (await answer.json()) as { access_token: string; expires_in: number }
    token = { text: access_token, until: performance.now() + (expires_in - 300) * 1000 }
    return token.text
  }

  return async (address: string, method = 'GET', body?: unknown, headers = {}) =>
    fetch(address, {
      method,
      signal: AbortSignal.timeout(TIMEOUT_MS),
      headers: { Authorization: `Bearer ${await bearer()}`, 'Content-Type': 'application/json', ...headers },
      body: body === undefined ? undefined : JSON.stringify(body),
    })
}

export type ProjectFetch = ReturnType<typeof openServiceAccount>
