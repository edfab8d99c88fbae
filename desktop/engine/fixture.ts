import type { ToolServers } from '../../common/mcp/summary'

/** For tests: the tool servers of somebody who has none. */
export const NO_SERVERS: ToolServers = {
  resumo: () => [],
  chamarTool: async servidor => {
    throw new Error(`servidor "${servidor}" não está online`)
  },
  paraOpencode: () => ({ mcp: {}, env: {} }),
}
