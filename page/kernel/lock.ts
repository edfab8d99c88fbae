/** The last work by name, for pages that came over plain http, where browsers have no locks. It covers this window only. */
const last = new Map<string, Promise<unknown>>()

/** Runs `work` while no other work of the same name runs, in any window of the browser. */
export const withLock = <Result>(name: string, work: () => Promise<Result>): Promise<Result> => {
  const locks: LockManager | undefined = globalThis.navigator?.locks
  if (locks) return locks.request(name, work) as Promise<Result>
  const result = (last.get(name) ?? Promise.resolve()).then(work, work)
  last.set(name, result)
  return result
}
