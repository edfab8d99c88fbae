import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Models } from '../models'

export const sendError = (response: ServerResponse, status: number, message: string) =>
  response
    .writeHead(status, { 'Content-Type': 'application/json' })
    .end(JSON.stringify({ error: `ponte local: ${message}` }))

/** Passes a request of opencode on to the models, so that opencode needs no device token. */
export const forwardToModels = async (
  models: Models,
  { url }: IncomingMessage,
  body: string,
  response: ServerResponse,
) => {
  const hungUp = new AbortController()
  response.once('close', () => hungUp.abort())
  try {
    const modelResponse = await models.post(url!, body, hungUp.signal)
    response.writeHead(modelResponse.statusCode!, modelResponse.headers)
    modelResponse.on('error', () => response.destroy()).pipe(response)
  } catch (error) {
    sendError(response, 502, (error as Error).message)
  }
}
