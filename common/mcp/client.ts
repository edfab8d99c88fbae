import { orStopped } from '../pause'
import { McpFailure } from './failure'
import { type HttpTransport, newHttpTransport } from './http'
import type { McpTool } from './summary'
import { greet, type Introduction, NEWEST, newTalk, type Talk } from './talk'
import { type Called, callTool, listTools } from './tools'

/** A server's address, and the key to it. */
export interface Server {
  url: string
  token?: string
}

/** How the client sends requests, and how it introduces itself to servers. */
interface Caller extends Introduction {
  fetch: typeof fetch
  /** Called when the server at `url` has changed its tools. */
  changed?(url: string): unknown
}

const DAY = 24 * 60 * 60_000

/** Only servers of the newest revision return these error codes: a header doesn't match, or a capability is missing. */
const NEWEST_CODES = [-32020, -32021]

/** Finds out which revision a server speaks: the newest is tried first, then the greeting of the older ones. */
const meet = async (talk: Talk, caller: Caller, patience: number) => {
  const { revision } = talk
  talk.revision = NEWEST
  try {
    await talk.ask('server/discover', { patience })
    return talk
  } catch (error) {
    const { reason, details } = error as McpFailure
    if (NEWEST_CODES.includes(details.code as number) || (details.status === 404 && details.code === -32601))
      return talk
    if (['login', 'late', 'moved'].includes(reason)) throw error
  }
  talk.revision = revision
  await greet(talk, caller, patience)
  return talk
}

/** A client for tool servers (MCP) that have a URL. It remembers which revision and session each one uses. */
export const newMcpClient = (caller: Caller, patience: { list: number; call: number }) => {
  const known = new Map<string, { transport: HttpTransport; talk: Promise<Talk> }>()

  const begin = (url: string, token?: string) => {
    const transport = newHttpTransport(caller.fetch, url)
    transport.token = token
    const talk = meet(
      newTalk(transport, caller, () => caller.changed?.(url)),
      caller,
      patience.list,
    )
    const begun = { transport, talk }
    known.set(url, begun)
    talk.catch(() => known.get(url) === begun && known.delete(url))
    return begun
  }

  /** Runs `work` with a server, and once more with a new session if the server has forgotten the old one. */
  const using = async <Result>(
    { url, token }: Server,
    work: (talk: Talk) => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> => {
    const one = known.get(url) ?? begin(url, token)
    one.transport.token = token
    const talk = await orStopped(one.talk, signal)
    try {
      return await work(talk)
    } catch (error) {
      if (!(error instanceof McpFailure && error.details.forgot)) throw error
      const next = known.get(url)
      return work(await orStopped((next && next !== one ? next : begin(url, token)).talk, signal))
    }
  }

  return {
    tools: (server: Server): Promise<McpTool[]> => using(server, talk => listTools(talk, patience.list)),

    /** Runs a tool. Rejects with the signal's reason if it is aborted. */
    call: (server: Server, tool: Called, args: Record<string, unknown>, signal?: AbortSignal) =>
      using(server, talk => callTool(talk, tool, args, { patience: patience.call, signal }), signal),

    /** Listens for changes of a server's tools until the connection ends. Resolves to false if the server never announces any. */
    listen(server: Server, signal: AbortSignal) {
      const listen = async (talk: Talk) => {
        const { revision } = talk
        if (revision !== NEWEST) return known.get(server.url)!.transport.listen({ revision, signal })
        const params = { notifications: { toolsListChanged: true } }
        await talk.ask('subscriptions/listen', { params, patience: DAY, signal })
        return true
      }
      return using(server, listen, signal)
    },

    /** Forgets a server's session: it was removed, or another person signs in. */
    forget: (url: string) => void known.delete(url),
  }
}
