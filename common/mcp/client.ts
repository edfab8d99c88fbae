import { orStopped } from '../pause'
import { McpFailure } from './failure'
import { type HttpTransport, newHttpTransport } from './http'
import type { McpTool } from './summary'
import { greet, type Introduction, NEWEST, newTalk, type Talk } from './talk'
import { type Called, callTool, listTools } from './tools'

/** Where a server is, and the key to it. */
export interface Server {
  url: string
  token?: string
}

/** How the program reaches servers, and presents itself to them. */
interface Caller extends Introduction {
  fetch: typeof fetch
  /** Looks which tools the server at this address has now. */
  changed?(url: string): unknown
}

const DAY = 24 * 60 * 60_000

/** These come from servers of the newest revision alone: a header that differs, a missing capability. */
const NEWEST_CODES = [-32020, -32021]

/** Finds out how a server talks: the newest revision is tried first, and who doesn't know it is greeted. */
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

/** Talks to the tool servers at addresses, and remembers how each of them does. */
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

  /** A server that has forgotten its session gets a new one, once. */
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

    /** Runs a tool. Fails with the signal's own reason when that ended it. */
    call: (server: Server, tool: Called, args: Record<string, unknown>, signal?: AbortSignal) =>
      using(server, talk => callTool(talk, tool, args, { patience: patience.call, signal }), signal),

    /** Hears when a server changes its tools, until the connection ends. Answers false for one that never tells. */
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

    /** What was learnt of a server doesn't hold any more: another person signs in, or it was removed. */
    forget: (url: string) => void known.delete(url),
  }
}
