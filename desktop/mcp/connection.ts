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

/** These may have to fetch a program first, and say nothing meanwhile. */
const FETCHING = /^(npx|npm|uvx|uv|bunx|bun|deno|pipx|docker)(\.(cmd|exe))?$/i
const FETCHED = 120_000

/** A server that answers. */
export interface Connection {
  /** Its tools. `mayLead`: where it wants a sign-in, the person is led there. */
  list(mayLead?: boolean): Promise<McpTool[]>
  call(tool: Called, args: Record<string, unknown>, signal?: AbortSignal): Promise<string>
}

/** Starts a program and makes its acquaintance. `changed` looks which tools there are now. */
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

/** Keys travel only where nobody reads along. */
export const checkSafe = (url: string) => {
  if (!isSafeAddress(url)) throw new Error('tokens e logins só vão por https — use o endereço https:// deste servidor')
}

interface Reaching {
  client: ReturnType<typeof newMcpClient>
  keeper: Keeper
  openOutside(address: string): void
  /** Ends whatever is waited for. */
  signal: AbortSignal
  /** Hears that the server wants a sign-in, and that it has got one. */
  waits(forLogin: boolean): void
}

/** The page keeps the account's copy, and gives this machine what is new there. */
const NO_COPY = { push() {}, async pull() {} }

const MINUTE = 60_000

/** The way to a server at an address, with the account's key to it. Where it wants a sign-in, the person is led there. */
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

  let hears = false
  const hear = async () => {
    for (let time = 1000; !signal.aborted; time = Math.min(2 * time, MINUTE)) {
      const began = Date.now()
      const tells = await using(server => client.listen(server, signal)).catch(
        // A key may run out in between. Who refuses at once doesn't want to be asked again.
        ({ reason }: McpFailure) => !/^(login|server)$/.test(reason) || Date.now() - began > MINUTE,
      )
      if (!tells) return
      await pause(time)
    }
  }

  return {
    async list(mayLead) {
      const tools = await orSignIn(client.tools, mayLead)
      if (!hears) void hear()
      hears = true
      return tools
    },
    call: (tool, args, signal) => orSignIn(server => client.call(server, tool, args, signal)),
  }
}
