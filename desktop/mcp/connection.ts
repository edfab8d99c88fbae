import { isSafeAddress } from '../../common/mcp/address'
import type { newMcpClient, Server } from '../../common/mcp/client'
import { McpFailure } from '../../common/mcp/failure'
import type { Keeper } from '../../common/mcp/kept'
import { withKey } from '../../common/mcp/keys'
import type { McpTool } from '../../common/mcp/summary'
import { greet, newTalk } from '../../common/mcp/talk'
import { type Called, callTool, listTools } from '../../common/mcp/tools'
import { pause } from '../../common/pause'
import { signIn } from './login'
import { type ServerProgram, startServer } from './program'

/** How this program presents itself to servers, and how long it waits for them, in ms. */
export const CLIENT = { name: 'Velmora', version: '1.5.7' }
export const PATIENCE = { list: 15_000, call: 60_000 }

/** Commands that may have to download the server first, during which it doesn't answer. */
const FETCHING = /^(npx|npm|uvx|uv|bunx|bun|deno|pipx|docker)(\.(cmd|exe))?$/i
const FETCHED = 120_000

/** A connected tool server. */
export interface Connection {
  /** Lists the server's tools. If the server wants a sign-in, its page opens, unless `mayLead` is false. */
  list(mayLead?: boolean): Promise<McpTool[]>
  call(tool: Called, args: Record<string, unknown>, signal?: AbortSignal): Promise<string>
}

/** Starts a server that is a program, and greets it. `changed` is called when the server announces new tools. */
export const connectProgram = async (program: ServerProgram, changed: () => unknown): Promise<Connection> => {
  const start = () => {
    try {
      return startServer(program)
    } catch (error) {
      throw new Error(`não conseguiu subir: ${(error as Error).message}`)
    }
  }
  const talk = newTalk(start(), CLIENT, changed)
  await greet(talk, CLIENT, FETCHING.test(program.command) ? FETCHED : PATIENCE.list)
  return {
    list: () => listTools(talk, PATIENCE.list),
    call: (tool, args, signal) => callTool(talk, tool, args, { patience: PATIENCE.call, signal }),
  }
}

/** Throws for an address to which keys must not be sent. */
export const checkSafe = (url: string) => {
  if (!isSafeAddress(url)) throw new Error('tokens e logins só vão por https — use o endereço https:// deste servidor')
}

interface Reaching {
  client: ReturnType<typeof newMcpClient>
  keeper: Keeper
  openOutside(address: string): void
  /** Aborts everything that still waits for the server or the person. */
  signal: AbortSignal
  /** Called with true when the server wants a sign-in, and with false once that is done. */
  waits(forLogin: boolean): void
}

/** The page syncs the keys with the account, and hands new ones over to this program. */
const NO_COPY = { push() {}, async pull() {} }

const MINUTE = 60_000

/** Connects to a server at an address, with the account's key. If it wants a sign-in, the page for that opens. */
export const connectAddress = (url: string, reaching: Reaching): Connection => {
  const { client, keeper, openOutside, waits, signal } = reaching
  const using = <Result>(work: (server: Server) => Promise<Result>) =>
    isSafeAddress(url) ? withKey(keeper, url, NO_COPY, work) : work({ url })

  const orSignIn = async <Result>(work: (server: Server) => Promise<Result>, mayLead = true) => {
    try {
      return await using(work)
    } catch (error) {
      if (!(error instanceof McpFailure) || error.reason !== 'login') throw error
      checkSafe(url)
      if (!mayLead) throw error
      waits(true)
      const { challenge } = error.details
      await signIn(keeper, openOutside, { url, challenge, signal })
      waits(false)
      return using(work)
    }
  }

  let isListening = false
  const listen = async () => {
    for (let time = 1000; !signal.aborted; time = Math.min(2 * time, MINUTE)) {
      const began = Date.now()
      const announces = await using(server => client.listen(server, signal)).catch(
        // A key may have expired after a while. A server that refuses within a minute isn't asked again.
        ({ reason }: McpFailure) => !/^(login|server)$/.test(reason) || Date.now() - began > MINUTE,
      )
      if (!announces) return
      await pause(time)
    }
  }

  return {
    async list(mayLead) {
      const tools = await orSignIn(client.tools, mayLead)
      if (!isListening) void listen()
      isListening = true
      return tools
    },
    call: (tool, args, signal) => orSignIn(server => client.call(server, tool, args, signal)),
  }
}
