import { McpFailure } from './failure'
import type { Keeper } from './kept'
import { findProvider, finishLogin, loginAddress, newLogin, type Provider, register } from './login'

/* A sign-in begins in the program, goes on at the provider, and ends with what that sends the person back with. */

/** Sign-ins that may wait at once; windows that people closed leave theirs behind. */
const OPEN = 10

const joined = (...scopes: (string | undefined)[]) =>
  [...new Set(scopes.flatMap(scope => scope?.split(' ') ?? []))].join(' ') || undefined

/**
 * Each server has a registration of its own. Providers let a program that they know in without a question, and a server may
 * name the provider of another one: with the same registration it would get that one's key unseen.
 */
const clientPlace = ({ issuer }: Provider, url: string) => `${issuer} ${url}`

/** Where the person signs in to a server. `challenge` is what its refusal said. */
export const beginLogin = async ({ fetch, keep }: Keeper, redirect: string, url: string, challenge?: string) => {
  const provider = await findProvider(fetch, url, challenge)
  // A provider may have forgotten the program, and only says so to the person: it counts as known again after a success.
  const place = clientPlace(provider, url)
  const known = await keep(({ clients, keys }) => {
    const client = clients[place]
    delete clients[place]
    // A server that asks for another scope still wants all that the last key allowed.
    provider.scope = joined(provider.scope, keys[url]?.from?.provider.scope)
    return client
  })
  const client = known ?? (await register(fetch, provider, redirect))
  const login = newLogin({ redirect, resource: url, provider, client })
  await keep(kept => {
    const others = Object.entries(kept.logins).slice(1 - OPEN)
    kept.logins = { ...Object.fromEntries(others), [login.state]: login }
  })
  return { state: login.state, address: await loginAddress(login) }
}

/** Takes what the provider sent the person back with, keeps the key that it gives for it, and tells for which server. */
export const completeLogin = async ({ fetch, keep }: Keeper, answer: URLSearchParams) => {
  const state = answer.get('state') ?? ''
  const code = answer.get('code')
  const login = await keep(({ logins }) => {
    const login = Object.hasOwn(logins, state) ? logins[state] : null
    if (!login || login.isUsed) return null
    login.isUsed = true
    return login
  })
  // Without a sign-in that was asked for, anybody may have written the address, and nothing of it is shown.
  if (!login) throw new McpFailure(state && code ? 'usedLogin' : 'cancelled')
  if (!code) throw new McpFailure('cancelled', { said: answer.get('error_description') || answer.get('error') })
  const { resource, provider, client } = login
  const token = await finishLogin(fetch, login, answer)
  await keep(({ keys, clients, logins }) => {
    // Another account has signed in meanwhile, and these are its keys.
    if (!logins[state]) return
    delete logins[state]
    keys[resource] = { ...token, from: { provider, client } }
    clients[clientPlace(provider, resource)] = client
  })
  return resource
}
