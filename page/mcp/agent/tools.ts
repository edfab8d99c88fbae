import type { Tool } from '../../../common/completions'
import { toolsForModel } from '../../../common/mcp/tools-for-model'
import { t } from '../../kernel/language'
import { onlineServers, serverNamed } from '../servers/bridge'

/** The tool that a model's call is for. */
export interface ToolRef {
  servidor: string
  tool: string
}

/** A tool as its server describes it now, with the server's address. */
export const findTool = ({ servidor, tool }: ToolRef) => {
  const server = serverNamed(servidor)
  const found = server?.tools.find(({ nome }) => nome === tool)
  return found && { ...found, url: server!.url }
}

/** Says which servers have more tools than a model gets; empty if it gets them all. */
export const omittedToolsText = () => {
  const cut = toolsForModel(onlineServers()).filter(({ server, tools }) => tools.length < server.tools.length)
  if (!cut.length) return ''
  const lista = cut.map(({ server, tools }) => `${server.nome} (${tools.length}/${server.tools.length})`).join(', ')
  return t('A IA não recebe todas as ferramentas: {lista}. Desligue no painel MCP os servidores que não vai usar.', {
    lista,
  })
}

/** The tools of all online servers in the format of model APIs, and a map from the names there to the tools. */
export const mcpAgentToolsSchema = () => {
  const mapa = new Map<string, ToolRef>()
  const tools = toolsForModel(onlineServers()).flatMap(({ server, tools }) =>
    tools.map(({ nome, ...tool }): Tool => {
      mapa.set(tool.name, { servidor: server.nome, tool: nome })
      return { type: 'function', function: tool }
    }),
  )
  return { tools, mapa }
}

/** The notice when Auto MCP is switched on and there are no tools. */
export const NO_TOOLS = 'Auto MCP ligado — mas nenhuma ferramenta está online ainda (veja o painel MCP).'

export const mcpAgentDisponivel = () => onlineServers().some(({ tools }) => tools.length > 0)
