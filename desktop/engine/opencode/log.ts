import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'

/** A log grows for years; what matters stands at its end. */
const READ = 4 * 1024 * 1024

const causeIn = (line: string) =>
  line.match(/\bcause="([^"\\]*)/)?.[1] ??
  line.match(/\berror="([^"\\]*)/)?.[1] ??
  line.match(/\bmessage="([^"]*)/)?.[1] ??
  line

/** Where the outside program keeps what is its own. */
export const ownFolder = () => join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'opencode')

/** What the outside program says went wrong since then: the last three causes. Some it tells nowhere else. */
export const lerLogErros = async (desde = 0) => {
  const file = join(ownFolder(), 'log/opencode.log')
  const end = stat(file).then(({ size }) => text(createReadStream(file, { start: Math.max(0, size - READ) })))
  // Whoever never started it has no log.
  const lines = (await end.catch(() => '')).split('\n')
  return lines
    .filter(line => line.includes('level=ERROR'))
    .filter(line => !desde || Date.parse(line.match(/timestamp=(\S+)/)?.[1] ?? '') >= desde)
    .slice(-3)
    .map(line => causeIn(line).trim())
}
