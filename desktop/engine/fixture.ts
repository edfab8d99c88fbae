import type { ToolServers } from '../../common/mcp/summary'

/** For tests: an engine's access to tool servers, without any server. */
export const NO_SERVERS: ToolServers = {
  resumo: () => [],
  chamarTool: async servidor => {
    throw new Error(`servidor "${servidor}" não está online`)
  },
  paraOpencode: () => ({ mcp: {}, env: {} }),
}
