import type { ToolServers } from '../../common/mcp/summary'

export type { ToolServers }

/** For an engine without any tool servers. */
export const NO_SERVERS: ToolServers = {
  resumo: () => [],
  chamarTool: async servidor => {
    throw new Error(`servidor "${servidor}" não está online`)
  },
  paraOpencode: () => ({ mcp: {}, env: {} }),
}
