import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type LiveDatabase, openLiveDatabase } from '../../service/hosted/database'
import { ACCOUNT_QUOTA } from '../../service/hosted/database/quotas'
import rules from '../../service/hosted/rules.json'
import { openStore, type Store } from '../../service/store'

/** The live database that the windows of a test file share. */
export const cloud = {
  live: undefined as unknown as LiveDatabase,
  port: 0,
  /** How far the service's clock is off, in ms. */
  skew: 0,
  /** The connections that were opened since the service's last start. */
  sockets: new Set<Socket>(),
  /** Stops the service as a power failure does, and starts it again: what was not stored by then is lost. */
  restart: async () => {},
}

const never = new Promise<never>(() => {})

/** The store as one run of the service sees it. After the run's end nothing is answered, and nothing more is written. */
const storeOfRun = (store: Store, run: { isOver: boolean }) => {
  const whileRunning =
    <A extends unknown[], R>(call: (...what: A) => Promise<R>) =>
    async (...what: A) => {
      if (run.isOver) return never
      const answer = await call(...what)
      return run.isOver ? never : answer
    }
  const { execute, batch } = store
  return { execute: whileRunning(execute.bind(store)), batch: whileRunning(batch.bind(store)) } as unknown as Store
}

/** Starts the service, and returns a function that stops it. */
export const startCloud = async () => {
  const folder = mkdtempSync(join(tmpdir(), 'sync-'))
  const store = await openStore(folder)
  let run = { isOver: false }
  let server: Server
  const start = async () => {
    run = { isOver: false }
    const now = () => Date.now() + cloud.skew
    const verify = async (uid: string) => ({ uid, token: {} })
    const quotaOf = (uid: string) => (uid === 'full' ? 20_000 : ACCOUNT_QUOTA)
    cloud.live = await openLiveDatabase({ store: storeOfRun(store, run), rules, verify, quotaOf, now })
    server = createServer().on('connection', socket => cloud.sockets.add(socket))
    cloud.live.attach(server)
    await once(server.listen(cloud.port, '127.0.0.1'), 'listening')
    cloud.port = (server.address() as AddressInfo).port
  }
  const end = () => {
    run.isOver = true
    for (const socket of cloud.sockets) socket.destroy()
    cloud.sockets.clear()
    return new Promise(done => server.close(done))
  }
  cloud.restart = async () => {
    await end()
    await start()
  }
  await start()
  return async () => {
    await cloud.live.close()
    await end()
    store.close()
    rmSync(folder, { recursive: true })
  }
}
