import { existsSync } from 'node:fs'
import { mkdir, readdir, stat } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { MAX_ENTRIES, type Workspace, type WorkspaceEntry } from '../common/desktop'
import { fileErrorMessage, IGNORED_FOLDERS, replaceFile } from './files'
import { isWithin, type PickedFolders, realPath } from './folders'
import { readTextFile, replacementFor } from './text-file'
import type { ProgramWindow } from './window'

const NOT_PICKED = 'esta pasta não foi escolhida neste computador.'
const JUST_CHANGED = 'este arquivo acaba de mudar.\n\nAplique de novo para ver o que muda agora.'

/** Turns an error into a message that the page shows. */
const resultOf = <Done extends object>(work: () => Promise<Done>) =>
  work().then(
    result => ({ success: true as const, ...result }),
    error => ({ success: false as const, error: fileErrorMessage(error) }),
  )

/** Lists everything below a folder, level by level. Links aren't followed: they may lead anywhere, or in a circle. */
const listTree = async (folder: string) => {
  const entries: WorkspaceEntry[] = []
  const folders = [folder]
  for (const parent of folders) {
    // A folder that can't be read is shown as empty.
    for (const entry of await readdir(parent, { withFileTypes: true }).catch(() => [])) {
      const isDirectory = entry.isDirectory()
      if (isDirectory && IGNORED_FOLDERS.includes(entry.name)) continue
      const path = join(parent, entry.name)
      const size = isDirectory
        ? 0
        : await stat(path).then(
            ({ size }) => size,
            () => 0,
          )
      entries.push({ name: entry.name, path, isDirectory, size })
      if (entries.length > MAX_ENTRIES) return entries
      if (isDirectory) folders.push(path)
    }
  }
  return entries
}

/** Gives the page access to the folders that threads are linked to. */
export const newWorkspace = (window: Pick<ProgramWindow, 'ask' | 'pickFolder'>, folders: PickedFolders): Workspace => {
  /** Resolves a path with all its links. Null if it is outside of `folder`, or without one, of all picked folders. */
  const resolveInside = (path: string, folder = path) => {
    const root = folders.resolve(folder)
    const target = folders.resolve(path)
    // Writing would create the folder again, where nobody would look for the file.
    if (root && folder !== path && !existsSync(root)) throw new Error('a pasta vinculada não existe mais neste lugar.')
    return root && target && isWithin(root, target) ? target : null
  }
  const resolveOrThrow = (path: string, folder = path) => {
    const target = resolveInside(path, folder)
    if (target) return target
    throw new Error(folders.resolve(folder) ? 'isto fica fora da pasta vinculada.' : NOT_PICKED)
  }

  /** Asks whether a file outside of the folder may be written. Resolves to the version whose diff the person has seen. */
  const askOutside = async (target: string, text: string) => {
    // The page learns only after a yes whether there is a file, and why it can't be replaced.
    const { from, change } = await replacementFor(target, text).catch(() => ({ from: null, change: undefined }))
    const isAllowed = await window.ask({
      title: 'Salvar fora da pasta vinculada?',
      text: 'O Velmora quer gravar este arquivo no seu computador. Se ele já existe, o conteúdo atual será substituído.',
      command: target,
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
      const target = resolveOrThrow(folder)
      // The page gets paths that begin with `folder` as it wrote it, even if that is a link.
      const entries = await listTree(target)
      return entries.map(entry => ({ ...entry, path: folder + entry.path.slice(target.length) }))
    },
    createFolder: (path, folder) =>
      resultOf(async () => {
        await mkdir(resolveOrThrow(path, folder), { recursive: true })
        return {}
      }),
    async readFile(path, folder) {
      try {
        const { text, version, isPart, isBinary } = await readTextFile(resolveOrThrow(path, folder))
        return isBinary ? { type: 'binary' } : { type: 'text', content: text, version, isPart }
      } catch (error) {
        return { type: 'error', error: fileErrorMessage(error) }
      }
    },
    compareFile: (path, text, folder) =>
      resultOf(async () => {
        const target = resolveInside(path, folder)
        const { from, change } = target ? await replacementFor(target, text) : { from: null }
        return { from, change }
      }),
    writeFile: (path, text, folder, from = null) =>
      resultOf(async () => {
        const inside = resolveInside(path, folder)
        const target = inside ?? (isAbsolute(path) ? realPath(path) : null)
        if (!target) throw new Error(NOT_PICKED)
        const seenVersion = inside ? from : await askOutside(target, text)
        const { bytes, version, from: currentVersion } = await replacementFor(target, text)
        if (currentVersion !== seenVersion) throw new Error(JUST_CHANGED)
        await replaceFile(target, bytes)
        return { version }
      }),
  }
}
