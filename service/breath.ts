import { newLine } from '../common/line'
import { askerOf } from './memory'

/** When the work that is being done now first asked for how long; 0 after a break. */
let since = 0

const beginAnew = () => {
  since = 0
}

/** Whether this program has worked for so long without a break that others wait. Long work asks now and then, and rests. */
export const isLong = () => {
  if (since) return performance.now() - since > 10
  since = performance.now()
  setImmediate(beginAnew)
  return false
}

/** Milliseconds of long work that each had, and when that was counted. Half as much counts a second later. */
const had = new Map<string, { time: number; at: number }>()

const hadLately = (name: string) => {
  const { time, at } = had.get(name) ?? { time: 0, at: 0 }
  return time * 0.5 ** ((performance.now() - at) / 1000)
}

const count = (name: string, time: number) => {
  // The service's own work has no name, and isn't counted: so it comes first.
  if (!name) return
  const sum = hadLately(name) + time
  had.delete(name)
  had.set(name, { time: sum, at: performance.now() })
  for (const oldest of had.keys()) {
    if (hadLately(oldest) >= 1) break
    had.delete(oldest)
  }
}

/** The long work that rests, by whom it is for. */
const resting = new Map<string, (() => void)[]>()

/** Whose work went on last. */
let last = ''

/**
 * How much somebody's work had lately; the least goes on next. Work of the service itself, which is for everybody, comes first,
 * but never twice in a row while others wait: it may have no end.
 */
const dueOf = (name: string) => (name || last ? hadLately(name) : Number.POSITIVE_INFINITY)

/** Goes on with one of them, and serves everybody else before the next: whoever had much lately waits for their own. */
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

/** Lets everybody else be served. */
export const rest = () =>
  new Promise<void>(done => {
    const { kind, name } = askerOf()
    // All strangers are one.
    const asker = kind === 'accounts' ? name : kind
    if (since) count(asker, performance.now() - since)
    if (!resting.size) setImmediate(goOn)
    const works = resting.get(asker)
    if (works) works.push(done)
    else resting.set(asker, [done])
    beginAnew()
  })

/** Does work that stops now and then, and serves everybody else when it is time. */
export const inPieces = async <Done>(work: Generator<unknown, Done>): Promise<Done> => {
  for (;;) {
    const { done, value } = work.next()
    if (done) return value
    if (isLong()) await rest()
  }
}

const line = newLine()

/** Does one job after the other, in the order in which they come, with a rest in between when it is time. */
export const inLine = <T>(job: () => T) =>
  line(async () => {
    if (isLong()) await rest()
    return job()
  })
