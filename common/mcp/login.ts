import { isSafeAddress, urlOf } from './address'
import { McpFailure } from './failure'
import { readJson, type UntrustedJson } from './reading'

/** A sign-in provider (OAuth) of a tool server, by its published metadata. */
export interface Provider {
  issuer: string
  authorize: string
  token: string
  /** The URL where programs register themselves; absent if that has to be done by hand. */
  register?: string
  scope?: string
  /** Whether its answers always name the issuer. An answer that names none is then forged. */
  namesItself: boolean
}

/** The program's registration at a provider. */
export interface Client {
  id: string
  secret?: string
}

export interface Token {
  access: string
  refresh?: string
  /** When it expires, in ms since 1970. */
  until?: number
}

/** A sign-in that waits for the provider's answer. */
export interface Login {
  state: string
  /** The PKCE secret: only the program that began the sign-in can finish it. */
  verifier: string
  redirect: string
  /** The tool server's address. */
  resource: string
  provider: Provider
  client: Client
}

type Fetch = typeof fetch

const LOOKUP_TIMEOUT_MS = 8000
const EXCHANGE_TIMEOUT_MS = 10_000

const wellKnown = (name: string, { origin, pathname }: URL) =>
  `${origin}/.well-known/${name}${pathname === '/' ? '' : pathname.replace(/\/$/, '')}`

/** The URLs where a tool server may publish its sign-in provider, the one that its refusal names first. */
export const resourceAddresses = (server: string, challenge = ''): string[] => {
  const url = new URL(server)
  const inChallenge = /resource_metadata\s*=\s*(?:"([^"]*)"|([^\s,"]+))/i.exec(challenge)
  const addresses = [
    inChallenge?.[1] ?? inChallenge?.[2],
    wellKnown('oauth-protected-resource', url),
    wellKnown('oauth-protected-resource', new URL(url.origin)),
  ]
  return [...new Set(addresses)].filter(isSafeAddress)
}

/** The URLs where a provider may publish its metadata. Each standard puts the issuer's path elsewhere. */
export const issuerAddresses = (issuer: string): string[] => {
  const url = new URL(issuer)
  const addresses = [
    wellKnown('oauth-authorization-server', url),
    wellKnown('openid-configuration', url),
    `${issuer.replace(/\/$/, '')}/.well-known/openid-configuration`,
  ]
  return [...new Set(addresses)]
}

/** Returns the first metadata that can be read and used. */
const fetchFirst = async <Found>(
  fetch: Fetch,
  addresses: string[],
  parse: (metadata: UntrustedJson) => Found | undefined,
) => {
  for (const address of addresses) {
    const found = await fetch(address, { signal: AbortSignal.timeout(LOOKUP_TIMEOUT_MS) })
      .then(async answer => (answer.ok ? parse(await readJson(answer)) : undefined))
      // Most servers have only one of the URLs, and some don't let pages of other sites read it.
      .catch(() => undefined)
    if (found) return found
  }
}

const isList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every(one => typeof one === 'string')

const withoutSlash = (address: unknown) => `${address}`.replace(/\/$/, '')

/** Metadata that names another issuer is refused: it could send the sign-in, and its key, to somebody else. */
const isFromIssuer = (metadata: UntrustedJson, issuer: string) =>
  withoutSlash(metadata?.issuer) === withoutSlash(issuer)

const providerOf =
  (issuer: string, scope: string | undefined) =>
  (metadata: UntrustedJson): Provider | undefined => {
    const { authorization_endpoint: authorize, token_endpoint: token, registration_endpoint: register } = metadata ?? {}
    if (!isFromIssuer(metadata, issuer) || !isSafeAddress(authorize) || !isSafeAddress(token)) return
    const scopes = new Set(scope?.split(' ').filter(Boolean))
    if (isList(metadata.scopes_supported) && metadata.scopes_supported.includes('offline_access'))
      scopes.add('offline_access')
    return {
      issuer: metadata.issuer,
      authorize,
      token,
      register: isSafeAddress(register) ? register : undefined,
      scope: [...scopes].join(' ') || undefined,
      namesItself: metadata.authorization_response_iss_parameter_supported === true,
    }
  }

/** Finds the sign-in provider of a tool server. `challenge` is the `WWW-Authenticate` header of its refusal. */
export const findProvider = async (fetch: Fetch, server: string, challenge = ''): Promise<Provider> => {
  const challengeScope = /\bscope\s*=\s*"([^"]*)"/i.exec(challenge)?.[1]
  const resource = await fetchFirst(fetch, resourceAddresses(server, challenge), metadata => {
    const issuer = isList(metadata?.authorization_servers) && metadata.authorization_servers.find(isSafeAddress)
    return (
      issuer && { issuer, scope: isList(metadata.scopes_supported) ? metadata.scopes_supported.join(' ') : undefined }
    )
  })
  const ownOrigin = urlOf(server)!.origin
  let misnamed: string | undefined
  for (const issuer of new Set([resource?.issuer ?? ownOrigin, ownOrigin])) {
    const parse = providerOf(issuer, challengeScope ?? resource?.scope)
    const provider = await fetchFirst(fetch, issuerAddresses(issuer), metadata => {
      if (metadata?.authorization_endpoint && !isFromIssuer(metadata, issuer)) misnamed ??= issuer
      return parse(metadata)
    })
    if (provider) return provider
  }
  throw misnamed ? new McpFailure('misnamed', { values: { provedor: misnamed } }) : new McpFailure('hidden')
}

