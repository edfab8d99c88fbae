import { randomUUID } from 'node:crypto'
import { existsSync, linkSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Gives a file its name, unless another process was faster. */
const settle = (made: string, file: string) => {
  try {
    linkSync(made, file)
  } catch (error) {
    // Some file systems know no links: there, only one process may start for the first time.
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') return renameSync(made, file)
  }
  rmSync(made)
}

/** A secret of this service, made at its first start and kept outside the database, readable by its owner only. */
export const keptSecret = (folder: string, name: string, make: () => string): string => {
  const file = join(folder, name)
  if (!existsSync(file)) {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    // Whole or not at all: half a secret would outlast the power cut that caused it.
    const made = `${file}.${randomUUID()}`
    writeFileSync(made, make(), { mode: 0o600, flush: true })
    settle(made, file)
  }
  return readFileSync(file, 'utf8')
}
