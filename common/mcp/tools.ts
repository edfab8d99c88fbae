import { isRecord } from '../record'
import { McpFailure } from './failure'
import { headerText } from './http'
import type { UntrustedJson } from './reading'
import type { RequestOptions, RpcConnection } from './rpc'
import type { McpTool } from './summary'

/** The most tools that are taken from one server, and the most pages of its list. */
const MAX_TOOLS = 500
const MAX_PAGES = 20

const toolOf = ({ name, description, inputSchema }: UntrustedJson): McpTool => ({
  nome: name,
  descricao: typeof description === 'string' ? description.slice(0, 10_000) : '',
  schema: isRecord(inputSchema) ? inputSchema : null,
})

export const listTools = async (connection: RpcConnection, patience: number): Promise<McpTool[]> => {
  const found = new Map<string, McpTool>()
  const deadline = Date.now() + patience
  let cursor: unknown
  for (let page = 0; page < MAX_PAGES; page++) {
    const params = cursor ? { cursor } : {}
    const { tools, nextCursor } =
      (await connection.request('tools/list', { params, patience: Math.max(0, deadline - Date.now()) })) ?? {}
    for (const tool of Array.isArray(tools) ? tools : []) {
      if (found.size === MAX_TOOLS) return [...found.values()]
      if (typeof tool?.name === 'string' && tool.name && tool.name.length <= 200) found.set(tool.name, toolOf(tool))
    }
    cursor = nextCursor
    if (typeof cursor !== 'string' || !cursor) break
  }
  return [...found.values()]
}

export type CalledTool = Pick<McpTool, 'nome' | 'schema'>

/** Some servers want arguments repeated as headers, so that a proxy in front of them can read these. */
const repeatedHeaders = ({ nome, schema }: CalledTool, args: Record<string, unknown>) => {
  const headers: Record<string, string> = { 'Mcp-Name': headerText(nome) }
  const properties = isRecord(schema?.properties) ? schema.properties : {}
  for (const [key, property] of Object.entries(properties)) {
    const header = isRecord(property) && property['x-mcp-header']
    const value = args[key]
    if (typeof header === 'string' && /^[\w-]{1,100}$/.test(header) && /string|number|boolean/.test(typeof value))
      headers[`Mcp-Param-${header}`] = headerText(String(value))
  }
  return headers
}

/** Turns a tool's result into one text. Everything that isn't text becomes a line of JSON. */
const contentOf = (result: UntrustedJson): string => {
  const items: UntrustedJson[] | null = Array.isArray(result?.content) ? result.content : null
  if (result?.isError) throw new McpFailure('tool', { serverMessage: items?.map(item => item?.text ?? '').join('\n') })
  // A result with structured content may omit the text.
  if (!items?.length && result?.structuredContent) return JSON.stringify(result.structuredContent)
  if (!items) return JSON.stringify(result)
  return items.map(item => (item?.type === 'text' ? `${item.text ?? ''}` : JSON.stringify(item))).join('\n')
}

/** Runs a tool. Rejects with the signal's reason if it is aborted. */
export const callTool = async (
  connection: RpcConnection,
  tool: CalledTool,
  args: Record<string, unknown>,
  options: Pick<RequestOptions, 'patience' | 'signal'>,
) => {
  const params = { name: tool.nome, arguments: args }
  const result = await connection.request('tools/call', { ...options, params, headers: repeatedHeaders(tool, args) })
  if (result?.resultType === 'input_required') throw new McpFailure('asks')
  return contentOf(result)
}
