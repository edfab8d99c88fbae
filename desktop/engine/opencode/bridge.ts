import { randomBytes } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Models } from '../models'

const refuse = (response: ServerResponse, status: number, words: string) =>
  response
    .writeHead(status, { 'Content-Type': 'application/json' })
    .end(JSON.stringify({ error: `ponte local: ${words}` }))

/**
 * Lets the outside program reach the service without knowing the device token: it has a secret of one start, and any program
 * of this machine can find the port.
 */
export const openBridge = async (models: Models) => {
  const key = `vlk_${randomBytes(24).toString('base64url')}`
  const pass = async (request: IncomingMessage, response: ServerResponse) => {
    if (request.headers.authorization !== `Bearer ${key}`) {
      request.resume()
      return refuse(response, 401, 'credencial de sessao invalida')
    }
    // Anything else could make another host of the address before it.
    if (!request.url!.startsWith('/v1/')) {
      request.resume()
      return refuse(response, 404, 'endereco desconhecido')
    }
    let body = ''
    for await (const piece of request.setEncoding('utf8')) body += piece
    const hungUp = new AbortController()
    response.once('close', () => hungUp.abort())
    const answer = await models.post(request.url!, body, hungUp.signal)
    response.writeHead(answer.statusCode!, answer.headers)
    answer.on('error', () => response.destroy()).pipe(response)
  }
  const server = createServer((request, response) => {
    pass(request, response).catch((error: Error) => {
      if (response.headersSent) response.destroy()
      else refuse(response, 502, error.message)
    })
  })
  await new Promise<void>((done, fail) => server.once('error', fail).listen(0, '127.0.0.1', done))
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    key,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

export type Bridge = Awaited<ReturnType<typeof openBridge>>
