const MINUTE = 60_000
/** When each message was last logged. */
const logged = new Map<string, number>()

/**
 * Whether `interval` ms have passed since `what` was logged. If so, it counts as logged now. Without this limit, whoever can
 * cause an error could fill the disk.
 */
const isDue = (what: string, interval: number) => {
  const now = performance.now()
  if (now - (logged.get(what) ?? Number.NEGATIVE_INFINITY) < interval) return false
  logged.set(what, now)
  return true
}

/** Adds the time, which a log file wouldn't have otherwise. */
const dated = (text: string) => `${new Date().toISOString()} ${text}`

/** Whether a request failed because its connection ended in the middle, which is no fault of the service. */
const isHungUp = (error: unknown) =>
  error instanceof Error && (error.name === 'AbortError' || error.message === 'aborted')

/** Logs a fault of the service, at most once a minute for each stack trace. */
export const report = (what: string, error: unknown) => {
  if (isHungUp(error)) return
  const trace = (error instanceof Error && error.stack?.match(/^ +at .+/ms)?.[0]) || what
  if (isDue(trace, MINUTE)) console.error(dated(`${what}:`), error)
}

/**
 * Logs a problem that the operator can solve, at most once an hour, and returns whether it did. `about` identifies the problem
 * if its text varies.
 */
export const warnOperator = (what: string, about = what): boolean => {
  const isNew = isDue(about, 60 * MINUTE)
  if (isNew) console.warn(dated(what))
  return isNew
}
