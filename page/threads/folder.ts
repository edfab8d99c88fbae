import { t } from '../kernel/language'
import { accountState, state } from '../kernel/state'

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