/** Sends secrets, so redirects aren't followed. */
const post = async (fetch: Fetch, address: string, body: URLSearchParams | Record<string, unknown>) => {
  const isForm = body instanceof URLSearchParams
  const answer = await fetch(address, {
    method: 'POST',
    headers: {
      Accept: 'application/json',
      'Content-Type': isForm ? 'application/x-www-form-urlencoded' : 'application/json',
    },
    body: isForm ? body : JSON.stringify(body),
    redirect: 'error',
    signal: AbortSignal.timeout(EXCHANGE_TIMEOUT_MS),
  }).catch(() => {
    throw new McpFailure('unreachable')
  })
  return { status: answer.status, ok: answer.ok, sent: await readJson(answer).catch(() => undefined) }
}

/** Registers the program at a provider. */
export const registerClient = async (fetch: Fetch, { register }: Provider, redirect: string): Promise<Client> => {
  if (!register) throw new McpFailure('unregistered')
  const { ok, status, sent } = await post(fetch, register, {
    client_name: 'Velmora',
    redirect_uris: [redirect],
    grant_types: ['authorization_code', 'refresh_token'],
    response_types: ['code'],
    token_endpoint_auth_method: 'none',
    application_type: redirect.startsWith('https:') ? 'web' : 'native',
  })
  if (!ok) throw new McpFailure('registration', { status, values: { status } })
  if (typeof sent?.client_id !== 'string') throw new McpFailure('unregistered')
  return { id: sent.client_id, secret: typeof sent.client_secret === 'string' ? sent.client_secret : undefined }
}

const base64url = (bytes: Uint8Array) =>
  btoa(String.fromCharCode(...bytes))
    .replaceAll('+', '-')
    .replaceAll('/', '_')
    .replaceAll('=', '')

const randomText = (bytes: number) => base64url(crypto.getRandomValues(new Uint8Array(bytes)))

export const newLogin = (fields: Omit<Login, 'state' | 'verifier'>): Login => ({
  ...fields,
  verifier: randomText(32),
  state: randomText(16),
})

/** The URL where the person signs in. */
export const loginAddress = async ({ state, verifier, redirect, resource, provider, client }: Login) => {
  const challenge = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(verifier))
  const address = new URL(provider.authorize)
  const params = {
    response_type: 'code',
    client_id: client.id,
    redirect_uri: redirect,
    state,
    code_challenge: base64url(new Uint8Array(challenge)),
    code_challenge_method: 'S256',
    resource,
    ...(provider.scope && { scope: provider.scope }),
  }
  for (const [name, value] of Object.entries(params)) address.searchParams.append(name, value)
  return address.href
}

const tokenFrom = async (
  fetch: Fetch,
  provider: Provider,
  client: Client,
  form: Record<string, string>,
): Promise<Token> => {
  const body = new URLSearchParams({ ...form, client_id: client.id })
  if (client.secret) body.set('client_secret', client.secret)
  const { ok, status, sent } = await post(fetch, provider.token, body)
  if (!ok) throw new McpFailure('exchange', { status, code: sent?.error, values: { status } })
  if (typeof sent?.access_token !== 'string' || !sent.access_token) throw new McpFailure('noToken')
  return {
    access: sent.access_token,
    refresh: typeof sent.refresh_token === 'string' ? sent.refresh_token : form.refresh_token,
    until: Date.now() + (Number(sent.expires_in) || 3600) * 1000,
  }
}

/** Exchanges the provider's answer for a token. The answer is the query of the URL to which it has sent the person back. */
export const finishLogin = async (fetch: Fetch, login: Login, answer: URLSearchParams): Promise<Token> => {
  const { provider, client, redirect, verifier, resource } = login
  const issuer = answer.get('iss')
  if (issuer === null ? provider.namesItself : issuer !== provider.issuer) throw new McpFailure('otherIssuer')
  const code = answer.get('code') ?? ''
  const form = { grant_type: 'authorization_code', code, redirect_uri: redirect, code_verifier: verifier, resource }
  return tokenFrom(fetch, provider, client, form)
}

/** Renews an expired token. */
export const renewToken = (fetch: Fetch, provider: Provider, client: Client, refresh: string, resource: string) =>
  tokenFrom(fetch, provider, client, { grant_type: 'refresh_token', refresh_token: refresh, resource })
