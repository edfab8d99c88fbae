import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'

/** Starts an HTTP server on a free port, which only this machine can reach. */
export const startLocalServer = async (handle: RequestListener) => {
  // Idle connections stay open: some clients send a request at the very moment in which one is closed.
  const server = createServer({ keepAliveTimeout: 0 }, handle)
  await new Promise<void>((done, fail) => server.once('error', fail).listen(0, '127.0.0.1', done))
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}
