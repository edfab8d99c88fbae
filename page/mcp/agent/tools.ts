import type { Tool } from '../../../common/completions'
import type { McpServerSummary } from '../../../common/mcp/summary'
import { beginning } from '../../../common/text'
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
export const MOST_TOOLS = 128
/** And names of this length. */
const LONGEST = 64

/** Characters that one server may take to describe its tools' arguments: a model reads them again at every step. */
const ROOM = 200_000

/** A tool whose arguments take up more is told without them. */
const toolsOf = ({ nome, tools }: McpServerSummary) => {
  let room = ROOM
  return tools.map(tool => {
    const size = JSON.stringify(tool.schema).length
    const fits = size <= room
    if (fits) room -= size
    return { servidor: nome, tool, schema: fits ? tool.schema : null }
  })
}

const safe = (name: string) => name.replace(/[^\w-]/g, '_').slice(0, 40) || 'srv'

/** The tools that are online, as models are told of them, and what their names there stand for. */
export const mcpAgentToolsSchema = () => {
  const tools: Tool[] = []
  const mapa = new Map<string, Target>()
  for (const { servidor, tool, schema } of onlineServers().flatMap(toolsOf).slice(0, MOST_TOOLS)) {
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

export const toolsOnline = () => onlineServers().reduce((count, { tools }) => count + tools.length, 0)

export const mcpAgentDisponivel = () => toolsOnline() > 0
