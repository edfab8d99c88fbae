/** A tool server of this machine, as much as an engine needs of it. */
export interface ServerSummary {
  nome: string
  /** Only those that are 'online' lend their tools. */
  status: string
  tools: { nome: string; descricao: string; schema: object | null }[]
}

/** How the outside program reaches a server. Keys stand in it as `{env:NAME}`, and in `environment` by those names. */
export type ServerEntry =
  | { type: 'local'; command: string[]; enabled: true; environment?: Record<string, string> }
  | { type: 'remote'; url: string; enabled: true; headers?: Record<string, string> }

/** The tool servers that both engines may use. */
export interface ToolServers {
  resumo(): ServerSummary[]
  chamarTool(servidor: string, tool: string, args: object, signal?: AbortSignal): Promise<string | null>
  paraOpencode(): { mcp: Record<string, ServerEntry>; env: Record<string, string> }
}

export const NO_SERVERS: ToolServers = {
  resumo: () => [],
  chamarTool: async servidor => {
    throw new Error(`servidor "${servidor}" não está online`)
  },
  paraOpencode: () => ({ mcp: {}, env: {} }),
}
