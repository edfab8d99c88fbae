import type { OwnServerInput, ReceivedServer } from './servers'
import type { McpServerSummary } from './summary'

/** How to reach a server: by the command that starts it, or by its URL. */
export interface McpServerConfig {
  command?: string
  args?: string[]
  env?: Record<string, string>
  url?: string
  descricao?: string
  /** For servers that want a key instead of a sign-in. */
  token?: string
}

/** The desktop's functions for the tool servers of this machine and the signed-in account, in `window.velmoraMcp`. */
export interface DesktopMcp {
  list(): Promise<McpServerSummary[]>
  /** Asks the person to confirm, in a window that the page can't control. */
  add(nome: string, config: McpServerConfig): Promise<McpServerSummary>
  remove(nome: string): Promise<{ ok: true }>
  toggle(nome: string, on: boolean): Promise<McpServerSummary>
  /** Runs a tool, and resolves to its result as one text. `call` is an id for `cancel`. */
  call(nome: string, tool: string, args: Record<string, unknown>, call?: string): Promise<string>
  cancel(call: string): Promise<void>
  /** Opens the sign-in in the person's browser, or stores the key that they have pasted. */
  login(nome: string, token?: string): Promise<McpServerSummary>
  /** Replaces the servers that the platform and the organisation distribute. */
  syncOrg(servers: ReceivedServer[]): Promise<McpServerSummary[]>
  /** Replaces the account's own servers, and resolves once each has been tried. */
  setNuvem(lista: OwnServerInput[]): Promise<McpServerSummary[]>
  onEvent(listen: (servers: McpServerSummary[]) => void): void
}

declare global {
  interface Window {
    velmoraMcp?: DesktopMcp
  }
}
