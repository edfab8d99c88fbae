import { now } from '../kernel/clock'
import { iconeLucide } from '../kernel/icon-names'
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
  /** A model made it that had read words of others: its name is none of the person's. */
  afterOthers?: boolean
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

interface Folders {
  folders: Folder[]
  /** The same as this device keeps them, as far as this window knows: whatever differs was changed here. */
  storedFolders: Map<string, Folder>
}
declare module '../kernel/state' {
  interface State extends Folders {}
}
accountState(() => ({ folders: [], storedFolders: new Map() }))

export const folderById = (id?: string | null) => state.folders.find(folder => folder.id === id)

/** What people named themselves stays as it is, also where it is a word of the program's. */
export const folderDisplayName = (folder?: Folder | null) => {
  const { id, name = '' } = folder ?? {}
  return DEFAULT_FOLDERS.some(own => own.id === id && own.name === name) ? t(name) : name
}

const clockOf = ({ updatedTs = 0 }: Folder) => updatedTs

/** Joins what the device keeps, which other windows change too, with what was changed here. */
const joinFolders = ({ folders, storedFolders: known }: Folders, stored: Folder[]) => {
  const mine = new Map(folders.map(folder => [folder.id, folder]))
  const changed = folders.filter(folder => !same(folder, known.get(folder.id)))
  const standing = stored.flatMap(theirs => {
    const own = mine.get(theirs.id)
    if (!own) return known.has(theirs.id) ? [] : [theirs]
    return [changed.includes(own) && clockOf(own) >= clockOf(theirs) ? own : theirs]
  })
  const ids = new Set(stored.map(({ id }) => id))
  return [...standing, ...changed.filter(({ id }) => !ids.has(id))]
}

/**
 * A folder as it was stored or received, with today's name of its icon. Everybody reads it so: windows that differed would
 * store it again and again, each in answer to the other.
 */
export const readFolder = (folder: Folder): Folder => ({ ...folder, icon: iconeLucide(folder.icon) })

/** The folders in this text of the device, or those that everybody begins with. */
const foldersIn = (key: string, text?: string) =>
  ((text && parsed<Folder[]>(key, text)) || DEFAULT_FOLDERS).map(readFolder)

const copiesOf = (folders: Folder[]) => new Map(folders.map(folder => [folder.id, { ...folder }]))

/** Takes up the folders as the device keeps them. */
export const takeFolders = (text?: string) => {
  const stored = foldersIn(storageKey('pendrel-folders'), text)
  state.folders = joinFolders(state, stored)
  state.storedFolders = copiesOf(stored)
}

/** Follows every change of the folders. What came from elsewhere is only stored: `push` is false. */
export const saveFolders = async (push = true) => {
  if (!ready()) return
  const key = storageKey('pendrel-folders')
  const { folders, storedFolders } = state
  const changed = push ? folders.filter(folder => !same(folder, storedFolders.get(folder.id))) : []
  for (const folder of changed) folder.updatedTs = Math.max(now(), clockOf(folder) + 1)
  const isHere = () => ready() && storageKey('pendrel-folders') === key
  let written = storedFolders
  const isStored = await write([key], ([before], isUnread) => {
    const mine = isHere() ? state : { folders, storedFolders }
    const stored = !before && isUnread ? [...mine.storedFolders.values()] : foldersIn(key, before)
    const joined = joinFolders(mine, stored)
    if (isHere()) state.folders = joined
    written = copiesOf(joined)
    return [JSON.stringify(joined)]
  })
  if (isStored && isHere()) state.storedFolders = written
  if (push) services.sync?.foldersChanged()
}
