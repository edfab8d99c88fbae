import type { Tool } from '../../../common/completions'
import { heardOf } from '../../../common/mcp/heard'
import { t } from '../../kernel/language'
import { state } from '../../kernel/state'
import { onlineServers } from '../servers/bridge'

/** Where a call of a model goes. */
export interface Target {
  servidor: string
  tool: string
}

/** A tool as its server describes it now, and where that is. */
export const described = ({ servidor, tool }: Target) => {
  const server = state.mcpServers.find(({ nome }) => nome === servidor)
  const found = server?.tools.find(({ nome }) => nome === tool)
  return found && { ...found, url: server!.url }
}

/** APIs take names of this length. */
const LONGEST = 64

/** Which servers have more tools than a model is told of, for people; empty where it hears them all. */
export const leftOut = () => {
  const cut = heardOf(onlineServers()).filter(({ server, tools }) => tools.length < server.tools.length)
  if (!cut.length) return ''
  const lista = cut.map(({ server, tools }) => `${server.nome} (${tools.length}/${server.tools.length})`).join(', ')
  return t('A IA não recebe todas as ferramentas: {lista}. Desligue no painel MCP os servidores que não vai usar.', {
    lista,
  })
}

const safe = (name: string) => name.replace(/[^\w-]/g, '_').slice(0, 40) || 'srv'

/** The tools that are online, as models are told of them, and what their names there stand for. */
export const mcpAgentToolsSchema = () => {
  const tools: Tool[] = []
  const mapa = new Map<string, Target>()
  const all = heardOf(onlineServers()).flatMap(({ server, tools }) => tools.map(tool => ({ server, ...tool })))
  for (const { server, nome, description, parameters } of all) {
    // The tool's own name says more than that of its server.
    const last = `__${safe(nome)}`
    const plain = safe(server.nome).slice(0, LONGEST - last.length) + last
    let name = plain
    for (let n = 2; mapa.has(name); n++) name = `${plain.slice(0, 56)}_${n}`
    mapa.set(name, { servidor: server.nome, tool: nome })
    tools.push({ type: 'function', function: { name, description, parameters } })
  }
  return { tools, mapa }
}

export const mcpAgentDisponivel = () => onlineServers().some(({ tools }) => tools.length > 0)
