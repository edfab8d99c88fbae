import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { deleteLeftovers } from '../threads/leftovers'
import type { Thread } from '../threads/thread'
import { removeDeletedThreads } from './deletions'
import { isLocalOnly, mergeCloudThreads, threadsBySyncId } from './incoming'
import { notStoredError, type Session, tryLater, watchPath } from './session'

/** How many threads are downloaded at a time. They are stored in one write, and the page is drawn in between. */
const THREADS_AT_ONCE = 30

/** The threads that the cloud has in another version than this device, the latest first. */
const missingVersions = ({ versions, ignoredVersions, deleting, uploading }: Session) => {
  const threads = threadsBySyncId()
  const isHere = (version: number, thread?: Thread) => !!thread && (isLocalOnly(thread) || thread.sentTs === version)
  return [...versions]
    .filter(
      ([syncId, version]) =>
        version > 0 && ignoredVersions.get(syncId) !== version && !isHere(version, threads.get(syncId)),
    )
    .filter(([syncId]) => !deleting.has(syncId) && !uploading.has(syncId))
    .sort(([, a], [, b]) => b - a)
}

/** Whether the cloud has threads that this device never had, rather than only later versions of those that are here. */
export const lacksThreads = (session: Session) => {
  const threads = threadsBySyncId()
  return missingVersions(session).some(([syncId]) => !threads.has(syncId))
}

/** Downloads and merges these threads. */
const downloadThreads = async (session: Session, syncIds: string[]) => {
  const { live, at, versions, ignoredVersions } = session
  const trees = await Promise.all(syncIds.map(async syncId => (await live.get(at(`threads/${syncId}`))).val()))
  const found = syncIds.map((syncId, place): [string, unknown] => [syncId, trees[place]]).filter(([, tree]) => tree)
  // A thread that is gone although its version is still listed isn't looked for again.
  for (const [place, syncId] of syncIds.entries()) if (!trees[place]) ignoredVersions.set(syncId, versions.get(syncId)!)
  if (!(await mergeCloudThreads(session, found))) throw notStoredError()
}

const downloadPages = async (session: Session, pages = Number.POSITIVE_INFINITY) => {
  const tried = new Map<string, number>()
  for (let page = 0; page < pages && !session.ended; page++) {
    await removeDeletedThreads(session)
    const next = missingVersions(session).filter(([syncId, version]) => tried.get(syncId) !== version)
    if (!next.length) break
    for (const [syncId, version] of next.slice(0, THREADS_AT_ONCE)) tried.set(syncId, version)
    await downloadThreads(
      session,
      next.slice(0, THREADS_AT_ONCE).map(([syncId]) => syncId),
    )
  }
}

/** Downloads what this device lacks, and removes what was deleted. Tries again in a minute if anything is still missing. */
export const downloadMissing = (session: Session): Promise<void> => {
  session.hasCloudChanged = true
  const work = async () => {
    while (session.hasCloudChanged && !session.ended) {
      session.hasCloudChanged = false
      await downloadPages(session)
    }
    if (missingVersions(session).length) tryLater(session, downloadMissing)
  }
  session.fetching ??= work()
    .catch(error => {
      if (!session.online || session.ended) return
      console.error('[Velmora sync] falha ao baixar threads', error)
      tryLater(session, downloadMissing)
    })
    .finally(() => {
      session.fetching = undefined
      void deleteLeftovers()
      redraw()
    })
  return session.fetching
}

/**
 * Follows which threads the cloud has, and which were deleted. Resolves when deletions are carried out here and the newest
 * threads are merged; the others come later.
 */
export const followThreads = async (session: Session) => {
  const handlerFor = (field: 'buried' | 'versions') => (found: Record<string, number> | null) => {
    const before = session[field].size
    session[field] = new Map(Object.entries(found ?? {}))
    // An erasure also deletes threads that were uploaded just after it, so they have to be uploaded again.
    if (session[field].size < before) session.mayCloudLackThreads = true
    if (!session.hasPulled) return
    void downloadMissing(session)
    // `sendSoon` also reports to the other devices that a deletion is carried out here.
    if (field === 'buried') services.sync?.sendSoon()
  }
  await Promise.all([
    watchPath(session, 'deletedThreads', handlerFor('buried')),
    watchPath(session, 'versions', handlerFor('versions')),
  ])
  await downloadPages(session, 1)
}

/** Downloads all threads again, in case this device's copies are damaged. */
export const downloadAll = (session: Session) => {
  for (const thread of state.threads) if (thread.sentTs && !isLocalOnly(thread)) thread.sentTs = 1
  return downloadPages(session)
}
