import { now } from '../kernel/clock'
import { t } from '../kernel/language'
import { services } from '../kernel/services'
import { accountState, state } from '../kernel/state'
import { same } from './changes'
import { parsed, ready, storageKey, write } from './device'

/** A project of the person's, shown under "Projetos". Threads point to it by its id. */
export interface Folder {
  id: string
  /** The defaults keep their Portuguese names, and are translated when shown. */
  name: string
  icon: string
  color: string
  updatedTs?: number
}

export const DEFAULT_FOLDERS: Folder[] = [
  { id: 'pessoal', name: 'Pessoal', icon: 'user', color: '#7c6ff7' },
  { id: 'trabalho', name: 'Trabalho', icon: 'briefcase', color: '#3a9b8e' },
  { id: 'lazer', name: 'Lazer', icon: 'gamepad-2', color: '#c79a3a' },
]

export const FOLDER_ICONS =
  `folder user briefcase gamepad-2 heart lightbulb rocket palette code book music camera flask-conical graduation-cap star`.split(
    ' ',
  )

declare module '../kernel/state' {
  interface State {
    folders: Folder[]
  }
}
accountState(() => ({ folders: [] }))

export const folderById = (id?: string | null) => state.folders.find(folder => folder.id === id)

export const folderDisplayName = (folder?: Folder | null) => (folder?.name ? t(folder.name) : '')

/** Follows every change of the folders. What came from elsewhere is only stored: `push` is false. */
export const saveFolders = async (push = true) => {
  if (!ready()) return
  const key = storageKey('pendrel-folders')
  await write([key], ([before]) => {
    const old = (before && parsed<Folder[]>(key, before)) || DEFAULT_FOLDERS
    for (const folder of push ? state.folders : []) {
      const was = old.find(({ id }) => id === folder.id)
      const { updatedTs } = was ?? folder
      if (!same({ ...folder, updatedTs }, was)) folder.updatedTs = Math.max(now(), (updatedTs ?? 0) + 1)
    }
    return [JSON.stringify(state.folders)]
  })
  if (push) services.sync?.foldersChanged()
}
