import type { Readable, Writable } from 'node:stream'

/** The line to a browser, or to one of its windows: what it is asked, and what it tells by itself. */
export interface Line {
  send<Answer = unknown>(method: string, params?: object): Promise<Answer>
  /** For what may fail because its window, or the browser, has gone meanwhile. */
  trySend(method: string, params?: object): void
  /** Answers how to stop listening. */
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
 * Chromium reads commands from its fourth file and answers on the fifth: JSON, each text ended by a zero byte. Gives the line
 * to the browser itself, or to the window with this session.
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
      // Only a whole text is decoded: a piece may end within a character.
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
  // Whoever waits for an answer hears of the end by itself.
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
