import { accessSync, constants, mkdirSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { sha256 } from '../common/sha256'

/** Brings a running program with this data folder to the front. Resolves to the service that it shows, null if none runs. */
const knock = (door: string) =>
  new Promise<string | null>(done => {
    let said = ''
    const socket = connect(door, () => socket.end('show'))
    socket.on('data', text => (said += text))
    socket.on('error', () => {}).on('close', failed => done(failed ? null : said))
  })

export interface Door {
  /** `come` runs whenever the program is started again while this one runs. */
  onKnock(come: () => void): void
  close(): void
}

/** Lets only one program use a data folder. If one already runs, it comes to the front, and `running` is the service it shows. */
export const openDoor = async (data: string, service: string): Promise<Door | { running: string }> => {
  try {
    mkdirSync(data, { recursive: true, mode: 0o700 })
    accessSync(data, constants.W_OK)
  } catch {
    throw new Error(`The folder ${data}, where it keeps what is yours, can't be written.`)
  }
  const name = sha256(data).slice(0, 16)
  const door = process.platform === 'win32' ? `\\\\.\\pipe\\velmora-${name}` : join(data, 'door')
  const running = await knock(door)
  if (running !== null) return { running }
  // A killed program leaves its socket file behind.
  if (process.platform !== 'win32') rmSync(door, { force: true })
  let come = () => {}
  const entrance = createServer(socket => {
    socket.on('error', () => {}).on('data', () => come())
    socket.end(service)
  })
  await new Promise<void>((done, fail) => entrance.once('error', fail).listen(door, done))
  return {
    onKnock(then) {
      come = then
    },
    close: () => void entrance.close(),
  }
}
