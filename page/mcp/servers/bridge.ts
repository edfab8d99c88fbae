import type { McpServerConfig } from '../../../common/mcp/shell'
import { type McpServerSummary, patternOf } from '../../../common/mcp/summary'
import { printOf } from '../../../common/print'
import { accountState, state } from '../../kernel/state'

/** The way to tool servers, the same in all editions. What fails says why, in the person's language. */
export interface VelmoraMcp {
  /**
   * Asks all servers how they stand; their tools, where these aren't fresh.
   * `isAsked`: somebody wants to see them now, so that nothing waits for its next time.
   */
  list(isAsked?: boolean): Promise<McpServerSummary[]>
  add(nome: string, config: McpServerConfig): Promise<McpServerSummary>
  remove(nome: string): Promise<void>
  toggle(nome: string, on: boolean): Promise<void>
  /** Runs a tool and gives its result as one text. */
  call(nome: string, tool: string, args: Record<string, unknown>, signal?: AbortSignal): Promise<string>
  /** Opens the provider's sign-in. Call it within the click, or browsers block the window. */
  oauth?(nome: string): Promise<void>
  /** Keeps a key that the person pasted. */
  setToken(nome: string, token: string): Promise<void>
}

/** Filled by the edition that runs. */
export const velmoraMcp = {} as VelmoraMcp

declare module '../../kernel/state' {
  interface State {
    /** In the order of their source. */
    mcpServers: McpServerSummary[]
    /** Every server that the account has stands there: the service has told its own too. */
    mcpIsListed: boolean
  }
}
accountState(() => ({ mcpServers: [], mcpIsListed: false }))

export const onlineServers = () => state.mcpServers.filter(({ status }) => status === 'online')

export const serverNamed = (name: string) => state.mcpServers.find(({ nome }) => nome === name)

/** Tells a server from another one that has come under its name, in few words and none of its address. */
export const printOfServer = (name: string) => printOf([name, serverNamed(name)?.id])

/** What an approval of a tool would hold for, as it stands there now; empty while it doesn't. */
export const patternNow = (server: string, tool: string) => {
  const one = serverNamed(server)
  const found = one?.tools.find(({ nome }) => nome === tool)
  return found ? patternOf(one!, found) : ''
}

/** A guest of a room has no tools. */
export const hasTools = () => !!state.currentUser && !state.currentUser.guest
