import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { atTheEnd } from '../ground'

/** One address before several copies of the service: each request goes to the next one, past those that are gone. */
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
  const server = createServer(async (asked, response) => {
    const body = await buffer(asked).catch(() => null)
    if (!body) return
    const { method, url: path = '' } = asked
    const headers = { ...asked.headers, 'x-forwarded-for': asked.socket.remoteAddress }
    const first = turn++
    const pass = (failed: number) => {
      // What the journeys themselves ask of the identity service and the live database, which are elsewhere here.
      const copy = (first + failed) % copies.length
      if (path === '/chat') answering = copy
      const to = /^\/(users|identitytoolkit.*)\//.test(path) ? project : copies[copy]
      const onward = request(to + path, { method, headers, agent: false }, answer => {
        response.writeHead(answer.statusCode!, answer.headers)
        answer.on('error', () => response.destroy()).pipe(response)
      })
      onward.on('error', (error: NodeJS.ErrnoException) => {
        if (error.code === 'ECONNREFUSED' && failed + 1 < copies.length) pass(failed + 1)
        else response.destroy()
      })
      response.once('close', () => onward.destroy())
      onward.end(body)
    }
    pass(0)
  })
  await new Promise<void>(done => server.listen(port, '127.0.0.1', done))
  const close = () => {
    server.closeAllConnections()
    server.close()
  }
  atTheEnd(close)
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** The copy that was asked for the latest answer. */
    answering: () => answering,
    close,
  }
}
