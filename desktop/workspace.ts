import { existsSync } from 'node:fs'
import { mkdir, readdir, stat } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { MOST_ENTRIES, type Workspace, type WorkspaceEntry } from '../common/desktop'
import { IGNORED, problemOf, replaceFile } from './files'
import { type Folders, isWithin, realPath } from './folders'
import { readTextFile, replacementFor } from './text-file'
import type { ProgramWindow } from './window'

const notPicked = 'esta pasta não foi escolhida neste computador.'
const changed = 'este arquivo acaba de mudar.\n\nAplique de novo para ver o que muda agora.'

/** Turns an error into a message that the page shows. */
const tried = <Done extends object>(work: () => Promise<Done>) =>
  work().then(
    done => ({ success: true as const, ...done }),
    error => ({ success: false as const, error: problemOf(error) }),
  )

/** Lists everything below a folder, level by level. Links aren't followed: they may lead anywhere, or in a circle. */
const listTree = async (folder: string) => {
  const entries: WorkspaceEntry[] = []
  const folders = [folder]
  for (const place of folders) {
    // A folder that can't be read is shown as empty.
    for (const entry of await readdir(place, { withFileTypes: true }).catch(() => [])) {
      const isDirectory = entry.isDirectory()
      if (isDirectory && IGNORED.includes(entry.name)) continue
      const path = join(place, entry.name)
      const size = isDirectory
        ? 0
        : await stat(path).then(
            ({ size }) => size,
            () => 0,
          )
      entries.push({ name: entry.name, path, isDirectory, size })
      if (entries.length > MOST_ENTRIES) return entries
      if (isDirectory) folders.push(path)
    }
  }
  return entries
}

/** Gives the page access to the folders that threads are linked to. */
export const newWorkspace = (window: Pick<ProgramWindow, 'ask' | 'pickFolder'>, folders: Folders): Workspace => {
  /** Resolves a path with all its links. Null if it is outside of `folder`, or without one, of all picked folders. */
  const find = (path: string, folder = path) => {
    const root = folders.find(folder)
    const place = folders.find(path)
    // Writing would create the folder again, where nobody would look for the file.
    if (root && folder !== path && !existsSync(root)) throw new Error('a pasta vinculada não existe mais neste lugar.')
    return root && place && isWithin(root, place) ? place : null
  }
  const placeIn = (path: string, folder = path) => {
    const place = find(path, folder)
    if (place) return place
    throw new Error(folders.find(folder) ? 'isto fica fora da pasta vinculada.' : notPicked)
  }

  /** Asks whether a file outside of the folder may be written. Resolves to the version whose diff the person has seen. */
  const askOutside = async (place: string, text: string) => {
    // The page learns only after a yes whether there is a file, and why it can't be replaced.
    const { from, change } = await replacementFor(place, text).catch(() => ({ from: null, change: undefined }))
    const isAllowed = await window.ask({
      title: 'Salvar fora da pasta vinculada?',
      text: 'O Velmora quer gravar este arquivo no seu computador. Se ele já existe, o conteúdo atual será substituído.',
      command: place,
      change,
      yes: 'Salvar',
      no: 'Não salvar',
    })
    if (!isAllowed) throw new Error('você não permitiu salvar neste lugar.')
    return from
  }

  return {
    selectFolder: window.pickFolder,
    async readTree(folder) {
      const place = placeIn(folder)
      // The page gets paths that begin with `folder` as it wrote it, even if that is a link.
      const entries = await listTree(place)
      return entries.map(entry => ({ ...entry, path: folder + entry.path.slice(place.length) }))
    },
    createFolder: (path, folder) =>
      tried(async () => {
        await mkdir(placeIn(path, folder), { recursive: true })
        return {}
      }),
    async readFile(path, folder) {
      try {
        const { text, version, isPart, isBinary } = await readTextFile(placeIn(path, folder))
        return isBinary ? { type: 'binary' } : { type: 'text', content: text, version, isPart }
      } catch (error) {
        return { type: 'error', error: problemOf(error) }
      }
    },
    compareFile: (path, text, folder) =>
      tried(async () => {
        const place = find(path, folder)
        const { from, change } = place ? await replacementFor(place, text) : { from: null }
        return { from, change }
      }),
    writeFile: (path, text, folder, from = null) =>
      tried(async () => {
        const inside = find(path, folder)
        const place = inside ?? (isAbsolute(path) ? realPath(path) : null)
        if (!place) throw new Error(notPicked)
        const seen = inside ? from : await askOutside(place, text)
        const { bytes, version, from: present } = await replacementFor(place, text)
        if (present !== seen) throw new Error(changed)
        await replaceFile(place, bytes)
        return { version }
      }),
  }
}
