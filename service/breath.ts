import { newLine } from '../common/line'
import { askerOf } from './memory'

/** When `isLong` was first asked since the last break; 0 if it wasn't. */
let since = 0

const beginAnew = () => {
  since = 0
}

/** Whether the event loop has been blocked for over 10 ms. Long work checks this regularly, and awaits `rest` if so. */
export const isLong = () => {
  if (since) return performance.now() - since > 10
  since = performance.now()
  setImmediate(beginAnew)
  return false
}

/** Milliseconds of long work done for each account, and when that was counted. It counts half as much a second later. */
const spent = new Map<string, { time: number; at: number }>()

const spentLately = (name: string) => {
  const { time, at } = spent.get(name) ?? { time: 0, at: 0 }
  return time * 0.5 ** ((performance.now() - at) / 1000)
}

const count = (name: string, time: number) => {
  // The service's own work has no name, and isn't counted: so it comes first.
  if (!name) return
  const sum = spentLately(name) + time
  spent.delete(name)
  spent.set(name, { time: sum, at: performance.now() })
  for (const oldest of spent.keys()) {
    if (spentLately(oldest) >= 1) break
    spent.delete(oldest)
  }
}

/** Paused work, by the account that it is for. */
const resting = new Map<string, (() => void)[]>()

/** The account whose work was resumed last. */
let last = ''

/**
 * How much time an account's work had lately; the lowest is resumed next. The service's own work, which is for everybody, comes
 * first, but never twice in a row while others wait: it may have no end.
 */
const dueOf = (name: string) => (name || last ? spentLately(name) : Number.POSITIVE_INFINITY)

/** Resumes one piece of paused work. Other requests are served before the next one. */
const goOn = () => {
  const name = [...resting.keys()].reduce((a, b) => (dueOf(b) < dueOf(a) ? b : a))
  last = name
  const works = resting.get(name)!
  const next = works.shift()!
  if (!works.length) resting.delete(name)
  if (resting.size) setImmediate(goOn)
  beginAnew()
  next()
}

/** Pauses long work until other requests were served. Resolves when its account's turn has come. */
export const rest = () =>
  new Promise<void>(done => {
    const { kind, name } = askerOf()
    // All callers without an invitation count as one.
    const asker = kind === 'accounts' ? name : kind
    if (since) count(asker, performance.now() - since)
    if (!resting.size) setImmediate(goOn)
    const works = resting.get(asker)
    if (works) works.push(done)
    else resting.set(asker, [done])
    beginAnew()
  })

/** Runs a generator to its end, and pauses at a `yield` when other requests have waited for too long. */
export const inPieces = async <Done>(work: Generator<unknown, Done>): Promise<Done> => {
  for (;;) {
    const { done, value } = work.next()
    if (done) return value
    if (isLong()) await rest()
  }
}

const line = newLine()

/** Runs jobs one after the other, in their order, and pauses between them when other requests have waited for too long. */
export const inLine = <T>(job: () => T) =>
  line(async () => {
    if (isLong()) await rest()
    return job()
  })
