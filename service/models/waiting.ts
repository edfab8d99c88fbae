import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response'
import { type Asked, asRefusal } from '../api/route'
import { type Form, STREAM } from './answer'

/** Runs `work`, and aborts it when the client disconnects. Errors after that are dropped. */
export const whileWaited = async <Answer>(context: Asked, work: (signal: AbortSignal) => Promise<Answer>) => {
  const hungUp = new AbortController()
  const { outgoing } = context.env
  if (outgoing.destroyed) return RESPONSE_ALREADY_SENT
  outgoing.once('close', () => hungUp.abort())
  try {
    return await work(hungUp.signal)
  } catch (error) {
    if (!hungUp.signal.aborted) throw error
    return RESPONSE_ALREADY_SENT
  }
}

/** Milliseconds between two empty lines: a model may think for minutes, and the page gives up on a silent stream. */
const PULSE = 10_000

/** Like `whileWaited`, for a stream, which it keeps alive. An error after the headers becomes the last record. */
export const whileStreamed = (context: Asked, form: Form, work: (signal: AbortSignal) => Promise<unknown>) =>
  whileWaited(context, async signal => {
    const page = context.env.outgoing
    const pulse = setInterval(() => {
      if (page.writableEnded) return
      if (!page.headersSent) page.writeHead(200, STREAM)
      page.write('\n')
    }, PULSE)
    try {
      await work(signal)
    } catch (error) {
      if (!page.headersSent || page.destroyed) throw error
      page.end(`data: ${JSON.stringify(form.refusal(asRefusal(error, context.req.path)))}${form.end}`)
    } finally {
      clearInterval(pulse)
    }
    return RESPONSE_ALREADY_SENT
  })
