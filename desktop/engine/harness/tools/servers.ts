import { heardOf } from '../../../../common/mcp/heard'
import type { ToolServers } from '../../../../common/mcp/summary'
import { patternOf } from '../../../../common/mcp/summary'
import { orStopped } from '../../../../common/pause'
import { serverCard } from '../../cards'
import type { Tool } from './tool'

/** The tools of all online servers. Each asks first, since it may do anything. `others` is the number of the engine's own. */
export const toolsOfServers = (servers: ToolServers, others: number) => {
  const online = servers.resumo().filter(({ status }) => status === 'online')
  return heardOf(online, others).flatMap(({ server: one, tools }) =>
    tools.map(({ nome, ...told }, at): Tool => {
      const server = one.nome
      return {
        ...told,
        source: 'mcp',
        pattern: patternOf(one, one.tools[at]),
        description: told.description || `Ferramenta do servidor MCP ${server}`,
        asks: given => serverCard(server, nome, given),
        run: (given, { signal }) => orStopped(servers.chamarTool(server, nome, given, signal), signal),
      }
    }),
  )
}
