import { untilAborted } from '../delay'
import { McpFailure } from './failure'
import { type HttpTransport, newHttpTransport } from './http'
import { type ClientInfo, initialize, NEWEST_REVISION, newRpcConnection, type RpcConnection } from './rpc'
import type { McpTool } from './summary'
import { type CalledTool, callTool, listTools } from './tools'

/** A server's address, and the key to it. */
export interface Server {
  url: string
  token?: string
}

/** How the client sends requests, and how it introduces itself to servers. */
interface ClientOptions extends ClientInfo {
  fetch: typeof fetch
  /** Called when the server at `url` has changed its tools. */
  changed?(url: string): unknown
}

const DAY_MS = 24 * 60 * 60_000

/** Only servers of the newest revision return these error codes: a header doesn't match, or a capability is missing. */
const NEWEST_CODES = [-32020, -32021]

/** Finds out which revision a server speaks: the newest is tried first, then the greeting of the older ones. */
const negotiateRevision = async (connection: RpcConnection, caller: ClientOptions, patience: number) => {
  const { revision } = connection
  connection.revision = NEWEST_REVISION
  try {
    await connection.request('server/discover', { patience })
    return connection
  } catch (error) {
    const { reason, details } = error as McpFailure
    if (NEWEST_CODES.includes(details.code as number) || (details.status === 404 && details.code === -32601))
      return connection
    if (['login', 'late', 'moved'].includes(reason)) throw error
  }
  connection.revision = revision
  await initialize(connection, caller, patience)
  return connection
}

/** A client for tool servers (MCP) that have a URL. It remembers which revision and session each one uses. */
export const newMcpClient = (caller: ClientOptions, patience: { list: number; call: number }) => {
  const connections = new Map<string, { transport: HttpTransport; connection: Promise<RpcConnection> }>()

  const connect = (url: string, token?: string) => {
    const transport = newHttpTransport(caller.fetch, url)
    transport.token = token
    const connection = negotiateRevision(
      newRpcConnection(transport, caller, () => caller.changed?.(url)),
      caller,
      patience.list,
    )
    const cached = { transport, connection }
    connections.set(url, cached)
    connection.catch(() => connections.get(url) === cached && connections.delete(url))
    return cached
  }

  /** Runs `work` with a server, and once more with a new session if the server has forgotten the old one. */
  const withConnection = async <Result>(
    { url, token }: Server,
    work: (connection: RpcConnection) => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> => {
    const cached = connections.get(url) ?? connect(url, token)
    cached.transport.token = token
    const connection = await untilAborted(cached.connection, signal)
    try {
      return await work(connection)
    } catch (error) {
      if (!(error instanceof McpFailure && error.details.isSessionLost)) throw error
      const next = connections.get(url)
      return work(await untilAborted((next && next !== cached ? next : connect(url, token)).connection, signal))
    }
  }

  return {
    tools: (server: Server): Promise<McpTool[]> =>
      withConnection(server, connection => listTools(connection, patience.list)),

    /** Runs a tool. Rejects with the signal's reason if it is aborted. */
    call: (server: Server, tool: CalledTool, args: Record<string, unknown>, signal?: AbortSignal) =>
      withConnection(
        server,
        connection => callTool(connection, tool, args, { patience: patience.call, signal }),
        signal,
      ),

    /**
     * Listens for changes of a server's tools until the connection ends. If the server never announces any, it resolves to
     * false or rejects.
     */
    listen(server: Server, signal: AbortSignal) {
      const listen = async (connection: RpcConnection) => {
        const { revision } = connection
        if (revision !== NEWEST_REVISION) return connections.get(server.url)!.transport.listen({ revision, signal })
        const params = { notifications: { toolsListChanged: true } }
        await connection.request('subscriptions/listen', { params, patience: DAY_MS, signal })
        return true
      }
      return withConnection(server, listen, signal)
    },

    /** Forgets a server's session: it was removed, or another person signs in. */
    forget: (url: string) => void connections.delete(url),
  }
}
