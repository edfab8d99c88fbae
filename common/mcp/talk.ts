import { pause } from '../pause'
import { isRecord } from '../record'
import { McpFailure } from './failure'
import type { Sent } from './reading'

/** The revision without a greeting and without sessions. */
export const NEWEST = '2026-07-28'
/** What servers are greeted with; they may answer with a later one. */
const GREETED = '2024-11-05'

/** A request has a number and a method, its answer the same number, and a note nothing but its method. */
export interface Message {
  id?: number | string
  method?: string
  params?: Record<string, unknown>
  result?: unknown
  error?: { code: number; message: string }
}

export interface Sending {
  revision: string
  /** Nobody waits any more. */
  signal: AbortSignal
  /** Headers that repeat some of the parameters, for servers that want them. */
  headers?: Record<string, string>
}

/** The way to a server: an address, or a program's own pipes. It doesn't know what the messages say. */
export interface Transport {
  /** Brings a message to the server. With a request it fails where no answer can come any more. */
  send(message: Message, sending: Sending): Promise<void>
  /** Hears each message of the server's. Whoever talks sets it. */
  hear?(message: Sent): void
  /** Learns why nothing will be heard any more. Whoever talks sets it. */
  lose?(why: McpFailure): void
}

/** How the program presents itself to servers. */
export interface Introduction {
  name: string
  version: string
}

export interface Asked {
  params?: Record<string, unknown>
  headers?: Record<string, string>
  /** Milliseconds for the whole answer. */
  patience: number
  signal?: AbortSignal
}

/** A server that is being talked to. */
export interface Talk {
  /** The revision of the protocol that both speak. */
  revision: string
  /** Gives the server's answer. Fails with the signal's own reason when that ended it, and the server hears of it. */
  ask(method: string, asked: Asked): Promise<Sent>
  note(method: string, params?: Record<string, unknown>): Promise<void>
}

/** How long a server may take to receive what it needn't answer, in ms. */
const NOTED = 12_000

const NOT_OFFERED = { code: -32601, message: 'método não suportado pelo Velmora' }

/** Does something that ends with the signal, or when it takes too long. */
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

/** How long after a look at a server's tools the next one comes at the earliest, in ms. */
const PAUSE = 1000
/** What a server may ask by itself while it hasn't taken the answers before. */
const MOST_ASKED = 20

/** Talks on a transport until that is lost. `changed` looks which tools the server has now. */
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
  /** A server may make sure that we are there. Nothing else that it could ask for is offered. */
  const answer = async ({ id, method }: Message) => {
    if (answering === MOST_ASKED) return
    answering++
    await tell({ id, ...(method === 'ping' ? { result: {} } : { error: NOT_OFFERED }) }).catch(() => {
      // Where the server is gone, whoever waits for it learns that.
    })
    answering--
  }

  let isDue = false
  let looked: Promise<unknown> = Promise.resolve()
  /** However often a server says that its tools have changed, one look follows the other. */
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
    // What a server asks by itself has numbers of its own, which may be the same.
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
      // A greeting can't be taken back.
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

/** Greets a server: all but those of the newest revision want that first. */
export const greet = async (talk: Talk, { name, version }: Introduction, patience: number) => {
  const params = { protocolVersion: GREETED, capabilities: {}, clientInfo: { name, version } }
  const greeting = await talk.ask('initialize', { params, patience })
  if (typeof greeting?.protocolVersion === 'string') talk.revision = greeting.protocolVersion
  await talk.note('notifications/initialized')
}
