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

/** Whatever goes wrong is for the person to read. */
const tried = <Done extends object>(work: () => Promise<Done>) =>
  work().then(
    done => ({ success: true as const, ...done }),
    error => ({ success: false as const, error: problemOf(error) }),
  )

/** Everything below a folder, level by level. Links are listed and not followed: they may lead anywhere, or in a circle. */
const listTree = async (folder: string) => {
  const entries: WorkspaceEntry[] = []
  const folders = [folder]
  for (const place of folders) {
    // One that can't be read has nothing to show.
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

/** Serves the folders that threads are linked to. */
export const newWorkspace = (window: Pick<ProgramWindow, 'ask' | 'pickFolder'>, folders: Folders): Workspace => {
  /** Where something of a folder really is, null where a link leads out of it. Without a folder, any picked one will do. */
  const find = (path: string, folder = path) => {
    const root = folders.find(folder)
    const place = folders.find(path)
    // It isn't made anew: nobody would look for the file there.
    if (root && folder !== path && !existsSync(root)) throw new Error('a pasta vinculada não existe mais neste lugar.')
    return root && place && isWithin(root, place) ? place : null
  }
  const placeIn = (path: string, folder = path) => {
    const place = find(path, folder)
    if (place) return place
    throw new Error(folders.find(folder) ? 'isto fica fora da pasta vinculada.' : notPicked)
  }

  /** Lets the person allow a file outside of the folder, and answers which text of it they have seen go. */
  const askOutside = async (place: string, text: string) => {
    // What lies there, and why it can't be replaced, is for the page only then.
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
      // Under the name by which the page knows it, which may lead through a link.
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
