import type { IconName } from '../kernel/icon'
import { iconeLucide } from '../kernel/icon-names'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { accountState, state } from '../kernel/state'
import { parseRecord, storageKey, write } from './device'

/** A project of the person's, shown under "Projetos". Threads point to it by its id. */
export interface Folder {
  id: string
  /** The defaults keep their Portuguese names, and are translated when shown. */
  name: string
  icon: IconName
  color: string
  /** Creation time in ms. Erasing the account's cloud data also removes all folders that are older. */
  updatedTs?: number
  /** The concierge created the folder after reading other people's texts, and the name isn't the person's own. */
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

/** Translates the names of the default folders. A name that a person gave stays as it is, even if it has a translation. */
export const folderDisplayName = (folder?: Folder | null) => {
  const { id, name = '' } = folder ?? {}
  return DEFAULT_FOLDERS.some(own => own.id === id && own.name === name) ? t(name) : name
}

/** The name of a thread's project, as people read it. */
export const projectName = (folder?: Folder) => (folder ? folderDisplayName(folder) : t('Sem projeto'))

/**
 * A stored or received folder, with the current name of its icon. All readers have to use this: windows that saw different icons
 * would overwrite each other's folders forever.
 */
export const withCurrentIcon = (folder: Folder): Folder => ({ ...folder, icon: iconeLucide(folder.icon) })

/** Parses stored folders. If there are none, or they can't be read, returns the default ones. */
const parseFolders = (key: string, text?: string) =>
  ((text && parseRecord<Folder[]>(key, text)) || DEFAULT_FOLDERS).map(withCurrentIcon)

/** Shows the folders that the device has stored. */
export const showFolders = (text?: string) => {
  state.folders = parseFolders(storageKey('pendrel-folders'), text)
}

/**
 * Changes the account's folders: here at once, and on the device, where other windows may have changed them. `change` is called
 * several times, so doing it twice must equal doing it once. It may add and remove folders, but not edit them.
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
    const stored = !before && isUnread ? folders : parseFolders(key, before)
    return [JSON.stringify(change(stored))]
  })
  if (state.currentUser !== user) return
  // Another window's change may have replaced `state.folders` meanwhile.
  show()
  services.sync?.sendSoon()
}
