const MINUTE = 60_000
/** When each thing was last written down. */
const told = new Map<string, number>()

/** Whether something wasn't written down for so long: whoever can cause it could fill the disk with it. */
const isDue = (what: string, pause: number) => {
  const now = performance.now()
  if (now - (told.get(what) ?? Number.NEGATIVE_INFINITY) < pause) return false
  told.set(what, now)
  return true
}

/** A line of a file that nobody else dates. */
const dated = (text: string) => `${new Date().toISOString()} ${text}`

/** What reading a request fails with when its connection ends in the middle: no fault of the service. */
const isHungUp = (error: unknown) =>
  error instanceof Error && (error.name === 'AbortError' || error.message === 'aborted')

/** Writes down a fault of the service, once a minute at most for each way through the code that leads to it. */
export const report = (what: string, error: unknown) => {
  if (isHungUp(error)) return
  const way = (error instanceof Error && error.stack?.match(/^ +at .+/ms)?.[0]) || what
  if (isDue(way, MINUTE)) console.error(dated(`${what}:`), error)
}

/**
 * Writes down what whoever runs the service can mend, once an hour at most. Answers whether it did. `about` is what stays the
 * same where others choose some of the words.
 */
export const advise = (what: string, about = what): boolean => {
  const isNew = isDue(about, 60 * MINUTE)
  if (isNew) console.warn(dated(what))
  return isNew
}
