import { accessSync, constants, mkdirSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { sha256 } from '../common/sha256'

/** Brings a running program with this data folder to the front. Resolves to the service that it shows, null if none runs. */
const showRunningInstance = (socketPath: string) =>
  new Promise<string | null>(done => {
    let service = ''
    const socket = connect(socketPath, () => socket.end('show'))
    socket.on('data', text => (service += text))
    socket.on('error', () => {}).on('close', failed => done(failed ? null : service))
  })

export interface InstanceLock {
  /** `listen` runs whenever the program is started again while this one runs. */
  onSecondStart(listen: () => void): void
  close(): void
}

/** Lets only one program use a data folder. If one already runs, it comes to the front, and `running` is the service it shows. */
export const acquireInstanceLock = async (
  data: string,
  service: string,
): Promise<InstanceLock | { running: string }> => {
  try {
    mkdirSync(data, { recursive: true, mode: 0o700 })
    accessSync(data, constants.W_OK)
  } catch {
    throw new Error(`The folder ${data}, where it keeps what is yours, can't be written.`)
  }
  const name = sha256(data).slice(0, 16)
  const socketPath = process.platform === 'win32' ? `\\\\.\\pipe\\velmora-${name}` : join(data, 'door')
  const running = await showRunningInstance(socketPath)
  if (running !== null) return { running }
  // A killed program leaves its socket file behind.
  if (process.platform !== 'win32') rmSync(socketPath, { force: true })
  let showWindow = () => {}
  const server = createServer(socket => {
    socket.on('error', () => {}).on('data', () => showWindow())
    socket.end(service)
  })
  await new Promise<void>((done, fail) => server.once('error', fail).listen(socketPath, done))
  return {
    onSecondStart(listen) {
      showWindow = listen
    },
    close: () => void server.close(),
  }
}
