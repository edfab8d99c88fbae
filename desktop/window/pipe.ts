import type { Readable, Writable } from 'node:stream'

/** A connection to a browser or one of its windows. It sends commands, and receives events. */
export interface Connection {
  send<Answer = unknown>(method: string, params?: object): Promise<Answer>
  /** Ignores a failure, since the window or the browser may already be closed. */
  trySend(method: string, params?: object): void
  /** Returns a function that removes the listener. */
  on<Event>(method: string, listen: (event: Event) => unknown): () => void
}

interface Message {
  id?: number
  method: string
  params: unknown
  result: unknown
  error?: { message: string }
  sessionId?: string
}

/**
 * Chromium reads commands from file descriptor 3, and answers on 4: JSON texts that each end with a zero byte. The returned
 * function connects to the browser itself, or to the window with this session.
 */
export const openPipe = (input: Writable, output: Readable) => {
  const pending = new Map<number, { done: (answer: never) => void; fail: (error: Error) => void }>()
  const listeners = new Map<string, Set<(event: never) => unknown>>()
  let lastId = 0
  let partial: Buffer[] = []

  const receive = ({ id, method, params, result, error, sessionId }: Message) => {
    if (!id) {
      for (const listen of listeners.get(`${method} ${sessionId}`) ?? []) listen(params as never)
      return
    }
    if (error) pending.get(id)?.fail(new Error(error.message))
    else pending.get(id)?.done(result as never)
    pending.delete(id)
  }

  output.on('data', (bytes: Buffer) => {
    let start = 0
    for (let end = bytes.indexOf(0); end >= 0; end = bytes.indexOf(0, start)) {
      // Only whole texts are decoded, since a piece may end within a character.
      const text = Buffer.concat([...partial, bytes.subarray(start, end)]).toString()
      partial = []
      start = end + 1
      receive(JSON.parse(text))
    }
    partial.push(bytes.subarray(start))
  })
  output.on('close', () => {
    for (const { fail } of pending.values()) fail(new Error('The browser has ended.'))
    pending.clear()
  })
  // Pending commands already fail when `output` closes.
  input.on('error', () => {})

  return (sessionId?: string): Connection => {
    const connection: Connection = {
      send: (method, params = {}) =>
        new Promise((done, fail) => {
          if (output.destroyed) return fail(new Error('The browser has ended.'))
          pending.set(++lastId, { done, fail })
          input.write(`${JSON.stringify({ id: lastId, method, params, sessionId })}\0`)
        }),
      trySend: (...command) => void connection.send(...command).catch(() => {}),
      on(method, listen) {
        const key = `${method} ${sessionId}`
        if (!listeners.has(key)) listeners.set(key, new Set())
        const methodListeners = listeners.get(key)!
        methodListeners.add(listen)
        return () => void methodListeners.delete(listen)
      },
    }
    return connection
  }
}
