import { isRecord } from '../record'
import { McpFailure } from './failure'
import type { Sent } from './reading'
import { type Asked, ask, type Caller, headerText, meet, NEWEST, type Talk } from './talk'

/** Where a server is, and the key to it. */
export interface Server {
  url: string
  token?: string
}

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

/** Pictures and files come as long rows of letters. Nobody reads them, and they leave a model no room for anything else. */
const withoutBytes = (key: string, value: unknown) =>
  /^(data|blob)$/.test(key) && typeof value === 'string' && value.length > 1000
    ? `(${Math.floor((value.length * 3) / 4)} bytes)`
    : value

/** The result of a tool as one text. */
export const contentOf = (result: Sent): string => {
  const items: Sent[] | null = Array.isArray(result?.content) ? result.content : null
  if (result?.isError) throw new McpFailure('tool', { said: items?.map(item => item?.text ?? '').join('\n') })
  // Who gives a record may leave out the words.
  if (!items?.length && result?.structuredContent) return JSON.stringify(result.structuredContent)
  if (!items) return JSON.stringify(result)
  return items
    .map(item => (item?.type === 'text' ? `${item.text ?? ''}` : JSON.stringify(item, withoutBytes)))
    .join('\n')
}

/** Work that others wait for too: a signal ends the waiting, not the work. */
const orStopped = <Result>(work: Promise<Result>, signal?: AbortSignal) =>
  new Promise<Result>((done, fail) => {
    const stop = () => fail(signal!.reason)
    if (signal?.aborted) return stop()
    signal?.addEventListener('abort', stop, { once: true })
    work.then(done, fail).finally(() => signal?.removeEventListener('abort', stop))
  })

/** Talks to tool servers over HTTP, and remembers how each of them does. */
export const newMcpClient = (caller: Caller, patience: { list: number; call: number }) => {
  const talks = new Map<string, Promise<Talk>>()

  const talkTo = ({ url, token }: Server) => {
    const known = talks.get(url)
    if (known) return known
    const talk = meet(caller, url, { token, patience: patience.list })
    talks.set(url, talk)
    talk.catch(() => talks.get(url) === talk && talks.delete(url))
    return talk
  }

  /** A server that has forgotten its session gets a new one, once. */
  const request = async (server: Server, asked: Omit<Asked, 'token'>) => {
    const known = talkTo(server)
    const talk = await orStopped(known, asked.signal)
    const whole = { ...asked, token: server.token }
    try {
      return await ask(caller, talk, whole)
    } catch (error) {
      if (!talk.session || ![400, 404].includes((error as McpFailure).details?.status ?? 0)) throw error
      if (talks.get(server.url) === known) talks.delete(server.url)
      return ask(caller, await orStopped(talkTo(server), asked.signal), whole)
    }
  }

  return {
    async tools(server: Server): Promise<Tool[]> {
      const found = new Map<string, Tool>()
      await talkTo(server)
      const end = Date.now() + patience.list
      let cursor: unknown
      for (let page = 0; page < PAGES; page++) {
        const params = cursor ? { cursor } : {}
        const { tools, nextCursor } =
          (await request(server, { method: 'tools/list', params, patience: Math.max(0, end - Date.now()) })) ?? {}
        for (const tool of Array.isArray(tools) ? tools : []) {
          if (found.size === MOST) return [...found.values()]
          if (typeof tool?.name === 'string' && tool.name && tool.name.length <= 200) found.set(tool.name, toolOf(tool))
        }
        cursor = nextCursor
        if (typeof cursor !== 'string' || !cursor) break
      }
      return [...found.values()]
    },

    /** Runs a tool. Fails with the signal's own reason when that ended it. */
    async call(
      server: Server,
      tool: Pick<Tool, 'name' | 'inputSchema'>,
      args: Record<string, unknown>,
      signal?: AbortSignal,
    ) {
      const { revision } = await orStopped(talkTo(server), signal)
      const headers = revision === NEWEST ? repeated(tool, args) : undefined
      const params = { name: tool.name, arguments: args }
      const result = await request(server, { method: 'tools/call', params, headers, patience: patience.call, signal })
      if (result?.resultType === 'input_required') throw new McpFailure('asks')
      return contentOf(result)
    },

    /** What was learnt of a server doesn't hold any more: another person signs in, or it was removed. */
    forget: (url: string) => void talks.delete(url),
  }
}
