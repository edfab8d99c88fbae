import { fairShares } from '../fair-shares'
import { beginning } from '../text'
import type { McpServerSummary, McpTool } from './summary'

/** The number of tools that every model API accepts. */
const MAX_TOOLS = 128

/** The most characters for the schemas of one server's tools: a model reads them again at every step. */
const MAX_SCHEMA_CHARS = 200_000

/** Cached by schema, which is the same object until the server changes its tools. */
const sizes = new WeakMap<object, number>()
const sizeOf = (schema: object) => {
  const size = sizes.get(schema) ?? JSON.stringify(schema).length
  sizes.set(schema, size)
  return size
}

/** The longest name of a tool that model APIs accept. */
const MAX_NAME_CHARS = 64

const safeName = (name: string) => name.replace(/[^\w-]/g, '_').slice(0, 40) || 'srv'

/** Creates a unique name for a tool, which model APIs accept. If it gets too long, the server's part is cut first. */
const nameFor = (server: string, tool: string, taken: Set<string>) => {
  const suffix = `__${safeName(tool)}`
  const first = safeName(server).slice(0, MAX_NAME_CHARS - suffix.length) + suffix
  let name = first
  for (let n = 2; taken.has(name); n++) name = `${first.slice(0, 56)}_${n}`
  taken.add(name)
  return name
}

/** Describes a server's tools. Those whose schemas don't fit into `MAX_SCHEMA_CHARS` are described without one. */
const describeTools = (server: string, tools: McpTool[], taken: Set<string>) => {
  let charsLeft = MAX_SCHEMA_CHARS
  return tools.map(({ nome, descricao, schema }) => {
    const size = schema ? sizeOf(schema) : 0
    const fits = size <= charsLeft
    if (fits) charsLeft -= size
    // Many servers omit these fields for tools without arguments, but some APIs then refuse the whole request.
    const parameters = { type: 'object', properties: {}, ...(fits && schema) }
    return { nome, name: nameFor(server, nome, taken), description: beginning(descricao, 400), parameters }
  })
}

/** The descriptions of the servers' tools for a model, which has `others` more tools besides. */
export const toolsForModel = <Server extends Pick<McpServerSummary, 'nome' | 'tools'>>(
  servers: Server[],
  others = 0,
) => {
  const shares = fairShares(
    servers.map(({ tools }) => tools.length),
    MAX_TOOLS - others,
  )
  const taken = new Set<string>()
  return servers.map((server, at) => ({
    server,
    tools: describeTools(server.nome, server.tools.slice(0, shares[at]), taken),
  }))
}
