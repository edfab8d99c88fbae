import { createServer, type ServerResponse } from 'node:http'
import { beginLogin, completeLogin } from '../../common/mcp/signing-in'
import type { McpStore } from '../../common/mcp/store'
import { newQueue } from '../../common/queue'
import { markup } from '../window/markup'

/** Fixed, since providers register the address to which they redirect. */
const PORT = 7231
const REDIRECT = `http://127.0.0.1:${PORT}/callback`

/** How long the person may take in their browser, in ms. */
const LOGIN_TIMEOUT_MS = 120_000

const sendPage = (response: ServerResponse, title: string, text: string) => {
  response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' })
  const page = markup`<!doctype html><html lang="pt-BR"><meta name="viewport" content="width=device-width"><title>Velmora</title>
<style>body{font:16px/1.5 system-ui;display:grid;place-content:center;min-height:90vh;text-align:center;color-scheme:light dark}</style>
<h1>${title}</h1><p>${text}</p></html>`
  response.end(page.markup)
}

/** Waits until the provider redirects the person's browser to this program, and passes the parameters to `handle`. */
const awaitRedirect = async (
  state: string,
  onListening: () => void,
  handle: (answer: URLSearchParams) => Promise<unknown>,
  signal: AbortSignal,
) => {
  const timeout = AbortSignal.timeout(LOGIN_TIMEOUT_MS)
  const stopped = AbortSignal.any([signal, timeout])
  const server = createServer()
  const listen = () => stopped.aborted || server.listen(PORT, '127.0.0.1')
  let hasReturned = false
  let listenError: Error | undefined
  try {
    await new Promise<void>((done, fail) => {
      stopped.throwIfAborted()
      stopped.addEventListener('abort', fail, { once: true })
      server.once('listening', () => {
        listenError = undefined
        onListening()
      })
      server.on('error', (error: NodeJS.ErrnoException) => {
        // Another Velmora on this machine may be using the port for a sign-in.
        listenError = error
        if (error.code === 'EADDRINUSE') setTimeout(listen, 300)
        else fail(error)
      })
      server.on('request', async ({ url }, response) => {
        // Any web page can send a browser here. Only the provider knows `state`, and its answer counts once.
        const [path, query] = url!.split(/\?(.*)/s)
        const params = new URLSearchParams(query)
        const isOurs = path === '/callback' && params.get('state') === state && !hasReturned
        if (!isOurs) return response.writeHead(404).end()
        hasReturned = true
        try {
          await handle(params)
          sendPage(response, 'Velmora conectado', 'Pode fechar esta aba e voltar ao app.')
          response.once('close', done)
        } catch (error) {
          sendPage(response, 'Não foi possível conectar', (error as Error).message)
          response.once('close', () => fail(error))
        }
      })
      listen()
    })
  } catch (error) {
    signal.throwIfAborted()
    if (timeout.aborted) throw listenError ?? new Error('tempo esgotado esperando o login no navegador (2 min)')
    throw error
  } finally {
    server.close()
    server.closeAllConnections()
  }
}

const queueSignIn = newQueue()

/** Has the person sign in to a server in their own browser, to one server at a time. `challenge` is a header of its refusal. */
export const signIn = (
  store: McpStore,
  openInBrowser: (address: string) => void,
  { url, challenge, signal }: { url: string; challenge?: string; signal: AbortSignal },
) =>
  queueSignIn(async () => {
    signal.throwIfAborted()
    const { state, address } = await beginLogin(store, REDIRECT, url, challenge)
    const finish = (answer: URLSearchParams) => completeLogin(store, answer)
    await awaitRedirect(state, () => openInBrowser(address), finish, signal)
  })
