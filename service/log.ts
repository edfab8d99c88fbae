const MINUTE = 60_000
/** When each fault was last written down, by the way through the code that led to it. */
const told = new Map<string, number>()

/** What reading a request fails with when its connection ends in the middle: no fault of the service. */
const isHungUp = (error: unknown) =>
  error instanceof Error && (error.name === 'AbortError' || error.message === 'aborted')

/** Writes down a fault of the service, once a minute at most: whoever can cause one could fill the disk with it. */
export const report = (what: string, error: unknown) => {
  if (isHungUp(error)) return
  const way = (error instanceof Error && error.stack?.match(/^ +at .+/ms)?.[0]) || what
  const now = performance.now()
  if (now - (told.get(way) ?? Number.NEGATIVE_INFINITY) < MINUTE) return
  told.set(way, now)
  console.error(`${what}:`, error)
}
