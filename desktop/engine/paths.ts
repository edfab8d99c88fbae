import { lstat, readlink, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOENT'

/** Where a path really leads, behind all links. What doesn't exist yet would come to lie there. */
const realOf = async (path: string): Promise<string> => {
  try {
    return await realpath(path)
  } catch (error) {
    if (!isMissing(error) || dirname(path) === path) throw error
  }
  const folder = await realOf(dirname(path))
  const place = join(folder, basename(path))
  // Whoever writes to a link whose end is missing makes that end.
  const isLink = await lstat(place).then(
    found => found.isSymbolicLink(),
    () => false,
  )
  return isLink ? realOf(resolve(folder, await readlink(place))) : place
}

/** The real place of a path inside a project. One that leads out of it, by whatever way, is refused. */
export const placeIn = async (project: string, path = '.') => {
  const root = await realpath(project)
  const place = await realOf(resolve(project, path))
  const way = relative(root, place)
  if (way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way))
    throw new Error(`Caminho fora da pasta do projeto: ${path}`)
  return place
}

/** A path as the page and models write it: from the project's folder on. */
export const pathIn = async (project: string, place: string) =>
  relative(await realpath(project), place).replaceAll(sep, '/')
