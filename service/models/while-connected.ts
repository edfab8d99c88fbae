import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response'
import { asRefusal, type RequestContext } from '../api/route'
import { STREAM_HEADERS, type StreamFormat } from './answer'

/** Runs `work`, and aborts it when the client disconnects before the response is complete. Errors after that are dropped. */
export const whileConnected = async <Answer>(
  context: RequestContext,
  work: (signal: AbortSignal) => Promise<Answer>,
) => {
  const disconnected = new AbortController()
  const { outgoing } = context.env
  if (outgoing.destroyed) return RESPONSE_ALREADY_SENT
  outgoing.once('close', () => {
    if (!outgoing.writableFinished) disconnected.abort()
  })
  try {
    return await work(disconnected.signal)
  } catch (error) {
    if (!disconnected.signal.aborted) throw error
    return RESPONSE_ALREADY_SENT
  }
}

/** Milliseconds between two empty lines: a model may think for minutes, and the page gives up on a silent stream. */
const KEEP_ALIVE_MS = 10_000

/** Like `whileConnected`, for a stream, which it keeps alive. An error after the headers becomes the last record. */
export const streamWhileConnected = (
  context: RequestContext,
  form: StreamFormat,
  work: (signal: AbortSignal) => Promise<unknown>,
) =>
  whileConnected(context, async signal => {
    const page = context.env.outgoing
    const keepAlive = setInterval(() => {
      if (page.writableEnded) return
      if (!page.headersSent) page.writeHead(200, STREAM_HEADERS)
      page.write('\n')
    }, KEEP_ALIVE_MS)
    try {
      await work(signal)
    } catch (error) {
      if (!page.headersSent || page.destroyed) throw error
      page.end(`data: ${JSON.stringify(form.refusal(asRefusal(error, context.req.path)))}${form.end}`)
    } finally {
      clearInterval(keepAlive)
    }
    return RESPONSE_ALREADY_SENT
  })
