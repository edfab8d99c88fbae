import { heardOf } from '../../../../common/mcp/heard'
import type { ToolServers } from '../../../../common/mcp/summary'
import { patternOf } from '../../../../common/mcp/summary'
import { orStopped } from '../../../../common/pause'
import { serverCard } from '../../cards'
import type { Tool } from './tool'

const cleaned = (name: string) => name.replace(/[^\w-]/g, '_').slice(0, 40) || 'srv'

/** A tool's own name, or the next one that nobody has: vendors know tools by their names alone. */
const freeName = (name: string, taken: Set<string>) => {
  for (let number = 1; ; number++) {
    const free = number === 1 ? name : `${name.slice(0, 56)}_${number}`
    if (!taken.has(free)) return free
  }
}

/** The tools of the servers that are online, beside so many `others`. They may do anything, so that each of them asks. */
export const toolsOfServers = (servers: ToolServers, others: number): Tool[] => {
  const taken = new Set<string>()
  const online = servers.resumo().filter(({ status }) => status === 'online')
  return heardOf(online, others).flatMap(({ server: one, tools }) =>
    tools.map(({ nome, description, parameters }, at): Tool => {
      const server = one.nome
      const name = freeName(`${cleaned(server)}__${cleaned(nome)}`, taken)
      taken.add(name)
      return {
        name,
        source: 'mcp',
        pattern: patternOf(one, one.tools[at]),
        description: description || `Ferramenta do servidor MCP ${server}`,
        parameters,
        asks: given => serverCard(server, nome, given),
        run: (given, { signal }) => orStopped(servers.chamarTool(server, nome, given, signal), signal),
      }
    }),
  )
}
