import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { clearUp } from '../threads/remains'
import type { Thread } from '../threads/thread'
import { buryThreads } from './deletions'
import { isApart, takeThreads, threadsByName } from './incoming'
import { follow, notStored, type Session, tryLater } from './session'

/** How many threads are downloaded at a time. They are stored in one write, and the page is drawn in between. */
const PAGE = 30

/** The threads that the cloud has in another version than this device, the latest first. */
const missing = ({ versions, ignoredVersions, deleting, writing }: Session) => {
  const known = threadsByName()
  const isHere = (version: number, thread?: Thread) => !!thread && (isApart(thread) || thread.sentTs === version)
  return [...versions]
    .filter(
      ([name, version]) => version > 0 && ignoredVersions.get(name) !== version && !isHere(version, known.get(name)),
    )
    .filter(([name]) => !deleting.has(name) && !writing.has(name))
    .sort(([, a], [, b]) => b - a)
}

/** Downloads and merges these threads. */
const bring = async (session: Session, names: string[]) => {
  const { live, at, versions, ignoredVersions } = session
  const trees = await Promise.all(names.map(async name => (await live.get(at(`threads/${name}`))).val()))
  const found = names.map((name, place): [string, unknown] => [name, trees[place]]).filter(([, tree]) => tree)
  // A thread that is gone although its version is still listed isn't looked for again.
  for (const [place, name] of names.entries()) if (!trees[place]) ignoredVersions.set(name, versions.get(name)!)
  if (!(await takeThreads(session, found))) throw notStored()
}

const bringPages = async (session: Session, pages = Number.POSITIVE_INFINITY) => {
  const tried = new Map<string, number>()
  for (let page = 0; page < pages && !session.ended; page++) {
    await buryThreads(session)
    const next = missing(session).filter(([name, version]) => tried.get(name) !== version)
    if (!next.length) break
    for (const [name, version] of next.slice(0, PAGE)) tried.set(name, version)
    await bring(
      session,
      next.slice(0, PAGE).map(([name]) => name),
    )
  }
}

/** Downloads what this device lacks, and removes what was deleted. Tries again in a minute if anything is still missing. */
export const bringMissing = (session: Session): Promise<void> => {
  session.isBehind = true
  const work = async () => {
    while (session.isBehind && !session.ended) {
      session.isBehind = false
      await bringPages(session)
    }
    if (missing(session).length) tryLater(session, bringMissing)
  }
  session.fetching ??= work()
    .catch(error => {
      if (!session.online || session.ended) return
      console.error('[Velmora sync] falha ao baixar threads', error)
      tryLater(session, bringMissing)
    })
    .finally(() => {
      session.fetching = undefined
      void clearUp()
      redraw()
    })
  return session.fetching
}

/**
 * Follows which threads the cloud has, and which were deleted. Resolves when deletions are carried out here and the newest
 * threads are merged; the others come later.
 */
export const followThreads = async (session: Session) => {
  const keep = (field: 'buried' | 'versions') => (found: Record<string, number> | null) => {
    const before = session[field].size
    session[field] = new Map(Object.entries(found ?? {}))
    // An erasure also deletes threads that were uploaded just after it, so they have to be uploaded again.
    if (session[field].size < before) session.isThinned = true
    if (!session.begun) return
    void bringMissing(session)
    // `sendSoon` also reports to the other devices that a deletion is carried out here.
    if (field === 'buried') services.sync?.sendSoon()
  }
  await Promise.all([follow(session, 'deletedThreads', keep('buried')), follow(session, 'versions', keep('versions'))])
  await bringPages(session, 1)
}

/** Downloads all threads again, in case this device's copies are damaged. */
export const bringAll = (session: Session) => {
  for (const thread of state.threads) if (thread.sentTs && !isApart(thread)) thread.sentTs = 1
  return bringPages(session)
}
