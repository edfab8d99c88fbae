import type { IconName } from '../kernel/icon'
import { iconeLucide } from '../kernel/icon-names'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { accountState, state } from '../kernel/state'
import { parsed, storageKey, write } from './device'

/** A project of the person's, shown under "Projetos". Threads point to it by its id. */
export interface Folder {
  id: string
  /** The defaults keep their Portuguese names, and are translated when shown. */
  name: string
  icon: IconName
  color: string
  /** When it was made: an erasure of the account takes all that is older. */
  updatedTs?: number
  /** A model made it that had read words of others: its name is none of the person's. */
  afterOthers?: boolean
}

export const DEFAULT_FOLDERS: Folder[] = [
  { id: 'pessoal', name: 'Pessoal', icon: 'user', color: '#7c6ff7' },
  { id: 'trabalho', name: 'Trabalho', icon: 'briefcase', color: '#3a9b8e' },
  { id: 'lazer', name: 'Lazer', icon: 'gamepad-2', color: '#c79a3a' },
]

export const FOLDER_ICONS: IconName[] = [
  'folder',
  'user',
  'briefcase',
  'gamepad-2',
  'heart',
  'lightbulb',
  'rocket',
  'palette',
  'code',
  'book',
  'music',
  'camera',
  'flask-conical',
  'graduation-cap',
  'star',
]

declare module '../kernel/state' {
  interface State {
    folders: Folder[]
  }
}
accountState(() => ({ folders: [] }))

export const folderById = (id?: string | null) => state.folders.find(folder => folder.id === id)

/** What people named themselves stays as it is, also where it is a word of the program's. */
export const folderDisplayName = (folder?: Folder | null) => {
  const { id, name = '' } = folder ?? {}
  return DEFAULT_FOLDERS.some(own => own.id === id && own.name === name) ? t(name) : name
}

/** Where a thread stands, in words. */
export const projectName = (folder?: Folder) => (folder ? folderDisplayName(folder) : t('Sem projeto'))

/**
 * A folder as it was stored or received, with today's name of its icon. Everybody reads it so: windows that differed would
 * store it again and again, each in answer to the other.
 */
export const readFolder = (folder: Folder): Folder => ({ ...folder, icon: iconeLucide(folder.icon) })

/** The folders in this text of the device, or those that everybody begins with. */
const foldersIn = (key: string, text?: string) =>
  ((text && parsed<Folder[]>(key, text)) || DEFAULT_FOLDERS).map(readFolder)

/** Takes up the folders as the device keeps them. */
export const takeFolders = (text?: string) => {
  state.folders = foldersIn(storageKey('pendrel-folders'), text)
}

/**
 * Changes the account's folders: here at once, and on the device whatever other windows have made of them. Twice is the same as
 * once. Once made, a folder stays as it is until it is removed.
 */
export const changeFolders = async (change: (folders: Folder[]) => Folder[]) => {
  const user = state.currentUser
  const key = storageKey('pendrel-folders')
  const show = () => {
    state.folders = change(state.folders)
    redraw()
  }
  show()
  const { folders } = state
  await write([key], ([before], isUnread) => {
    const stored = !before && isUnread ? folders : foldersIn(key, before)
    return [JSON.stringify(change(stored))]
  })
  if (state.currentUser !== user) return
  // News of another window, which didn't know of it, may have come in between.
  show()
  services.sync?.sendSoon()
}
