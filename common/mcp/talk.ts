import { pause } from '../pause'
import { isRecord } from '../record'
import { McpFailure } from './failure'
import type { Sent } from './reading'

/** The newest revision of the protocol, which has neither a greeting nor sessions. */
export const NEWEST = '2026-07-28'
/** The revision in the greeting. Servers may answer with a later one. */
const GREETED = '2024-11-05'

/** A JSON-RPC message: a request has an id and a method, its response the same id, a notification only a method. */
export interface Message {
  id?: number | string
  method?: string
  params?: Record<string, unknown>
  result?: unknown
  error?: { code: number; message: string }
}

export interface Sending {
  revision: string
  /** Aborted when the answer isn't needed any more. */
  signal: AbortSignal
  /** Headers that repeat some parameters, for servers that want them. */
  headers?: Record<string, string>
}

/** Carries messages to and from a server, over HTTP or the pipes of a program. */
export interface Transport {
  /** Sends a message. For a request, it rejects if no response can arrive any more. */
  send(message: Message, sending: Sending): Promise<void>
  /** Called with each message of the server. `newTalk` sets it. */
  hear?(message: Sent): void
  /** Called with the reason when the connection is lost. `newTalk` sets it. */
  lose?(why: McpFailure): void
}

export interface Introduction {
  name: string
  version: string
}

export interface Asked {
  params?: Record<string, unknown>
  headers?: Record<string, string>
  /** The timeout for the whole response, in ms. */
  patience: number
  signal?: AbortSignal
}

/** A conversation with a server. */
export interface Talk {
  /** The revision of the protocol in use. */
  revision: string
  /** Sends a request, and resolves to its result. If aborted, tells the server and rejects with the signal's reason. */
  ask(method: string, asked: Asked): Promise<Sent>
  note(method: string, params?: Record<string, unknown>): Promise<void>
}

/** The timeout for sending a message that needs no response, in ms. */
const NOTED = 12_000

const NOT_OFFERED = { code: -32601, message: 'método não suportado pelo Velmora' }

/** Runs `work` until the signal or the timeout. */
const within = async <Result>(
  metodo: string,
  patience: number,
  signal: AbortSignal | undefined,
  work: (over: AbortSignal) => Promise<Result>,
) => {
  const late = AbortSignal.timeout(patience)
  try {
    return await work(signal ? AbortSignal.any([signal, late]) : late)
  } catch (error) {
    signal?.throwIfAborted()
    if (error instanceof McpFailure) throw error
    throw late.aborted ? new McpFailure('late', { values: { metodo } }) : new McpFailure('unreachable')
  }
}

/** The shortest time between two requests for a server's list of tools, in ms. */
const PAUSE = 1000
/** The most requests of a server that are answered at the same time. */
const MOST_ASKED = 20

/** Begins a conversation over a transport. `changed` is called when the server announces new tools. */
export const newTalk = (
  transport: Transport,
  { name, version }: Introduction,
  changed: () => unknown = () => {},
): Talk => {
  const waiting = new Map<unknown, { done(result: Sent): void; fail(why: unknown): void }>()
  let lastId = 0

  const paramsOf = (params?: Record<string, unknown>) => {
    if (talk.revision !== NEWEST) return params
    const about = 'io.modelcontextprotocol/'
    const meta = {
      [`${about}protocolVersion`]: talk.revision,
      [`${about}clientInfo`]: { name, version },
      [`${about}clientCapabilities`]: {},
    }
    return { ...params, _meta: meta }
  }

  const tell = (message: Message) =>
    within(message.method ?? '', NOTED, undefined, signal =>
      transport.send(message, { revision: talk.revision, signal }),
    )

  let answering = 0
  /** Answers a server's own request: a ping succeeds, anything else is refused. */
  const answer = async ({ id, method }: Message) => {
    if (answering === MOST_ASKED) return
    answering++
    await tell({ id, ...(method === 'ping' ? { result: {} } : { error: NOT_OFFERED }) }).catch(() => {
      // If the server is gone, the requests that wait for it fail anyway.
    })
    answering--
  }

  let isDue = false
  let looked: Promise<unknown> = Promise.resolve()
  /** Calls `changed`, but never twice at a time, however often the server announces new tools. */
  const lookAgain = () => {
    if (isDue) return
    isDue = true
    const look = () => {
      isDue = false
      return changed()
    }
    looked = looked
      .then(look)
      .catch(() => {})
      .then(() => pause(PAUSE))
  }

  transport.hear = message => {
    if (!isRecord(message)) return
    const { id, method, error, result = null } = message as Message
    // The ids of a server's own requests can be the same as ours.
    if (method && id !== undefined) void answer(message)
    else if (method === 'notifications/tools/list_changed') lookAgain()
    else if (!method && error)
      waiting.get(id)?.fail(new McpFailure('server', { said: error.message, code: error.code }))
    else if (!method) waiting.get(id)?.done(result)
  }
  transport.lose = why => {
    for (const { fail } of waiting.values()) fail(why)
  }

  const talk: Talk = {
    revision: GREETED,
    note: (method, params) => tell({ method, params: paramsOf(params) }),
    async ask(method, { params = {}, headers, patience, signal }) {
      signal?.throwIfAborted()
      const id = ++lastId
      // The protocol doesn't allow cancelling a greeting.
      const stop = () =>
        method !== 'initialize' && talk.note('notifications/cancelled', { requestId: id }).catch(() => {})
      signal?.addEventListener('abort', stop, { once: true })
      const exchange = (over: AbortSignal) =>
        new Promise<Sent>((done, fail) => {
          over.addEventListener('abort', fail, { once: true })
          waiting.set(id, { done, fail })
          const sending = { revision: talk.revision, headers, signal: over }
          transport.send({ id, method, params: paramsOf(params) }, sending).catch(fail)
        })
      return within(method, patience, signal, exchange).finally(() => {
        waiting.delete(id)
        signal?.removeEventListener('abort', stop)
      })
    },
  }
  return talk
}

/** Sends the greeting that all servers but those of the newest revision expect first. */
export const greet = async (talk: Talk, { name, version }: Introduction, patience: number) => {
  const params = { protocolVersion: GREETED, capabilities: {}, clientInfo: { name, version } }
  const greeting = await talk.ask('initialize', { params, patience })
  if (typeof greeting?.protocolVersion === 'string') talk.revision = greeting.protocolVersion
  await talk.note('notifications/initialized')
}
