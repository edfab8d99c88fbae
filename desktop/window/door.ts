import { createHash } from 'node:crypto'
import { mkdirSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'

/** Lets the program that has this data folder come forward. Answers whether there is one. */
const knock = (door: string) =>
  new Promise<boolean>(done => {
    const line = connect(door, () => line.end('show'))
    line.on('error', () => {}).on('close', failed => done(!failed))
  })

export interface Door {
  /** Runs whenever the program is started once more. */
  onKnock(come: () => void): void
  close(): void
}

/** Makes this the one program with this data folder; null where it runs already, which then comes forward. */
export const openDoor = async (data: string): Promise<Door | null> => {
  mkdirSync(data, { recursive: true, mode: 0o700 })
  const name = createHash('sha256').update(data).digest('hex').slice(0, 16)
  const door = process.platform === 'win32' ? `\\\\.\\pipe\\velmora-${name}` : join(data, 'door')
  if (await knock(door)) return null
  // Whoever was killed has left it behind.
  if (process.platform !== 'win32') rmSync(door, { force: true })
  let come = () => {}
  const entrance = createServer(line => line.on('error', () => {}).on('data', () => come()))
  await new Promise<void>((done, fail) => entrance.once('error', fail).listen(door, done))
  return {
    onKnock(then) {
      come = then
    },
    close: () => void entrance.close(),
  }
}
