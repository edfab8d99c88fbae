import { accessSync, constants, mkdirSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { sha256 } from '../common/sha256'

/** Lets the program that has this data folder come forward. Answers with the service that it shows; null where none runs. */
const knock = (door: string) =>
  new Promise<string | null>(done => {
    let said = ''
    const line = connect(door, () => line.end('show'))
    line.on('data', text => (said += text))
    line.on('error', () => {}).on('close', failed => done(failed ? null : said))
  })

export interface Door {
  /** Runs whenever the program is started once more. */
  onKnock(come: () => void): void
  close(): void
}

/** Makes this the one program with this data folder. Where one runs already, it comes forward and tells its service. */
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
  // A desktop that was killed has left its door behind.
  if (process.platform !== 'win32') rmSync(door, { force: true })
  let come = () => {}
  const entrance = createServer(line => {
    line.on('error', () => {}).on('data', () => come())
    line.end(service)
  })
  await new Promise<void>((done, fail) => entrance.once('error', fail).listen(door, done))
  return {
    onKnock(then) {
      come = then
    },
    close: () => void entrance.close(),
  }
}
