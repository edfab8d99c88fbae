import { state } from '../kernel/state'
import { isEqual } from '../threads/changes'
import { changeFolders, DEFAULT_FOLDERS, type Folder, withCurrentIcon } from '../threads/folder'
import { fromCloud, toCloud } from './encoding'
import { type Session, watchPath } from './session'

/** Merges what the cloud has into the folders of this device. */
export const mergeFolders = async ({ deleting, wiped, folders: { present, buried } }: Session) => {
  const isKept = ({ id, updatedTs = 0 }: Folder) =>
    !buried.has(id) && !deleting.has(id) && (!wiped || updatedTs > wiped)
  const merge = (folders: Folder[]) => {
    // The default folders stay in front, even after an erasure of the account.
    const all = [...DEFAULT_FOLDERS, ...folders, ...present.values()]
    return [...new Map(all.map(folder => [folder.id, folder])).values()].filter(isKept)
  }
  if (!isEqual(merge(state.folders), state.folders)) await changeFolders(merge)
}

/** Follows the account's folders in the cloud. Resolves when they have been merged. */
export const followFolders = async (session: Session) => {
  const { folders } = session
  const merge = () => session.hasPulled && mergeFolders(session)
  await Promise.all([
    watchPath(session, 'deletedFolders', (found: object | null) => {
      folders.buried = new Set(Object.keys(found ?? {}))
      return merge()
    }),
    watchPath(session, 'folders', (found: object | null) => {
      const entries = Object.entries(found ?? {})
      folders.present = new Map(
        entries.map(([id, tree]) => [id, withCurrentIcon({ ...(fromCloud(tree) as Folder), id })]),
      )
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
