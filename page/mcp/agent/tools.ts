import type { Tool } from '../../../common/completions'
import type { McpServerSummary } from '../../../common/mcp/summary'
import { beginning } from '../../../common/text'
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

/** All APIs take so many tools. */
const MOST_TOOLS = 128
/** And names of this length. */
const LONGEST = 64

/** Characters that one server may take to describe its tools' arguments: a model reads them again at every step. */
const ROOM = 200_000

/** A tool whose arguments take up more is told without them. */
const toolsOf = ({ server: { nome, tools }, room }: { server: McpServerSummary; room: number }) => {
  let left = ROOM
  return tools.slice(0, room).map(tool => {
    const size = JSON.stringify(tool.schema).length
    const fits = size <= left
    if (fits) left -= size
    return { servidor: nome, tool, schema: fits ? tool.schema : null }
  })
}

/** How many tools of each server there is room for: all that the small ones have, and as many of each large one. */
const shares = (sizes: number[]) => {
  const shares = sizes.map(() => 0)
  const lacking = () => sizes.flatMap((size, at) => (shares[at] < size ? at : []))
  let left = MOST_TOOLS
  for (let open = lacking(); left && open.length; open = lacking()) {
    const each = Math.max(1, Math.floor(left / open.length))
    for (const at of open) {
      const more = Math.min(each, sizes[at] - shares[at], left)
      shares[at] += more
      left -= more
    }
  }
  return shares
}

/** The servers that are online, with how many of their tools a model hears of. */
const heard = () => {
  const servers = onlineServers()
  const rooms = shares(servers.map(({ tools }) => tools.length))
  return servers.map((server, at) => ({ server, room: rooms[at] }))
}

/** Which servers have more tools than a model is told of, for people; empty where it hears them all. */
export const leftOut = () => {
  const cut = heard().filter(({ server, room }) => room < server.tools.length)
  if (!cut.length) return ''
  const lista = cut.map(({ server, room }) => `${server.nome} (${room}/${server.tools.length})`).join(', ')
  return t('A IA não recebe todas as ferramentas: {lista}. Desligue no painel MCP os servidores que não vai usar.', {
    lista,
  })
}

const safe = (name: string) => name.replace(/[^\w-]/g, '_').slice(0, 40) || 'srv'

/** The tools that are online, as models are told of them, and what their names there stand for. */
export const mcpAgentToolsSchema = () => {
  const tools: Tool[] = []
  const mapa = new Map<string, Target>()
  for (const { servidor, tool, schema } of heard().flatMap(toolsOf)) {
    // The tool's own name says more than that of its server.
    const last = `__${safe(tool.nome)}`
    const plain = safe(servidor).slice(0, LONGEST - last.length) + last
    let name = plain
    for (let n = 2; mapa.has(name); n++) name = `${plain.slice(0, 56)}_${n}`
    mapa.set(name, { servidor, tool: tool.nome })
    const description = beginning(tool.descricao, 400)
    // Many servers leave out what a tool without arguments doesn't have, and some APIs refuse the whole request for that.
    const parameters = { type: 'object', properties: {}, ...schema }
    tools.push({ type: 'function', function: { name, description, parameters } })
  }
  return { tools, mapa }
}

export const mcpAgentDisponivel = () => onlineServers().some(({ tools }) => tools.length > 0)
