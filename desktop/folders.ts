import { lstatSync, mkdirSync, realpathSync, renameSync, writeFileSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { readJson } from './files'

/** The folders that the person picked on this device, in a dialog that the page can't control. No other files are served. */
export interface PickedFolders {
  /** Remembers a folder that was just picked. */
  add(folder: string): void
  /** Resolves all links of a path. Null if it leads out of the picked folders. The file itself needn't exist yet. */
  resolve(path: string): string | null
}

/** Whether a path is a link. One that can't be examined may be one, too. */
const mayBeLink = (path: string) => {
  try {
    return lstatSync(path).isSymbolicLink()
  } catch (error) {
    return !['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code!)
  }
}

/** Resolves all links of a path, which needn't exist yet. Null for a broken link: writing to it would create its target. */
export const realPath = (path: string): string | null => {
  try {
    return realpathSync.native(path)
  } catch {
    const parent = dirname(path)
    if (parent === path || mayBeLink(path)) return null
    const realParent = realPath(parent)
    return realParent && join(realParent, basename(path))
  }
}

/** Whether `path` is `folder` or inside of it. Links must be resolved in both. */
export const isWithin = (folder: string, path: string) => {
  const relativePath = relative(folder, path)
  return !isAbsolute(relativePath) && !/^\.\.([/\\]|$)/.test(relativePath)
}

export const openPickedFolders = (file: string): PickedFolders => {
  // If the file can't be read, people have to pick their folders again.
  const picked = [readJson(file)].flat().filter(folder => typeof folder === 'string')
  return {
    add(folder) {
      const real = realPath(folder)
      if (!real || picked.includes(real)) return
      picked.push(real)
      mkdirSync(dirname(file), { recursive: true })
      // A crash while writing must not damage the old file.
      writeFileSync(`${file}.new`, JSON.stringify(picked), { mode: 0o600, flush: true })
      renameSync(`${file}.new`, file)
    },
    resolve(path) {
      const real = typeof path === 'string' && isAbsolute(path) ? realPath(resolve(path)) : null
      return real && picked.some(folder => isWithin(folder, real)) ? real : null
    },
  }
}
