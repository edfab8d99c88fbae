import { untilAborted } from '../../../../common/delay'
import type { ToolServers } from '../../../../common/mcp/summary'
import { approvalPattern } from '../../../../common/mcp/summary'
import { toolsForModel } from '../../../../common/mcp/tools-for-model'
import { serverToolCard } from '../../cards'
import type { Tool } from './tool'

/** The tools of all online servers. Each asks first, since it may do anything. `others` is the number of the engine's own. */
export const toolsOfServers = (servers: ToolServers, others: number) => {
  const online = servers.resumo().filter(({ status }) => status === 'online')
  return toolsForModel(online, others).flatMap(({ server: summary, tools }) =>
    tools.map(({ nome, ...offered }, at): Tool => {
      const serverName = summary.nome
      return {
        ...offered,
        source: 'mcp',
        pattern: approvalPattern(summary, summary.tools[at]),
        description: offered.description || `Ferramenta do servidor MCP ${serverName}`,
        asks: given => serverToolCard(serverName, nome, given),
        run: (given, { signal }) => untilAborted(servers.chamarTool(serverName, nome, given, signal), signal),
      }
    }),
  )
}
