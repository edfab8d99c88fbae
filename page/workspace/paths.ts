/** A path with forward slashes on every system, and none at its end. */
export const normalizedPath = (path: string) => path.replaceAll('\\', '/').replace(/(?<=.)\/+$/, '')

export const pathNames = (path: string) => path.split(/[/\\]/).filter(Boolean)

/** The last name in a path, or the whole path if it has none. */
export const nameOf = (path: string) => pathNames(path).at(-1) ?? path

/** A label for a path: its name, after that of the folder that contains it. */
export const labelOf = (path: string) => pathNames(path).slice(-2).join(' - ') || path

const isWorkspaceAbsolutePath = (path: string) => /^([/\\]|[a-z]:[/\\])/i.test(path)

/** The full path for one that a person or a model wrote, which may be relative to the linked folder. */
export const fullPath = (folder: string, path: string) =>
  isWorkspaceAbsolutePath(path) ? path : `${folder}/${path.replaceAll('\\', '/')}`

/** The names in a path, after resolving "." and "..". */
const resolvedNames = (path: string) => {
  const names: string[] = []
  for (const name of pathNames(path)) {
    if (name === '..') names.pop()
    else if (name !== '.') names.push(name)
  }
  return names
}

/** Whether a path is inside a folder, by its names alone. The desktop program checks where links lead. */
export const isInside = (folder: string, path: string) => {
  const names = resolvedNames(path)
  return resolvedNames(folder).every((name, at) => name === names[at])
}
