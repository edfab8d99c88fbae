import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { atTheEnd } from '../basics'

/** A proxy for several copies of the service. Each request goes to the next copy; those that are down are skipped. */
export const startRoundRobin = async ({
  copies,
  project,
  port,
}: {
  copies: string[]
  project: string
  port: number
}) => {
  let turn = 0
  let answering = 0
  const server = createServer(async (incoming, response) => {
    const body = await buffer(incoming).catch(() => null)
    if (!body) return
    const { method, url: path = '' } = incoming
    const headers = { ...incoming.headers, 'x-forwarded-for': incoming.socket.remoteAddress }
    const first = turn++
    const forward = (failed: number) => {
      const copy = (first + failed) % copies.length
      if (path === '/chat') answering = copy
      // The tests' own requests to the identity service and the live database go to the hosted project.
      const to = /^\/(users|rooms|identitytoolkit.*)\//.test(path) ? project : copies[copy]
      const outgoing = request(to + path, { method, headers, agent: false }, answer => {
        response.writeHead(answer.statusCode!, answer.headers)
        answer.on('error', () => response.destroy()).pipe(response)
      })
      outgoing.on('error', (error: NodeJS.ErrnoException) => {
        if (error.code === 'ECONNREFUSED' && failed + 1 < copies.length) forward(failed + 1)
        else response.destroy()
      })
      response.once('close', () => outgoing.destroy())
      outgoing.end(body)
    }
    forward(0)
  })
  await new Promise<void>(done => server.listen(port, '127.0.0.1', done))
  const close = () => {
    server.closeAllConnections()
    server.close()
  }
  atTheEnd(close)
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** The index of the copy that got the latest question to a model. */
    answering: () => answering,
    close,
  }
}
