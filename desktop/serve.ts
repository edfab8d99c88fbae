import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'

/** Answers at a free port, for this machine alone. */
export const serveHere = async (answer: RequestListener) => {
  // Some programs ask on a connection in the very moment in which it is closed for being idle.
  const server = createServer({ keepAliveTimeout: 0 }, answer)
  await new Promise<void>((done, fail) => server.once('error', fail).listen(0, '127.0.0.1', done))
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}
