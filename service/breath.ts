import { answering } from './memory'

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

/** The long work that rests, by whom it is for. */
const resting = new Map<string, (() => void)[]>()

/** Goes on with one of them, and serves everybody else before the next: whoever has many waits for their own. */
const goOn = () => {
  const [[name, works]] = resting as unknown as [[string, (() => void)[]]]
  const next = works.shift()!
  resting.delete(name)
  if (works.length) resting.set(name, works)
  if (resting.size) setImmediate(goOn)
  beginAnew()
  next()
}

/** Lets everybody else be served. */
export const rest = () =>
  new Promise<void>(done => {
    const { kind, name } = answering.getStore()?.whose() ?? { kind: 'accounts', name: '' }
    // All strangers are one.
    const asker = kind === 'accounts' ? name : kind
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

let line: Promise<unknown> = Promise.resolve()

/** Does one job after the other, in the order in which they come, with a rest in between when it is time. */
export const inLine = <T>(job: () => T): Promise<T> => {
  const done = line.then(() => (isLong() ? rest() : undefined)).then(job)
  line = done.catch(() => {})
  return done
}
