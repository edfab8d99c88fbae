import { McpFailure } from './failure'
import { findProvider, finishLogin, loginAddress, newLogin, type Provider, registerClient } from './login'
import type { McpStore } from './store'

/* A sign-in (OAuth) begins here, goes on at the provider, and ends when the provider sends the person back. */

/** The most sign-ins that wait for an answer. People who close the provider's window leave theirs behind. */
const MAX_PENDING_LOGINS = 10

const joinScopes = (...scopes: (string | undefined)[]) =>
  [...new Set(scopes.flatMap(scope => scope?.split(' ') ?? []))].join(' ') || undefined

/**
 * The program registers for each server separately. Otherwise a server could name another server's provider, which already trusts
 * the program, and get the key to that server without a question.
 */
const clientKey = ({ issuer }: Provider, url: string) => `${issuer} ${url}`

/** Begins a sign-in, and returns its `state` and the URL to open. `challenge` is the header of the server's refusal. */
export const beginLogin = async ({ fetch, withData }: McpStore, redirect: string, url: string, challenge?: string) => {
  const provider = await findProvider(fetch, url, challenge)
  // The provider may have deleted the registration, which it tells only the person. So it is reused only after a success.
  const key = clientKey(provider, url)
  const knownClient = await withData(({ clients, keys }) => {
    const client = clients[key]
    delete clients[key]
    // A server that asks for one more scope still needs those that the last key had.
    provider.scope = joinScopes(provider.scope, keys[url]?.from?.provider.scope)
    return client
  })
  const client = knownClient ?? (await registerClient(fetch, provider, redirect))
  const login = newLogin({ redirect, resource: url, provider, client })
  await withData(data => {
    const others = Object.entries(data.logins).slice(1 - MAX_PENDING_LOGINS)
    data.logins = { ...Object.fromEntries(others), [login.state]: login }
  })
  return { state: login.state, address: await loginAddress(login) }
}

/** Exchanges the provider's answer for a key, stores it, and returns the server's URL. */
export const completeLogin = async ({ fetch, withData }: McpStore, answer: URLSearchParams) => {
  const state = answer.get('state') ?? ''
  const code = answer.get('code')
  const login = await withData(({ logins }) => {
    const login = Object.hasOwn(logins, state) ? logins[state] : null
    if (!login || login.isUsed) return null
    login.isUsed = true
    return login
  })
  // Without a sign-in that the person began, anybody may have made up the URL, so none of its text is shown.
  if (!login) throw new McpFailure(state && code ? 'usedLogin' : 'cancelled')
  if (!code)
    throw new McpFailure('cancelled', { serverMessage: answer.get('error_description') || answer.get('error') })
  const { resource, provider, client } = login
  const token = await finishLogin(fetch, login, answer)
  await withData(({ keys, clients, logins }) => {
    // If another account has signed in meanwhile, these are its keys.
    if (!logins[state]) return
    delete logins[state]
    keys[resource] = { ...token, from: { provider, client } }
    clients[clientKey(provider, resource)] = client
  })
  return resource
}
