import { sealOf } from '../print'

/** A tool, as its server describes it. Nothing of it may be trusted to be what it says. */
export interface McpTool {
  nome: string
  descricao: string
  /** JSON Schema of its arguments; null where the server gave none. */
  schema: Record<string, unknown> | null
}

/** A tool server of the person's, as it stands now. */
export interface McpServerSummary {
  /** Unique among all that the person has, and how everything names it. */
  nome: string
  /** Which one it is: another that comes under its name has another id, and so has this one once it was away. */
  id: string
  /** Empty for one that is a program on this machine, which has a `command` instead. */
  url: string
  command: string
  args: string[]
  /** It comes from the platform or the organisation. */
  org: boolean
  /** On the desktop: it stands in the account's own list, and not in this machine's. */
  nuvem?: boolean
  enabled: boolean
  /** It lets nobody in without a sign-in. */
  precisaAuth: boolean
  status: 'online' | 'conectando' | 'erro' | 'parado'
  erro: string | null
  tools: McpTool[]
}

/**
 * What an approval of a tool holds for: this tool of this server, as it describes itself. Whatever else comes under their names
 * has another pattern, which begins with both names all the same.
 */
export const patternOf = ({ nome, id }: Pick<McpServerSummary, 'nome' | 'id'>, tool: McpTool) =>
  JSON.stringify([nome, tool.nome, sealOf([id, tool])])

/** A tool server as the outside coding program takes it. */
export type OpencodeServer =
  | { type: 'local'; command: string[]; cwd: string; enabled: true; environment?: Record<string, string> }
  | { type: 'remote'; url: string; enabled: true; headers?: Record<string, string> }

/** What the coding engines use of the desktop's tool servers. */
export interface ToolServers {
  resumo(): Pick<McpServerSummary, 'nome' | 'id' | 'status' | 'tools'>[]
  /** Runs a tool of a server that is online, and gives its result as a text for a model. */
  chamarTool(nome: string, tool: string, args: Record<string, unknown>, signal?: AbortSignal): Promise<string>
  /** Keys stand in `mcp` as `{env:NAME}` only: the program finds them in the environment that it is started with. */
  paraOpencode(): { mcp: Record<string, OpencodeServer>; env: Record<string, string> }
}
