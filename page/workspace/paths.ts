/** A path with forward slashes on every system, and none at its end. */
export const tidy = (path: string) => path.replaceAll('\\', '/').replace(/(?<=.)\/+$/, '')

export const names = (path: string) => path.split(/[/\\]/).filter(Boolean)

/** The last name in a path, or the whole path if it has none. */
export const nameOf = (path: string) => names(path).at(-1) ?? path

/** A label for a path: its name, after that of the folder that contains it. */
export const labelOf = (path: string) => names(path).slice(-2).join(' - ') || path

const isWorkspaceAbsolutePath = (path: string) => /^([/\\]|[a-z]:[/\\])/i.test(path)

/** The full path for one that a person or a model wrote, which may be relative to the linked folder. */
export const pathIn = (folder: string, path: string) =>
  isWorkspaceAbsolutePath(path) ? path : `${folder}/${path.replaceAll('\\', '/')}`

/** The names in a path, after resolving "." and "..". */
const followed = (path: string) => {
  const way: string[] = []
  for (const name of names(path)) {
    if (name === '..') way.pop()
    else if (name !== '.') way.push(name)
  }
  return way
}

/** Whether a path is inside a folder, by its names alone. The desktop program checks where links lead. */
export const isInside = (folder: string, path: string) => {
  const place = followed(path)
  return followed(folder).every((name, at) => name === place[at])
}
