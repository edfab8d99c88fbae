import { setTimeout as wait } from 'node:timers/promises'
import { dataOf, linesIn, textIn } from '../../../common/lines'
import type { Said } from './events'

/** One event of the outside program. */
export interface Heard {
  type: string
  /** Some that are of no session have none. */
  properties?: Said & Record<string, unknown>
}

const wordsIn = (text: string): string => {
  try {
    const { data, message } = JSON.parse(text)
    return data?.message ?? message
  } catch {
    return text.slice(0, 300)
  }
}

/** Calls its server, whose password nobody else has. */
export const newClient = (port: number, password: string) => {
  const address = `http://127.0.0.1:${port}`
  const headers = {
    Authorization: `Basic ${Buffer.from(`opencode:${password}`).toString('base64')}`,
    'Content-Type': 'application/json',
  }
  return {
    async ask<Answer>(method: string, route: string, dir: string, body?: object): Promise<Answer> {
      const place = `${address}${route}?directory=${encodeURIComponent(dir)}`
      const answer = await fetch(place, { method, headers, body: body && JSON.stringify(body) })
      const text = await answer.text()
      if (!answer.ok) {
        throw new Error(wordsIn(text) || `erro ${answer.status} do motor de código`)
      }
      return JSON.parse(text || 'null')
    },
    /** Resolves once it listens. `lost` is called when the stream ends, however it does. */
    async listen(hear: (heard: Heard) => void, signal: AbortSignal, lost: () => void) {
      const { ok, status, body } = await fetch(`${address}/global/event`, { headers, signal })
      if (!ok || !body) throw new Error(`não consegui abrir o fluxo de eventos (${status})`)
      const read = async () => {
        for await (const line of linesIn(textIn(body))) if (dataOf(line)) hear(JSON.parse(dataOf(line)).payload)
      }
      read()
        .catch(() => {})
        .finally(lost)
    },
  }
}

export type Client = ReturnType<typeof newClient>

/** Times that the stream is opened anew, a second apart, before somebody hears of it: the program may just have ended. */
const TRIES = 6

/** Keeps the stream of events open, and says when it was opened anew: what was said meanwhile nobody repeats. */
export const keepListening = async (
  client: Client,
  signal: AbortSignal,
  hear: (heard: Heard) => void,
  { reopened, failed }: { reopened: () => void; failed: (why: string) => void },
) => {
  const open = () => client.listen(hear, signal, () => void again())
  const again = async (tries = 1): Promise<void> => {
    await wait(1000)
    if (signal.aborted) return
    try {
      await open()
      reopened()
    } catch (error) {
      if (tries === TRIES) failed(`perdi o fluxo de eventos e não consegui reabrir: ${(error as Error).message}`)
      return again(tries + 1)
    }
  }
  await open()
}
