import type { HttpBindings } from '@hono/node-server'
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response'
import type { Context } from 'hono'

/** Does work that ends when the page hangs up: nobody is left to hear of it then, nor of its failure. */
export const whileWaited = async <Answer>(context: Context, work: (signal: AbortSignal) => Promise<Answer>) => {
  const hungUp = new AbortController()
  const { outgoing } = context.env as HttpBindings
  if (outgoing.destroyed) return RESPONSE_ALREADY_SENT
  outgoing.once('close', () => hungUp.abort())
  try {
    return await work(hungUp.signal)
  } catch (error) {
    if (!hungUp.signal.aborted) throw error
    return RESPONSE_ALREADY_SENT
  }
}
