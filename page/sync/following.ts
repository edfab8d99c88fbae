import { now } from '../kernel/clock'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import type { Thread } from '../threads/thread'
import { isApart, takeCurrent, takeThreads } from './incoming'
import { listen, notStored, type Progress, type Session } from './session'

/** So many threads come at a time: the page is drawn in between, and the device writes once for all of them. */
const PAGE = 30

const keyOf = (session: Session) => `pendrel-sync:${session.uid}`

export const readProgress = async (session: Session) => {
  const stored = await storage.get(keyOf(session))
  if (stored) Object.assign(session.progress, JSON.parse(stored.value) as Progress)
  const { newest } = session.progress
  // A device whose threads were cleared begins again, and so does one that followed a service whose clock was fast.
  if (!newest || newest > now() || !state.threads.some(thread => thread.sentTs)) {
    Object.assign(session.progress, { newest: 0, rest: [] })
  }
}

export const keepProgress = (session: Session) => storage.set(keyOf(session), JSON.stringify(session.progress))

const leftOf = (session: Session) => `pendrel-left:${session.uid}/`

/** Notes a copy whose thread goes on here under another name: it is still to come as a thread of its own. */
export const leaveCopy = (session: Session, syncId: string) => storage.set(leftOf(session) + syncId, '')

/** Takes up the copies that their threads here have left behind. */
export const takeLeft = async (session: Session) => {
  const place = leftOf(session)
  for (const { key } of await storage.all(place)) {
    const syncId = key.slice(place.length)
    await takeCurrent(session, syncId)
    // Another window may have noted it just now, and be about to give its thread the new name.
    if (!state.threads.some(thread => thread.syncId === syncId && isApart(thread))) await storage.delete(key)
  }
}

const arrivalOf = (tree: unknown) => (tree as Thread).sentTs ?? null

const byArrival = ({ live, at }: Session) => live.query(at('threads'), live.orderByChild('sentTs'))

/** Brings the next older threads. */
const fetchPage = async (session: Session) => {
  const { live, progress } = session
  const from = progress.rest!
  const before = from.length ? [live.endBefore(...from)] : []
  const page = await live.get(live.query(byArrival(session), ...before, live.limitToLast(PAGE)))
  const found: [syncId: string, tree: unknown][] = []
  page.forEach(child => void found.unshift([child.key!, child.val()]))
  if (!(await takeThreads(session, found, true))) throw notStored()
  if (session.ended) return
  if (found.length) progress.newest ||= arrivalOf(found[0][1]) ?? 0
  // Meanwhile somebody may have asked for all of them again.
  if (progress.rest !== from) return
  const last = found.at(-1)
  progress.rest = last && found.length === PAGE ? [arrivalOf(last[1]), last[0]] : null
  await keepProgress(session)
}

/**
 * Follows the account's threads in the cloud, as far as the device does not have them yet. Resolves when the newest are
 * there; `fetchRest` brings the others.
 */
export const followThreads = async (session: Session) => {
  const { live, progress } = session
  if (!progress.newest) await fetchPage(session)
  const arrived = new Map<string, unknown>()
  // What could not be stored comes again at the next start, with all that came after it.
  let stored = true
  const take = async () => {
    while (arrived.size && !session.ended) {
      // After a pause the changed ones are told last, though the progress counts on the order of their arrival.
      const some = [...arrived].sort(([, a], [, b]) => (arrivalOf(a) ?? 0) - (arrivalOf(b) ?? 0)).slice(0, PAGE)
      for (const [syncId] of some) arrived.delete(syncId)
      stored = (await takeThreads(session, some)) && stored
      if (!stored || session.ended) continue
      progress.newest = Math.max(progress.newest, ...some.map(([, tree]) => arrivalOf(tree) ?? 0))
      await keepProgress(session)
    }
    session.merging = undefined
  }
  await listen(session, live.query(byArrival(session), live.startAt(progress.newest)), (syncId, tree) => {
    if (!tree) return
    arrived.set(syncId, tree)
    session.merging ??= Promise.resolve().then(take)
  })
  await session.merging
}

const fetchAll = async (session: Session) => {
  while (session.progress.rest && !session.ended) await fetchPage(session)
}

/** Brings all older threads that the device does not have yet. */
export const fetchRest = (session: Session) => {
  session.fetching ??= fetchAll(session).finally(() => {
    session.fetching = undefined
  })
  return session.fetching
}
