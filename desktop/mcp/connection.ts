import { delay } from '../../common/delay'
import { isSafeAddress } from '../../common/mcp/address'
import type { newMcpClient, Server } from '../../common/mcp/client'
import { McpFailure } from '../../common/mcp/failure'
import { withKey } from '../../common/mcp/keys'
import { initialize, newRpcConnection } from '../../common/mcp/rpc'
import type { McpStore } from '../../common/mcp/store'
import type { McpTool } from '../../common/mcp/summary'
import { type CalledTool, callTool, listTools } from '../../common/mcp/tools'
import { signIn } from './login'
import { type ServerProgram, startServer } from './program'

/** How this program presents itself to servers, and how long it waits for them, in ms. */
export const CLIENT = { name: 'Velmora', version: '1.5.7' }
export const TIMEOUTS_MS = { list: 15_000, call: 60_000 }

/** Commands that may have to download the server first, during which it doesn't answer. */
const DOWNLOADERS = /^(npx|npm|uvx|uv|bunx|bun|deno|pipx|docker)(\.(cmd|exe))?$/i
const DOWNLOAD_TIMEOUT_MS = 120_000

/** A connected tool server. */
export interface Connection {
  /** Lists the server's tools. If the server wants a sign-in, its page opens, unless `maySignIn` is false. */
  list(maySignIn?: boolean): Promise<McpTool[]>
  call(tool: CalledTool, args: Record<string, unknown>, signal?: AbortSignal): Promise<string>
}

/** Starts a server that is a program, and initializes it. `onToolsChange` is called when the server announces new tools. */
export const connectProgram = async (program: ServerProgram, onToolsChange: () => unknown): Promise<Connection> => {
  const start = () => {
    try {
      return startServer(program)
    } catch (error) {
      throw new Error(`não conseguiu subir: ${(error as Error).message}`)
    }
  }
  const rpc = newRpcConnection(start(), CLIENT, onToolsChange)
  await initialize(rpc, CLIENT, DOWNLOADERS.test(program.command) ? DOWNLOAD_TIMEOUT_MS : TIMEOUTS_MS.list)
  return {
    list: () => listTools(rpc, TIMEOUTS_MS.list),
    call: (tool, args, signal) => callTool(rpc, tool, args, { patience: TIMEOUTS_MS.call, signal }),
  }
}

/** Throws for an address to which keys must not be sent. */
export const checkSafeAddress = (url: string) => {
  if (!isSafeAddress(url)) throw new Error('tokens e logins só vão por https — use o endereço https:// deste servidor')
}

interface AddressOptions {
  client: ReturnType<typeof newMcpClient>
  store: McpStore
  openInBrowser(address: string): void
  /** Ends a sign-in that waits for the person, and the listening for new tools, but no request that waits for the server. */
  signal: AbortSignal
  /** Called with true when the server wants a sign-in, and with false once that is done. */
  setWaitsForLogin(forLogin: boolean): void
}

/** The page syncs the keys with the account, and hands new ones over to this program. */
const NO_SYNC = { push() {}, async pull() {} }

const MINUTE = 60_000

/** Connects to a server at an address, with the account's key. If it wants a sign-in, the page for that opens. */
export const connectAddress = (url: string, options: AddressOptions): Connection => {
  const { client, store, openInBrowser, setWaitsForLogin, signal } = options
  const withServer = <Result>(work: (server: Server) => Promise<Result>) =>
    isSafeAddress(url) ? withKey(store, url, NO_SYNC, work) : work({ url })

  const orSignIn = async <Result>(work: (server: Server) => Promise<Result>, maySignIn = true) => {
    try {
      return await withServer(work)
    } catch (error) {
      if (!(error instanceof McpFailure) || error.reason !== 'login') throw error
      checkSafeAddress(url)
      if (!maySignIn) throw error
      setWaitsForLogin(true)
      const { challenge } = error.details
      await signIn(store, openInBrowser, { url, challenge, signal })
      setWaitsForLogin(false)
      return withServer(work)
    }
  }

  let isListening = false
  const listen = async () => {
    for (let pauseMs = 1000; !signal.aborted; pauseMs = Math.min(2 * pauseMs, MINUTE)) {
      const startedAt = Date.now()
      const mayRetry = await withServer(server => client.listen(server, signal)).catch(
        // A key may have expired after a while. A server that refuses within a minute isn't asked again.
        ({ reason }: McpFailure) => !/^(login|server)$/.test(reason) || Date.now() - startedAt > MINUTE,
      )
      if (!mayRetry) return
      await delay(pauseMs)
    }
  }

  return {
    async list(maySignIn) {
      const tools = await orSignIn(client.tools, maySignIn)
      if (!isListening) void listen()
      isListening = true
      return tools
    },
    call: (tool, args, signal) => orSignIn(server => client.call(server, tool, args, signal)),
  }
}
