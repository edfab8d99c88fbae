import { McpFailure } from '../../../common/mcp/failure'
import { findProvider, finishLogin, loginAddress, newLogin, type Provider, register } from '../../../common/mcp/login'
import { t } from '../../kernel/language'
import { withKept } from './kept'
import { problemOf } from './problem'

/* A sign-in begins in the program's window and ends in one of its own, which the provider sends back. */

/** Tells the program's other windows that something changed: the address of a server with a new key, or empty. */
export const news = new BroadcastChannel('velmora-mcp')

const joined = (...scopes: (string | undefined)[]) =>
  [...new Set(scopes.flatMap(scope => scope?.split(' ') ?? []))].join(' ') || undefined

const REDIRECT = '/mcp-oauth.html'

/** Sign-ins that may wait at once; windows that people closed leave theirs behind. */
const OPEN = 10

/** A provider that described itself just now is there, and only keeps its answer from pages. */
const unread = (error: unknown): never => {
  throw error instanceof McpFailure && error.reason === 'unreachable' ? new McpFailure('closed') : error
}

/**
 * Each server has a registration of its own. Providers let a program that they know in without a question, and a server may
 * name the provider of another one: with the same registration it would get that one's key unseen.
 */
const clientPlace = ({ issuer }: Provider, url: string) => `${issuer} ${url}`

/** Where the person signs in to a server. `challenge` is what its refusal said. */
export const beginLogin = async (account: string, url: string, challenge?: string) => {
  const provider = await findProvider(fetch, url, challenge)
  const redirect = location.origin + REDIRECT
  // A provider may have forgotten the program, and only says so to the person: it counts as known again after a success.
  const place = clientPlace(provider, url)
  const known = await withKept(account, ({ clients, keys }) => {
    const client = clients[place]
    delete clients[place]
    // Who asks for more doesn't want less of what the last key allowed.
    provider.scope = joined(provider.scope, keys[url]?.from?.provider.scope)
    return client
  })
  const client = known ?? (await register(fetch, provider, redirect).catch(unread))
  const login = newLogin({ redirect, resource: url, provider, client })
  await withKept(account, kept => {
    const others = Object.entries(kept.logins).slice(1 - OPEN)
    kept.logins = { ...Object.fromEntries(others), [login.state]: { ...login, account } }
  })
  return loginAddress(login)
}

const BACK = {
  unreachable: 'o token endpoint não aceita chamadas do navegador (CORS) — cole um Bearer token no painel MCP.',
  exchange: 'a troca do código pelo token falhou (HTTP {status}).',
}

/** Takes what the provider sent the person back with, and keeps the key that it gives for it. */
export const completeLogin = async (answer: URLSearchParams) => {
  const state = answer.get('state')
  const login = state
    ? await withKept(null, ({ logins }) => {
        const login = Object.hasOwn(logins, state) ? logins[state] : null
        delete logins[state]
        return login
      })
    : null
  const code = answer.get('code')
  // Without a sign-in that was asked for, anybody may have written the address, and nothing of it is shown.
  if (!login) {
    throw new Error(
      state && code
        ? t('estado expirado ou já usado — tente conectar de novo pelo painel.')
        : t('login cancelado no navegador'),
    )
  }
  if (!code) {
    throw new Error(answer.get('error_description') || answer.get('error') || t('login cancelado no navegador'))
  }
  const { account, resource, provider, client } = login
  const token = await finishLogin(fetch, login, answer).catch(error => {
    throw problemOf(error, BACK)
  })
  await withKept(account, ({ keys, clients }) => {
    keys[resource] = { ...token, from: { provider, client } }
    clients[clientPlace(provider, resource)] = client
  })
  news.postMessage(resource)
}
