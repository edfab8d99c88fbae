import { setImmediate } from 'node:timers/promises'

let since = performance.now()

/** Whether this program has worked for so long without a break that others wait. Long work asks now and then, and rests. */
export const isLong = () => performance.now() - since > 10

/** Lets everybody else be served. */
export const rest = async () => {
  await setImmediate()
  since = performance.now()
}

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
