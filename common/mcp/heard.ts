import { sharesOf } from '../shares'
import { beginning } from '../text'
import type { McpServerSummary, McpTool } from './summary'

/** All APIs take so many tools. */
const MOST_TOOLS = 128

/** Characters that one server may take to describe its tools' arguments: a model reads them again at every step. */
const ROOM = 200_000

/** Their schemas stay the same objects as long as a server has the same tools. */
const sizes = new WeakMap<object, number>()
const sizeOf = (schema: object) => {
  const size = sizes.get(schema) ?? JSON.stringify(schema).length
  sizes.set(schema, size)
  return size
}

/** APIs take names of this length. */
const LONGEST = 64

const safe = (name: string) => name.replace(/[^\w-]/g, '_').slice(0, 40) || 'srv'

/** What a model calls a tool, as no other one is called. The tool's own name says more than that of its server. */
const nameFor = (server: string, tool: string, taken: Set<string>) => {
  const last = `__${safe(tool)}`
  const plain = safe(server).slice(0, LONGEST - last.length) + last
  let name = plain
  for (let n = 2; taken.has(name); n++) name = `${plain.slice(0, 56)}_${n}`
  taken.add(name)
  return name
}

/** A tool whose arguments take up more than there is room for is told without them. */
const told = (server: string, tools: McpTool[], taken: Set<string>) => {
  let left = ROOM
  return tools.map(({ nome, descricao, schema }) => {
    const size = schema ? sizeOf(schema) : 0
    const fits = size <= left
    if (fits) left -= size
    // Many servers leave out what a tool without arguments doesn't have, and some APIs refuse the whole request for that.
    const parameters = { type: 'object', properties: {}, ...(fits && schema) }
    return { nome, name: nameFor(server, nome, taken), description: beginning(descricao, 400), parameters }
  })
}

/** What a model hears of the tools of these servers, when it has `others` besides. */
export const heardOf = <Server extends Pick<McpServerSummary, 'nome' | 'tools'>>(servers: Server[], others = 0) => {
  const rooms = sharesOf(
    servers.map(({ tools }) => tools.length),
    MOST_TOOLS - others,
  )
  const taken = new Set<string>()
  return servers.map((server, at) => ({ server, tools: told(server.nome, server.tools.slice(0, rooms[at]), taken) }))
}
