import { text } from 'node:stream/consumers'
import { delay } from '../../../common/delay'
import { parseJson } from '../../../common/json'
import { eventDataOf, linesIn } from '../../../common/lines'
import { send } from '../models'
import type { CallPart } from './calls'

/** An event of opencode, with the fields that tell its session. The handler for a type knows the other fields. */
export interface OpencodeEvent {
  type: string
  /** Absent for some events that belong to no session. */
  properties?: {
    sessionID?: string
    info?: { id: string; parentID?: string }
    part?: CallPart | { type: 'text' }
    /** The call that a question is about. */
    tool?: { messageID: string }
  }
}

const errorMessageIn = (body: string) => {
  const error = parseJson<{ data?: { message?: string }; message?: string }>(body)
  return error ? (error.data?.message ?? error.message) : body.slice(0, 300)
}

/** How many attempts to reopen the stream of events fail before an error is shown: opencode may just be ending. */
const TRIES_BEFORE_ERROR = 6

/** A client for the server of opencode, which wants a password that nobody else has. */
export const newClient = (port: number, password: string) => {
  const auth = `opencode:${password}`
  const headers = { 'Content-Type': 'application/json' }
  // Each call uses a new connection. After a restart, opencode often has the same port, where an old connection would fail.
  const call = (method: string, path: string, body?: string, signal?: AbortSignal) =>
    send(`http://127.0.0.1:${port}${path}`, { method, auth, headers, agent: false, signal }, body)
  return {
    async ask<Answer>(method: string, route: string, dir: string, body?: object): Promise<Answer> {
      const response = await call(method, `${route}?directory=${encodeURIComponent(dir)}`, body && JSON.stringify(body))
      const responseText = await text(response)
      if (response.statusCode! >= 300) {
        throw new Error(errorMessageIn(responseText) || `erro ${response.statusCode} do motor de código`)
      }
      return JSON.parse(responseText || 'null')
    },
    /** Keeps the stream of events open. `reopened` is called after an interruption, since the events in between are lost. */
    async listen(
      signal: AbortSignal,
      onEvent: (event: OpencodeEvent) => void,
      { reopened, failed }: { reopened: () => void; failed: (why: string) => void },
    ) {
      const open = async () => {
        const stream = await call('GET', '/global/event', undefined, signal)
        if (stream.statusCode !== 200) throw new Error(`não consegui abrir o fluxo de eventos (${stream.statusCode})`)
        const read = async () => {
          const lines = linesIn(stream.setEncoding('utf8'))
          for await (const line of lines) if (eventDataOf(line)) onEvent(JSON.parse(eventDataOf(line)).payload)
        }
        read()
          .catch(() => {})
          .finally(reopen)
      }
      const reopen = async (attempt = 1): Promise<void> => {
        await delay(1000)
        if (signal.aborted) return
        try {
          await open()
          reopened()
        } catch (error) {
          if (attempt === TRIES_BEFORE_ERROR)
            failed(`perdi o fluxo de eventos e não consegui reabrir: ${(error as Error).message}`)
          return reopen(attempt + 1)
        }
      }
      await open()
    },
  }
}

export type Client = ReturnType<typeof newClient>
