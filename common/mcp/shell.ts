import type { GivenServer, SharedServer } from './servers'
import type { McpServerSummary } from './summary'

/** A server as it is installed: a program, or an address. */
export interface McpServerConfig {
  command?: string
  args?: string[]
  env?: Record<string, string>
  url?: string
  descricao?: string
  /** For servers that take a key instead of a sign-in. */
  token?: string
}

/**
 * What the desktop's page finds on its window as `velmoraMcp`: the tool servers of this machine, for the account that is
 * signed in. What the page makes of it stands there in its place.
 */
export interface ShellMcp {
  list(): Promise<McpServerSummary[]>
  /** Asks the person first, in a window of the program's own. */
  add(nome: string, config: McpServerConfig): Promise<McpServerSummary>
  remove(nome: string): Promise<{ ok: true }>
  toggle(nome: string, on: boolean): Promise<McpServerSummary>
  /** Runs a tool and gives its result as one text. `call` is a name of the caller's for `cancel`. */
  call(nome: string, tool: string, args: Record<string, unknown>, call?: string): Promise<string>
  cancel(call: string): Promise<void>
  /** Has the person sign in, in their own browser, or takes the key that they have pasted. */
  login(nome: string, token?: string): Promise<McpServerSummary>
  /** Takes over what the platform and the organisation give to this person. */
  syncOrg(servers: GivenServer[]): Promise<McpServerSummary[]>
  /** Takes over the account's own list, whole, and answers once its servers have been tried. */
  setNuvem(lista: SharedServer[]): Promise<McpServerSummary[]>
  onEvent(listen: (servers: McpServerSummary[]) => void): void
}

declare global {
  interface Window {
    velmoraMcp?: ShellMcp
  }
}
