import { state } from '../kernel/state'
import { same } from '../threads/changes'
import { changeFolders, DEFAULT_FOLDERS, type Folder, readFolder } from '../threads/folder'
import { fromCloud, toCloud } from './record'
import { follow, type Session } from './session'

/** Merges what the cloud has into the folders of this device. */
export const mergeFolders = async ({ deleting, wiped, folders: { present, buried } }: Session) => {
  const stands = ({ id, updatedTs = 0 }: Folder) =>
    !buried.has(id) && !deleting.has(id) && (!wiped || updatedTs > wiped)
  const merge = (folders: Folder[]) => {
    // The default folders stay in front, even after an erasure of the account.
    const all = [...DEFAULT_FOLDERS, ...folders, ...present.values()]
    return [...new Map(all.map(folder => [folder.id, folder])).values()].filter(stands)
  }
  if (!same(merge(state.folders), state.folders)) await changeFolders(merge)
}

/** Follows the account's folders in the cloud. Resolves when they have been merged. */
export const followFolders = async (session: Session) => {
  const { folders } = session
  const merge = () => session.begun && mergeFolders(session)
  await Promise.all([
    follow(session, 'deletedFolders', (found: object | null) => {
      folders.buried = new Set(Object.keys(found ?? {}))
      return merge()
    }),
    follow(session, 'folders', (found: object | null) => {
      const entries = Object.entries(found ?? {})
      folders.present = new Map(entries.map(([id, tree]) => [id, readFolder({ ...(fromCloud(tree) as Folder), id })]))
      return merge()
    }),
  ])
  await mergeFolders(session)
}

/** Uploads the folders that the cloud lacks. One whose id can't be a key in the live database stays here. */
export const sendFolders = async ({ live, at, folders: { present, buried } }: Session) => {
  const unsent = state.folders.filter(({ id }) => /^[^.$#[\]/]+$/.test(id) && !buried.has(id) && !present.has(id))
  if (unsent.length) await live.update(at('folders'), Object.fromEntries(unsent.map(one => [one.id, toCloud(one)])))
}
