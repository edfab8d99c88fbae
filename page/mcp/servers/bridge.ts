import { hashOf } from '../../../common/hash'
import type { McpServerConfig } from '../../../common/mcp/desktop'
import { approvalPattern, type McpServerSummary } from '../../../common/mcp/summary'
import { accountState, state } from '../../kernel/state'

/** Access to the tool servers, the same on the web and the desktop. Errors are in the person's language. */
export interface VelmoraMcp {
  /**
   * Updates the list of servers, the state of each, and its tools if these aren't fresh. `isAsked`: the person is waiting for it,
   * so the list is synced with the service even if that was done a moment ago.
   */
  list(isAsked?: boolean): Promise<McpServerSummary[]>
  add(nome: string, config: McpServerConfig): Promise<McpServerSummary>
  remove(nome: string): Promise<void>
  toggle(nome: string, on: boolean): Promise<void>
  /** Runs a tool, and resolves to its result as one text. */
  call(nome: string, tool: string, args: Record<string, unknown>, signal?: AbortSignal): Promise<string>
  /** Opens the provider's sign-in. Call it within the click, or browsers block the window. */
  oauth?(nome: string): Promise<void>
  /** Stores a key that the person has pasted. */
  setToken(nome: string, token: string): Promise<void>
}

/** Filled at sign-in, with the functions for the web or for the desktop. */
export const velmoraMcp = {} as VelmoraMcp

declare module '../../kernel/state' {
  interface State {
    /** All tool servers that the person has, in the order in which they show. */
    mcpServers: McpServerSummary[]
    /** Whether `mcpServers` is complete: the servers that the service distributes arrive later. */
    mcpIsListed: boolean
  }
}
accountState(() => ({ mcpServers: [], mcpIsListed: false }))

export const onlineServers = () => state.mcpServers.filter(({ status }) => status === 'online')

export const serverNamed = (name: string) => state.mcpServers.find(({ nome }) => nome === name)

/** A short hash that stands for a server without revealing its address. It changes if another server takes the name. */
export const hashOfServer = (name: string) => hashOf([name, serverNamed(name)?.id])

/** The `approvalPattern` of a tool as it is now, for which an approval counts; '' if there is no such tool. */
export const currentPattern = (server: string, tool: string) => {
  const summary = serverNamed(server)
  const found = summary?.tools.find(({ nome }) => nome === tool)
  return found ? approvalPattern(summary!, found) : ''
}

/** Whether this person can use tools. A room's guests can't. */
export const mayUseTools = () => !!state.currentUser && !state.currentUser.guest
