import { isRecord } from '../record'
import { McpFailure } from './failure'
import { headerText } from './http'
import type { Sent } from './reading'
import type { Asked, Talk } from './talk'

/** A tool as its server describes it, cut to what people and models can use. */
export interface Tool {
  name: string
  description: string
  /** JSON Schema of its arguments. */
  inputSchema: Record<string, unknown> | null
}

/** The most tools that are taken from one server, and pages of their list. */
const MOST = 500
const PAGES = 20

const toolOf = ({ name, description, inputSchema }: Sent): Tool => ({
  name,
  description: typeof description === 'string' ? description.slice(0, 10_000) : '',
  inputSchema: isRecord(inputSchema) ? inputSchema : null,
})

/** The tools that a server has now. */
export const listTools = async (talk: Talk, patience: number): Promise<Tool[]> => {
  const found = new Map<string, Tool>()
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

/** Some servers want arguments repeated as headers, so that what stands before them can read these. */
const repeated = ({ name, inputSchema }: Pick<Tool, 'name' | 'inputSchema'>, args: Record<string, unknown>) => {
  const headers: Record<string, string> = { 'Mcp-Name': headerText(name) }
  const properties = isRecord(inputSchema?.properties) ? inputSchema.properties : {}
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
  tool: Pick<Tool, 'name' | 'inputSchema'>,
  args: Record<string, unknown>,
  asked: Pick<Asked, 'patience' | 'signal'>,
) => {
  const params = { name: tool.name, arguments: args }
  const result = await talk.ask('tools/call', { ...asked, params, headers: repeated(tool, args) })
  if (result?.resultType === 'input_required') throw new McpFailure('asks')
  return contentOf(result)
}
