import { randomUUID } from 'node:crypto'
import { existsSync, linkSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Moves a new file to its final name, unless another process was faster. */
const moveIfAbsent = (newFile: string, file: string) => {
  try {
    linkSync(newFile, file)
  } catch (error) {
    // Some file systems have no hard links. There, the first start must not happen in two processes at once.
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') return renameSync(newFile, file)
  }
  rmSync(newFile)
}

/** A secret of this service, made at its first start and kept outside the database, readable by its owner only. */
export const loadOrCreateSecret = (folder: string, name: string, make: () => string): string => {
  const file = join(folder, name)
  if (!existsSync(file)) {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    // Written under another name first: after a power cut, half a secret would stay in use for good.
    const newFile = `${file}.${randomUUID()}`
    writeFileSync(newFile, make(), { mode: 0o600, flush: true })
    moveIfAbsent(newFile, file)
  }
  return readFileSync(file, 'utf8')
}
