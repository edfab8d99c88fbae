import { createServer, type ServerResponse } from 'node:http'
import { newLine } from '../../common/line'
import type { Keeper } from '../../common/mcp/kept'
import { beginLogin, completeLogin } from '../../common/mcp/signing-in'
import { markup } from '../window/markup'

/** Fixed, since providers register the address to which they redirect. */
const PORT = 7231
const REDIRECT = `http://127.0.0.1:${PORT}/callback`

/** How long the person may take in their browser, in ms. */
const PATIENCE = 120_000

const say = (answer: ServerResponse, title: string, text: string) => {
  answer.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' })
  const page = markup`<!doctype html><html lang="pt-BR"><meta name="viewport" content="width=device-width"><title>Velmora</title>
<style>body{font:16px/1.5 system-ui;display:grid;place-content:center;min-height:90vh;text-align:center;color-scheme:light dark}</style>
<h1>${title}</h1><p>${text}</p></html>`
  answer.end(page.markup)
}

/** Waits until the provider redirects the person's browser to this program, and passes the parameters to `take`. */
const awaitReturn = async (
  state: string,
  begun: () => void,
  take: (answer: URLSearchParams) => Promise<unknown>,
  signal: AbortSignal,
) => {
  const late = AbortSignal.timeout(PATIENCE)
  const over = AbortSignal.any([signal, late])
  const listener = createServer()
  const listen = () => over.aborted || listener.listen(PORT, '127.0.0.1')
  let isBack = false
  let taken: Error | undefined
  try {
    await new Promise<void>((done, fail) => {
      over.throwIfAborted()
      over.addEventListener('abort', fail, { once: true })
      listener.once('listening', () => {
        taken = undefined
        begun()
      })
      listener.on('error', (error: NodeJS.ErrnoException) => {
        // Another Velmora on this machine may be using the port for a sign-in.
        taken = error
        if (error.code === 'EADDRINUSE') setTimeout(listen, 300)
        else fail(error)
      })
      listener.on('request', async ({ url }, answer) => {
        // Any web page can send a browser here. Only the provider knows `state`, and its answer counts once.
        const [path, query] = url!.split(/\?(.*)/s)
        const answered = new URLSearchParams(query)
        const isOurs = path === '/callback' && answered.get('state') === state && !isBack
        if (!isOurs) return answer.writeHead(404).end()
        isBack = true
        try {
          await take(answered)
          say(answer, 'Velmora conectado', 'Pode fechar esta aba e voltar ao app.')
          answer.once('close', done)
        } catch (error) {
          say(answer, 'Não foi possível conectar', (error as Error).message)
          answer.once('close', () => fail(error))
        }
      })
      listen()
    })
  } catch (error) {
    signal.throwIfAborted()
    if (late.aborted) throw taken ?? new Error('tempo esgotado esperando o login no navegador (2 min)')
    throw error
  } finally {
    listener.close()
    listener.closeAllConnections()
  }
}

const inOrder = newLine()

/** Has the person sign in to a server in their own browser, to one server at a time. `challenge` is a header of its refusal. */
export const signIn = (
  keeper: Keeper,
  openOutside: (address: string) => void,
  { url, challenge, signal }: { url: string; challenge?: string; signal: AbortSignal },
) =>
  inOrder(async () => {
    signal.throwIfAborted()
    const { state, address } = await beginLogin(keeper, REDIRECT, url, challenge)
    const take = (answer: URLSearchParams) => completeLogin(keeper, answer)
    await awaitReturn(state, () => openOutside(address), take, signal)
  })
