import { McpFailure } from '../../../common/mcp/failure'
import * as signingIn from '../../../common/mcp/signing-in'
import type { McpStore } from '../../../common/mcp/store'
import { edition } from '../../account/settings'
import { readableError } from './readable-error'
import { storeOf } from './store'

/* A sign-in begins in the program's window and ends in a pop-up, which the provider redirects to `REDIRECT_PATH`. */

/** Tells other windows that servers have changed. A message is the URL of a server with a new key, or ''. */
export const changeEvents = new BroadcastChannel('velmora-mcp')

const REDIRECT_PATH = '/mcp-oauth.html'

/** The provider has just responded with its metadata. If it seems unreachable now, CORS hides its response. */
const rethrowCorsFailure = (error: unknown): never => {
  throw error instanceof McpFailure && error.reason === 'unreachable' ? new McpFailure('closed') : error
}

/** The address where the person signs in to a server. `challenge` is the server's `WWW-Authenticate` header. */
export const beginLogin = async (store: McpStore, url: string, challenge?: string) =>
  (await signingIn.beginLogin(store, edition.web + REDIRECT_PATH, url, challenge).catch(rethrowCorsFailure)).address

const EXCHANGE_ERRORS = {
  unreachable: 'o token endpoint não aceita chamadas do navegador (CORS) — cole um Bearer token no painel MCP.',
  exchange: 'a troca do código pelo token falhou (HTTP {status}).',
}

/** Completes a sign-in with the parameters of the provider's redirect. Which one it was is found in the stored data. */
export const completeLogin = async (answer: URLSearchParams) => {
  const resource = await signingIn.completeLogin(storeOf(null), answer).catch(error => {
    throw readableError(error, EXCHANGE_ERRORS)
  })
  changeEvents.postMessage(resource)
}
