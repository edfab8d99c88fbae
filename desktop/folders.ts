import { lstatSync, mkdirSync, realpathSync, renameSync, writeFileSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { readJson } from './files'

/** The folders that somebody picked on this device, in a window of its own. Nothing else of the disk is served. */
export interface Folders {
  /** Remembers a folder that was just picked. */
  add(folder: string): void
  /**
   * Where something of a picked folder really is, behind all links; null for everything else. What isn't there yet is where it
   * would be made.
   */
  find(path: string): string | null
}

/** Whether a path may lead elsewhere: one that can't be looked at may, too. */
const isDoubtful = (path: string) => {
  try {
    return lstatSync(path).isSymbolicLink()
  } catch (error) {
    return !['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code!)
  }
}

/** The path behind all links. A link that leads nowhere has none: who writes to it would make its target. */
export const realPath = (path: string): string | null => {
  try {
    return realpathSync.native(path)
  } catch {
    const parent = dirname(path)
    if (parent === path || isDoubtful(path)) return null
    const above = realPath(parent)
    return above && join(above, basename(path))
  }
}

/** Whether a path is a folder's or lies below it; both are real ones. */
export const isWithin = (folder: string, path: string) => {
  const way = relative(folder, path)
  return !isAbsolute(way) && !/^\.\.([/\\]|$)/.test(way)
}

export const openFolders = (file: string): Folders => {
  // What can't be read is picked anew.
  const picked = [readJson(file)].flat().filter(folder => typeof folder === 'string')
  return {
    add(folder) {
      const real = realPath(folder)
      if (!real || picked.includes(real)) return
      picked.push(real)
      mkdirSync(dirname(file), { recursive: true })
      // The old one stays until the new one is whole.
      writeFileSync(`${file}.new`, JSON.stringify(picked), { mode: 0o600, flush: true })
      renameSync(`${file}.new`, file)
    },
    find(path) {
      const real = typeof path === 'string' && isAbsolute(path) ? realPath(resolve(path)) : null
      return real && picked.some(folder => isWithin(folder, real)) ? real : null
    },
  }
}
