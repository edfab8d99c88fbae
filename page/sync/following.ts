import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { clearUp } from '../threads/remains'
import type { Thread } from '../threads/thread'
import { buryThreads } from './deletions'
import { isApart, takeThreads, threadsByName } from './incoming'
import { follow, notStored, type Session, tryLater } from './session'

/** So many threads come at a time: the page is drawn in between, and the device writes once for all of them. */
const PAGE = 30

/** The threads that the cloud has in another version than this device, those first that changed last. */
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

/** Brings these threads as the cloud has them now. */
const bring = async (session: Session, names: string[]) => {
  const { live, at, versions, ignoredVersions } = session
  const trees = await Promise.all(names.map(async name => (await live.get(at(`threads/${name}`))).val()))
  const found = names.map((name, place): [string, unknown] => [name, trees[place]]).filter(([, tree]) => tree)
  // What went without an end of its version is not looked for again.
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

/** Brings whatever this device lacks, and takes away what was deleted. What can't be taken in now is looked for again. */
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
 * Follows which threads the cloud has, and which were deleted. Resolves when that is carried out here and the newest
 * threads have come; the others come after that.
 */
export const followThreads = async (session: Session) => {
  const keep = (field: 'buried' | 'versions') => (found: Record<string, number> | null) => {
    const before = session[field].size
    session[field] = new Map(Object.entries(found ?? {}))
    // An erasure takes away even what came just after it.
    if (session[field].size < before) session.isThinned = true
    if (!session.begun) return
    void bringMissing(session)
    // The others hear that a deletion is carried out here.
    if (field === 'buried') services.sync?.sendSoon()
  }
  await Promise.all([follow(session, 'deletedThreads', keep('buried')), follow(session, 'versions', keep('versions'))])
  await bringPages(session, 1)
}

/** Brings all threads again, in case this device's copies were damaged. */
export const bringAll = (session: Session) => {
  for (const thread of state.threads) if (thread.sentTs && !isApart(thread)) thread.sentTs = 1
  return bringPages(session)
}
