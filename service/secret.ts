import { randomUUID } from 'node:crypto'
import { existsSync, linkSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Moves a new file to its final name, unless another process was faster. */
const settle = (made: string, file: string) => {
  try {
    linkSync(made, file)
  } catch (error) {
    // Some file systems have no hard links. There, the first start must not happen in two processes at once.
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') return renameSync(made, file)
  }
  rmSync(made)
}

/** A secret of this service, made at its first start and kept outside the database, readable by its owner only. */
export const keptSecret = (folder: string, name: string, make: () => string): string => {
  const file = join(folder, name)
  if (!existsSync(file)) {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    // Written under another name first: after a power cut, half a secret would stay in use for good.
    const made = `${file}.${randomUUID()}`
    writeFileSync(made, make(), { mode: 0o600, flush: true })
    settle(made, file)
  }
  return readFileSync(file, 'utf8')
}
