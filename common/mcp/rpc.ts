import { delay } from '../delay'
import { isRecord } from '../record'
import { McpFailure } from './failure'
import type { UntrustedJson } from './reading'

/** The newest revision of the protocol, which has neither a greeting nor sessions. */
export const NEWEST_REVISION = '2026-07-28'
/** The revision in the greeting. Servers may answer with a later one. */
const GREETING_REVISION = '2024-11-05'

/** A JSON-RPC message: a request has an id and a method, its response the same id, a notification only a method. */
export interface RpcMessage {
  id?: number | string
  method?: string
  params?: Record<string, unknown>
  result?: unknown
  error?: { code: number; message: string }
}

export interface SendOptions {
  revision: string
  /** Aborted when the answer isn't needed any more. */
  signal: AbortSignal
  /** Headers that repeat some parameters, for servers that want them. */
  headers?: Record<string, string>
}

/** Carries messages to and from a server, over HTTP or the pipes of a program. */
export interface Transport {
  /** Sends a message. For a request, it rejects if no response can arrive any more. */
  send(message: RpcMessage, sending: SendOptions): Promise<void>
  /** Called with each message of the server. `newRpcConnection` sets it. */
  onMessage?(message: UntrustedJson): void
  /** Called with the reason when the connection is lost. `newRpcConnection` sets it. */
  onLost?(why: McpFailure): void
}

export interface ClientInfo {
  name: string
  version: string
}

export interface RequestOptions {
  params?: Record<string, unknown>
  headers?: Record<string, string>
  /** The timeout for the whole response, in ms. */
  patience: number
  signal?: AbortSignal
}

/** A conversation with a server. */
export interface RpcConnection {
  /** The revision of the protocol in use. */
  revision: string
  /** Sends a request, and resolves to its result. If aborted, tells the server and rejects with the signal's reason. */
  request(method: string, asked: RequestOptions): Promise<UntrustedJson>
  notify(method: string, params?: Record<string, unknown>): Promise<void>
}

/** The timeout for sending a message that needs no response, in ms. */
const SEND_TIMEOUT_MS = 12_000

const NOT_OFFERED = { code: -32601, message: 'método não suportado pelo Velmora' }

/** Runs `work` until the signal or the timeout. */
const withTimeout = async <Result>(
  metodo: string,
  patience: number,
  signal: AbortSignal | undefined,
  work: (combined: AbortSignal) => Promise<Result>,
) => {
  const timeout = AbortSignal.timeout(patience)
  try {
    return await work(signal ? AbortSignal.any([signal, timeout]) : timeout)
  } catch (error) {
    signal?.throwIfAborted()
    if (error instanceof McpFailure) throw error
    throw timeout.aborted ? new McpFailure('late', { values: { metodo } }) : new McpFailure('unreachable')
  }
}

/** The shortest time between two requests for a server's list of tools, in ms. */
const MIN_LIST_INTERVAL_MS = 1000
/** The most requests of a server that are answered at the same time. */
const MAX_SERVER_REQUESTS = 20

/** Begins a conversation over a transport. `changed` is called when the server announces new tools. */
export const newRpcConnection = (
  transport: Transport,
  { name, version }: ClientInfo,
  changed: () => unknown = () => {},
): RpcConnection => {
  const waiting = new Map<unknown, { done(result: UntrustedJson): void; fail(reason: unknown): void }>()
  let lastId = 0

  const paramsOf = (params?: Record<string, unknown>) => {
    if (connection.revision !== NEWEST_REVISION) return params
    const prefix = 'io.modelcontextprotocol/'
    const meta = {
      [`${prefix}protocolVersion`]: connection.revision,
      [`${prefix}clientInfo`]: { name, version },
      [`${prefix}clientCapabilities`]: {},
    }
    return { ...params, _meta: meta }
  }

  const send = (message: RpcMessage) =>
    withTimeout(message.method ?? '', SEND_TIMEOUT_MS, undefined, signal =>
      transport.send(message, { revision: connection.revision, signal }),
    )

  let answering = 0
  /** Answers a server's own request: a ping succeeds, anything else is refused. */
  const answer = async ({ id, method }: RpcMessage) => {
    if (answering === MAX_SERVER_REQUESTS) return
    answering++
    await send({ id, ...(method === 'ping' ? { result: {} } : { error: NOT_OFFERED }) }).catch(() => {
      // If the server is gone, the requests that wait for it fail anyway.
    })
    answering--
  }

  let isRefreshDue = false
  let lastRefresh: Promise<unknown> = Promise.resolve()
  /** Calls `changed`, but never twice at a time, however often the server announces new tools. */
  const refreshTools = () => {
    if (isRefreshDue) return
    isRefreshDue = true
    const refresh = () => {
      isRefreshDue = false
      return changed()
    }
    lastRefresh = lastRefresh
      .then(refresh)
      .catch(() => {})
      .then(() => delay(MIN_LIST_INTERVAL_MS))
  }

  transport.onMessage = message => {
    if (!isRecord(message)) return
    const { id, method, error, result = null } = message as RpcMessage
    // The ids of a server's own requests can be the same as ours.
    if (method && id !== undefined) void answer(message)
    else if (method === 'notifications/tools/list_changed') refreshTools()
    else if (!method && error)
      waiting.get(id)?.fail(new McpFailure('server', { serverMessage: error.message, code: error.code }))
    else if (!method) waiting.get(id)?.done(result)
  }
  transport.onLost = reason => {
    for (const { fail } of waiting.values()) fail(reason)
  }

  const connection: RpcConnection = {
    revision: GREETING_REVISION,
    notify: (method, params) => send({ method, params: paramsOf(params) }),
    async request(method, { params = {}, headers, patience, signal }) {
      signal?.throwIfAborted()
      const id = ++lastId
      // The protocol doesn't allow cancelling a greeting.
      const cancel = () =>
        method !== 'initialize' && connection.notify('notifications/cancelled', { requestId: id }).catch(() => {})
      signal?.addEventListener('abort', cancel, { once: true })
      const exchange = (combined: AbortSignal) =>
        new Promise<UntrustedJson>((done, fail) => {
          combined.addEventListener('abort', fail, { once: true })
          waiting.set(id, { done, fail })
          const sending = { revision: connection.revision, headers, signal: combined }
          transport.send({ id, method, params: paramsOf(params) }, sending).catch(fail)
        })
      return withTimeout(method, patience, signal, exchange).finally(() => {
        waiting.delete(id)
        signal?.removeEventListener('abort', cancel)
      })
    },
  }
  return connection
}

/** Sends the greeting that all servers but those of the newest revision expect first. */
export const initialize = async (connection: RpcConnection, { name, version }: ClientInfo, patience: number) => {
  const params = { protocolVersion: GREETING_REVISION, capabilities: {}, clientInfo: { name, version } }
  const greeting = await connection.request('initialize', { params, patience })
  if (typeof greeting?.protocolVersion === 'string') connection.revision = greeting.protocolVersion
  await connection.notify('notifications/initialized')
}
