import type { Readable, Writable } from 'node:stream'

/** A connection to a browser or one of its windows. It sends commands, and receives events. */
export interface Line {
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
  const asked = new Map<number, { done: (answer: never) => void; fail: (error: Error) => void }>()
  const listeners = new Map<string, Set<(event: never) => unknown>>()
  let last = 0
  let begun: Buffer[] = []

  const receive = ({ id, method, params, result, error, sessionId }: Message) => {
    if (!id) {
      for (const listen of listeners.get(`${method} ${sessionId}`) ?? []) listen(params as never)
      return
    }
    if (error) asked.get(id)?.fail(new Error(error.message))
    else asked.get(id)?.done(result as never)
    asked.delete(id)
  }

  output.on('data', (bytes: Buffer) => {
    let from = 0
    for (let end = bytes.indexOf(0); end >= 0; end = bytes.indexOf(0, from)) {
      // Only whole texts are decoded, since a piece may end within a character.
      const text = Buffer.concat([...begun, bytes.subarray(from, end)]).toString()
      begun = []
      from = end + 1
      receive(JSON.parse(text))
    }
    begun.push(bytes.subarray(from))
  })
  output.on('close', () => {
    for (const { fail } of asked.values()) fail(new Error('The browser has ended.'))
    asked.clear()
  })
  // Pending commands already fail when `output` closes.
  input.on('error', () => {})

  return (sessionId?: string): Line => {
    const line: Line = {
      send: (method, params = {}) =>
        new Promise((done, fail) => {
          if (output.destroyed) return fail(new Error('The browser has ended.'))
          asked.set(++last, { done, fail })
          input.write(`${JSON.stringify({ id: last, method, params, sessionId })}\0`)
        }),
      trySend: (...command) => void line.send(...command).catch(() => {}),
      on(method, listen) {
        const name = `${method} ${sessionId}`
        if (!listeners.has(name)) listeners.set(name, new Set())
        const those = listeners.get(name)!
        those.add(listen)
        return () => void those.delete(listen)
      },
    }
    return line
  }
}
