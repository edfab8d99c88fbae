import { newQueue } from '../common/queue'
import { requesterOf } from './memory'

/** When `shouldPause` was first asked since other requests last had a turn; 0 if it wasn't. */
let busySince = 0

const resetBusySince = () => {
  busySince = 0
}

/** Whether the event loop has been blocked for over 10 ms. Long work checks this regularly, and awaits `pause` if so. */
export const shouldPause = () => {
  if (busySince) return performance.now() - busySince > 10
  busySince = performance.now()
  setImmediate(resetBusySince)
  return false
}

/** Milliseconds of long work done for each account, and when that was counted. It counts half as much a second later. */
const workByAccount = new Map<string, { time: number; at: number }>()

const recentWorkMs = (name: string) => {
  const { time, at } = workByAccount.get(name) ?? { time: 0, at: 0 }
  return time * 0.5 ** ((performance.now() - at) / 1000)
}

const count = (name: string, time: number) => {
  // The service's own work has no name, and isn't counted: so it comes first.
  if (!name) return
  const sum = recentWorkMs(name) + time
  workByAccount.delete(name)
  workByAccount.set(name, { time: sum, at: performance.now() })
  for (const oldest of workByAccount.keys()) {
    if (recentWorkMs(oldest) >= 1) break
    workByAccount.delete(oldest)
  }
}

/** Paused work, by the account that it is for. */
const pausedWork = new Map<string, (() => void)[]>()

/** The account whose work was resumed last. */
let lastResumed = ''

/**
 * How much time an account's work had lately; the lowest is resumed next. The service's own work, which is for everybody, comes
 * first, but never twice in a row while others wait: it may have no end.
 */
const rankOf = (name: string) => (name || lastResumed ? recentWorkMs(name) : Number.POSITIVE_INFINITY)

/** Resumes one piece of paused work. Other requests are served before the next one. */
const resumeNext = () => {
  const name = [...pausedWork.keys()].reduce((a, b) => (rankOf(b) < rankOf(a) ? b : a))
  lastResumed = name
  const jobs = pausedWork.get(name)!
  const next = jobs.shift()!
  if (!jobs.length) pausedWork.delete(name)
  if (pausedWork.size) setImmediate(resumeNext)
  resetBusySince()
  next()
}

/** Pauses long work until other requests were served. Resolves when its account's turn has come. */
export const pause = () =>
  new Promise<void>(done => {
    const { kind, name } = requesterOf()
    // All strangers together count as one.
    const requester = kind === 'accounts' ? name : kind
    if (busySince) count(requester, performance.now() - busySince)
    if (!pausedWork.size) setImmediate(resumeNext)
    const jobs = pausedWork.get(requester)
    if (jobs) jobs.push(done)
    else pausedWork.set(requester, [done])
    resetBusySince()
  })

/** Runs a generator to its end, and pauses at a `yield` when other requests have waited for too long. */
export const runWithPauses = async <Done>(work: Generator<unknown, Done>): Promise<Done> => {
  for (;;) {
    const { done, value } = work.next()
    if (done) return value
    if (shouldPause()) await pause()
  }
}

const queue = newQueue()

/** Runs jobs one after the other, in their order, and pauses between them when other requests have waited for too long. */
export const inQueue = <T>(job: () => T) =>
  queue(async () => {
    if (shouldPause()) await pause()
    return job()
  })
