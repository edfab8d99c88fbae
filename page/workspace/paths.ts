/** A path with "/" between its names, whatever the system writes, and none at its end. */
export const tidy = (path: string) => path.replaceAll('\\', '/').replace(/(?<=.)\/+$/, '')

export const names = (path: string) => path.split(/[/\\]/).filter(Boolean)

/** The last name of a path; all of it where it has none. */
export const nameOf = (path: string) => names(path).at(-1) ?? path

/** A path as people know it: with the folder that it lies in. */
export const labelOf = (path: string) => names(path).slice(-2).join(' - ') || path

const isWorkspaceAbsolutePath = (path: string) => /^([/\\]|[a-z]:[/\\])/i.test(path)

/** Where a path leads that a person or a model wrote, from the linked folder on. */
export const pathIn = (folder: string, path: string) =>
  isWorkspaceAbsolutePath(path) ? path : `${folder}/${path.replaceAll('\\', '/')}`

/** The names of a path once its "." and ".." are followed. */
const followed = (path: string) => {
  const way: string[] = []
  for (const name of names(path)) {
    if (name === '..') way.pop()
    else if (name !== '.') way.push(name)
  }
  return way
}

/** Whether a path leads into a folder; how links go on from there is for the shell to see. */
export const isInside = (folder: string, path: string) => {
  const place = followed(path)
  return followed(folder).every((name, at) => name === place[at])
}
