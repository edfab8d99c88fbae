import { secureHashOf } from '../hash'

/** A tool, as its server describes it. The description may be a lie. */
export interface McpTool {
  nome: string
  descricao: string
  /** The JSON Schema of its arguments; null if the server sent none. */
  schema: Record<string, unknown> | null
}

/** A tool server of the person, and its present state. */
export interface McpServerSummary {
  /** Unique among the person's servers, and used as their key. */
  nome: string
  /** Changes when the server is removed and added again, or replaced by another one with the same name. */
  id: string
  /** Empty for a program on this machine, which has a `command`. */
  url: string
  command: string
  args: string[]
  /** Whether it comes from the platform or the organisation. */
  org: boolean
  /** On the desktop: whether it belongs to the account's own list, and not to this machine's. */
  nuvem?: boolean
  enabled: boolean
  /** Whether the person has to sign in first. */
  precisaAuth: boolean
  status: 'online' | 'conectando' | 'erro' | 'parado'
  erro: string | null
  tools: McpTool[]
}

/**
 * Identifies the tool that a person approves, by its names and a hash of its description. If the tool or its server changes, the
 * approval no longer applies. The pattern always begins with both names.
 */
export const approvalPattern = ({ nome, id }: Pick<McpServerSummary, 'nome' | 'id'>, tool: McpTool) =>
  JSON.stringify([nome, tool.nome, secureHashOf([id, tool])])

/** A tool server in the configuration of `opencode`. */
export type OpencodeServer =
  | { type: 'local'; command: string[]; cwd: string; enabled: true; environment?: Record<string, string> }
  | { type: 'remote'; url: string; enabled: true; headers?: Record<string, string> }

/** The desktop's tool servers, for the coding engines. */
export interface ToolServers {
  resumo(): Pick<McpServerSummary, 'nome' | 'id' | 'enabled' | 'status' | 'tools'>[]
  /** Runs a tool of a server that is online, and resolves to its result as text for a model. */
  chamarTool(nome: string, tool: string, args: Record<string, unknown>, signal?: AbortSignal): Promise<string>
  /** `mcp` has `{env:NAME}` in the place of each key: `opencode` reads them from the environment that it is started with. */
  paraOpencode(): { mcp: Record<string, OpencodeServer>; env: Record<string, string> }
}
