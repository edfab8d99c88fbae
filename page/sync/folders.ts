import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { same } from '../threads/changes'
import { type Folder, readFolder, saveFolders } from '../threads/folder'
import { storeThread } from '../threads/store'
import type { Thread } from '../threads/thread'
import { firstFolders, nextName } from './deletions'
import { fromCloud, toCloud } from './record'
import { listen, type Session } from './session'

const clockOf = (folder?: Folder) => folder?.updatedTs ?? 0

const relink = (from: string, to: string | null) => {
  const linked = state.threads.filter(thread => thread.folder === from)
  const change = async (thread: Thread) => {
    thread.folder = to
    await storeThread(thread)
    services.sync?.threadChanged(thread)
  }
  return Promise.all(linked.map(change))
}

/** Merges what the cloud has into the folders of this device: the later copy stands. */
export const mergeFolders = async ({ deleting, wiped, folders: { present, buried } }: Session) => {
  const isErased = (folder: Folder) => wiped > 0 && clockOf(folder) <= wiped
  let changed = state.folders.some(isErased)
  if (changed) {
    const first = firstFolders(wiped).filter(({ id }) => state.folders.some(one => one.id === id && isErased(one)))
    state.folders = [...first, ...state.folders.filter(folder => !isErased(folder))]
  }
  for (const [id, folder] of present) {
    if (buried.has(id) || deleting.has(id) || isErased(folder)) continue
    const mine = state.folders.find(one => one.id === id)
    if (mine && (clockOf(folder) < clockOf(mine) || same(folder, mine))) continue
    if (mine) Object.assign(mine, folder)
    else state.folders.push({ ...folder })
    changed = true
  }
  for (const [id, at] of buried) {
    const mine = state.folders.find(one => one.id === id)
    if (!mine) continue
    // Changed after its deletion, it goes on under another name, since nobody takes up the old one.
    const next = clockOf(mine) > at ? nextName(id) : null
    const twin = state.folders.find(folder => folder.id === next)
    if (next && !twin) mine.id = next
    else state.folders = state.folders.filter(one => one !== mine)
    if (next && twin && clockOf(mine) > clockOf(twin)) Object.assign(twin, mine, { id: next })
    if (next) services.sync?.foldersChanged()
    if (state.currentFolder === id) state.currentFolder = next
    await relink(id, next)
    changed = true
  }
  if (!changed) return
  await saveFolders(false)
  redraw()
}

/** Follows the account's folders in the cloud. Resolves when they have been merged. */
export const followFolders = async (session: Session) => {
  const { present, buried } = session.folders
  let merging: Promise<void> | undefined
  const merge = () => {
    merging ??= Promise.resolve().then(() => {
      merging = undefined
      return session.ended ? undefined : mergeFolders(session)
    })
  }
  const keep =
    <T>(map: Map<string, T>, read: (value: unknown, id: string) => T) =>
    (id: string, value: unknown) => {
      if (value === null) {
        map.delete(id)
        // An erasure takes away even what came just after it.
        services.sync?.foldersChanged()
      } else map.set(id, read(value, id))
      merge()
    }
  await Promise.all([
    listen(session, session.at('deletedFolders'), keep(buried, Number)),
    listen(
      session,
      session.at('folders'),
      keep(present, (value, id) => readFolder({ ...(fromCloud(value) as Folder), id })),
    ),
  ])
  await merging
}

/** Sends up the folders that are newer here. An id that can't be a key in the live database stays here. */
export const sendFolders = async ({ live, at, ended, folders: { present, buried } }: Session) => {
  const newer = state.folders.filter(
    folder =>
      /^[^.$#[\]/]+$/.test(folder.id) &&
      !buried.has(folder.id) &&
      !(present.has(folder.id) && clockOf(folder) <= clockOf(present.get(folder.id))),
  )
  const send = (folder: Folder) => {
    const record = toCloud(folder)
    return live.runTransaction(
      at(`folders/${folder.id}`),
      (tree: Folder | null) => (ended || (tree && clockOf(tree) >= clockOf(folder)) ? undefined : record),
      { applyLocally: false },
    )
  }
  await Promise.all(newer.map(send))
}
