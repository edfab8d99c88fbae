import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Models } from '../models'

export const refuse = (response: ServerResponse, status: number, words: string) =>
  response
    .writeHead(status, { 'Content-Type': 'application/json' })
    .end(JSON.stringify({ error: `ponte local: ${words}` }))

/** Passes a request of opencode on to the models, so that opencode needs no device token. */
export const passOn = async (models: Models, { url }: IncomingMessage, body: string, response: ServerResponse) => {
  const hungUp = new AbortController()
  response.once('close', () => hungUp.abort())
  try {
    const answer = await models.post(url!, body, hungUp.signal)
    response.writeHead(answer.statusCode!, answer.headers)
    answer.on('error', () => response.destroy()).pipe(response)
  } catch (error) {
    refuse(response, 502, (error as Error).message)
  }
}
