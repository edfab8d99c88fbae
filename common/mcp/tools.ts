import { isRecord } from '../record'
import { McpFailure } from './failure'
import { headerText } from './http'
import type { Sent } from './reading'
import type { McpTool } from './summary'
import type { Asked, Talk } from './talk'

/** The most tools that are taken from one server, and pages of their list. */
const MOST = 500
const PAGES = 20

/** A tool, cut to what people and models can use. */
const toolOf = ({ name, description, inputSchema }: Sent): McpTool => ({
  nome: name,
  descricao: typeof description === 'string' ? description.slice(0, 10_000) : '',
  schema: isRecord(inputSchema) ? inputSchema : null,
})

/** The tools that a server has now. */
export const listTools = async (talk: Talk, patience: number): Promise<McpTool[]> => {
  const found = new Map<string, McpTool>()
  const end = Date.now() + patience
  let cursor: unknown
  for (let page = 0; page < PAGES; page++) {
    const params = cursor ? { cursor } : {}
    const { tools, nextCursor } =
      (await talk.ask('tools/list', { params, patience: Math.max(0, end - Date.now()) })) ?? {}
    for (const tool of Array.isArray(tools) ? tools : []) {
      if (found.size === MOST) return [...found.values()]
      if (typeof tool?.name === 'string' && tool.name && tool.name.length <= 200) found.set(tool.name, toolOf(tool))
    }
    cursor = nextCursor
    if (typeof cursor !== 'string' || !cursor) break
  }
  return [...found.values()]
}

/** What a call has to know of its tool. */
export type Called = Pick<McpTool, 'nome' | 'schema'>

/** Some servers want arguments repeated as headers, so that what stands before them can read these. */
const repeated = ({ nome, schema }: Called, args: Record<string, unknown>) => {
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

/** The result of a tool as one text: a line of JSON for each thing that isn't words. */
const contentOf = (result: Sent): string => {
  const items: Sent[] | null = Array.isArray(result?.content) ? result.content : null
  if (result?.isError) throw new McpFailure('tool', { said: items?.map(item => item?.text ?? '').join('\n') })
  // Who gives a record may leave out the words.
  if (!items?.length && result?.structuredContent) return JSON.stringify(result.structuredContent)
  if (!items) return JSON.stringify(result)
  return items.map(item => (item?.type === 'text' ? `${item.text ?? ''}` : JSON.stringify(item))).join('\n')
}

/** Runs a tool. Fails with the signal's own reason when that ended it. */
export const callTool = async (
  talk: Talk,
  tool: Called,
  args: Record<string, unknown>,
  asked: Pick<Asked, 'patience' | 'signal'>,
) => {
  const params = { name: tool.nome, arguments: args }
  const result = await talk.ask('tools/call', { ...asked, params, headers: repeated(tool, args) })
  if (result?.resultType === 'input_required') throw new McpFailure('asks')
  return contentOf(result)
}
