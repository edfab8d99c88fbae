import { findProvider, finishLogin, loginAddress, newLogin, register } from '../../common/mcp/login'
import { t } from '../kernel/language'
import { withKept } from './kept'
import { problemOf } from './problem'

/* A sign-in begins in the program's window and ends in one of its own, which the provider sends back. */

/** Tells the program's windows that a sign-in brought a key. */
export const signedIn = new BroadcastChannel('velmora-mcp')

const REDIRECT = '/mcp-oauth.html'

/** Sign-ins that may wait at once; windows that people closed leave theirs behind. */
const OPEN = 10

/** Where the person signs in to a server. `challenge` is what its refusal said. */
export const beginLogin = async (account: string, server: { nome: string; url: string }, challenge?: string) => {
  const provider = await findProvider(fetch, server.url, challenge)
  const redirect = location.origin + REDIRECT
  // A provider may have forgotten the program, and only says so to the person: it counts as known again after a success.
  const known = await withKept(account, ({ clients }) => {
    const client = clients[provider.issuer]
    delete clients[provider.issuer]
    return client
  })
  const client = known ?? (await register(fetch, provider, redirect))
  const login = newLogin({ redirect, resource: server.url, provider, client })
  await withKept(account, kept => {
    const others = Object.entries(kept.logins).slice(1 - OPEN)
    kept.logins = { ...Object.fromEntries(others), [login.state]: { ...login, account, nome: server.nome } }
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
        const login = logins[state]
        delete logins[state]
        return login
      })
    : null
  if (!state || !answer.get('code')) {
    throw new Error(answer.get('error_description') || answer.get('error') || t('login cancelado no navegador'))
  }
  if (!login) throw new Error(t('estado expirado ou já usado — tente conectar de novo pelo painel.'))
  const { account, nome, resource, provider, client } = login
  const token = await finishLogin(fetch, login, answer).catch(error => {
    throw problemOf(error, BACK)
  })
  await withKept(account, ({ keys, clients }) => {
    keys[resource] = { ...token, from: { provider, client } }
    clients[provider.issuer] = client
  })
  signedIn.postMessage(nome)
}
