import { beginning } from '../../../../common/text'
import type { ToolServers } from '../../servers'
import type { Tool } from './tool'

const cleaned = (name: string) => name.replace(/[^\w-]/g, '_').slice(0, 40) || 'srv'

/** A tool's own name, or the next one that nobody has: vendors know tools by their names alone. */
const freeName = (name: string, taken: Set<string>) => {
  for (let number = 1; ; number++) {
    const free = number === 1 ? name : `${name.slice(0, 56)}_${number}`
    if (!taken.has(free)) return free
  }
}

/** The tools of all servers that are online. They may do anything, so that each of them asks. */
export const toolsOfServers = (servers: ToolServers): Tool[] => {
  const taken = new Set<string>()
  const online = servers.resumo().filter(({ status }) => status === 'online')
  return online.flatMap(({ nome: server, tools }) =>
    tools.map(({ nome, descricao, schema }): Tool => {
      const name = freeName(`${cleaned(server)}__${cleaned(nome)}`, taken)
      taken.add(name)
      return {
        name,
        source: 'mcp',
        pattern: `${server}_${nome}`,
        key: JSON.stringify([server, nome]),
        description: beginning(descricao || `Ferramenta do servidor MCP ${server}`, 400),
        parameters: schema ?? { type: 'object', properties: {} },
        asks: given => ({
          words: { text: 'Plugin {servidor} → {tool}', values: { servidor: server, tool: nome } },
          target: beginning(JSON.stringify(given), 200),
        }),
        run: (given, { signal }) =>
          new Promise((done, fail) => {
            // The server may go on; nobody waits for it any more.
            signal.addEventListener('abort', () => fail(signal.reason), { once: true })
            servers.chamarTool(server, nome, given, signal).then(text => done(text ?? ''), fail)
          }),
      }
    }),
  )
}
