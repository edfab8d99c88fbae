import type { Tool } from '../../../common/completions'
import { heardOf } from '../../../common/mcp/heard'
import { t } from '../../kernel/language'
import { onlineServers, serverNamed } from '../servers/bridge'

/** Where a call of a model goes. */
export interface Target {
  servidor: string
  tool: string
}

/** A tool as its server describes it now, and where that is. */
export const described = ({ servidor, tool }: Target) => {
  const server = serverNamed(servidor)
  const found = server?.tools.find(({ nome }) => nome === tool)
  return found && { ...found, url: server!.url }
}

/** Which servers have more tools than a model is told of, for people; empty where it hears them all. */
export const leftOut = () => {
  const cut = heardOf(onlineServers()).filter(({ server, tools }) => tools.length < server.tools.length)
  if (!cut.length) return ''
  const lista = cut.map(({ server, tools }) => `${server.nome} (${tools.length}/${server.tools.length})`).join(', ')
  return t('A IA não recebe todas as ferramentas: {lista}. Desligue no painel MCP os servidores que não vai usar.', {
    lista,
  })
}

/** The tools that are online, as models are told of them, and what their names there stand for. */
export const mcpAgentToolsSchema = () => {
  const mapa = new Map<string, Target>()
  const tools = heardOf(onlineServers()).flatMap(({ server, tools }) =>
    tools.map(({ nome, ...tool }): Tool => {
      mapa.set(tool.name, { servidor: server.nome, tool: nome })
      return { type: 'function', function: tool }
    }),
  )
  return { tools, mapa }
}

/** Said when Auto MCP is switched on and finds none. */
export const NO_TOOLS = 'Auto MCP ligado — mas nenhuma ferramenta está online ainda (veja o painel MCP).'

export const mcpAgentDisponivel = () => onlineServers().some(({ tools }) => tools.length > 0)
