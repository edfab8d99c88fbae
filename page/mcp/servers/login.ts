import { McpFailure } from '../../../common/mcp/failure'
import type { Keeper } from '../../../common/mcp/kept'
import * as signingIn from '../../../common/mcp/signing-in'
import { edition } from '../../account/settings'
import { keeperOf } from './kept'
import { problemOf } from './problem'

/* A sign-in begins in the program's window and ends in one of its own, which the provider sends back. */

/** Tells the program's other windows that something changed: the address of a server with a new key, or empty. */
export const news = new BroadcastChannel('velmora-mcp')

const REDIRECT = '/mcp-oauth.html'

/** A provider that described itself just now is there, and only keeps its answer from pages. */
const unread = (error: unknown): never => {
  throw error instanceof McpFailure && error.reason === 'unreachable' ? new McpFailure('closed') : error
}

/** Where the person signs in to a server. `challenge` is what its refusal said. */
export const beginLogin = async (keeper: Keeper, url: string, challenge?: string) =>
  (await signingIn.beginLogin(keeper, edition.web + REDIRECT, url, challenge).catch(unread)).address

const BACK = {
  unreachable: 'o token endpoint não aceita chamadas do navegador (CORS) — cole um Bearer token no painel MCP.',
  exchange: 'a troca do código pelo token falhou (HTTP {status}).',
}

/** Takes what the provider sent the person back with. Whose sign-in it is, only what is kept here knows. */
export const completeLogin = async (answer: URLSearchParams) => {
  const resource = await signingIn.completeLogin(keeperOf(null), answer).catch(error => {
    throw problemOf(error, BACK)
  })
  news.postMessage(resource)
}
