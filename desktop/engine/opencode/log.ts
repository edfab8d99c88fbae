import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'

/** The log grows for years, so only so many bytes at its end are read. */
const MAX_READ_BYTES = 4 * 1024 * 1024

const causeIn = (line: string) =>
  line.match(/\bcause="([^"\\]*)/)?.[1] ??
  line.match(/\berror="([^"\\]*)/)?.[1] ??
  line.match(/\bmessage="([^"]*)/)?.[1] ??
  line

/** The folder in which opencode keeps its data. */
export const opencodeDataFolder = () => join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'opencode')

/** The last three errors in the log of opencode since `desde`. Some are reported nowhere else. */
export const lerLogErros = async (desde = 0) => {
  const file = join(opencodeDataFolder(), 'log/opencode.log')
  const tail = stat(file).then(({ size }) =>
    text(createReadStream(file, { start: Math.max(0, size - MAX_READ_BYTES) })),
  )
  // Before the first start, there is no log.
  const lines = (await tail.catch(() => '')).split('\n')
  return lines
    .filter(line => line.includes('level=ERROR'))
    .filter(line => !desde || Date.parse(line.match(/timestamp=(\S+)/)?.[1] ?? '') >= desde)
    .slice(-3)
    .map(line => causeIn(line).trim())
}
