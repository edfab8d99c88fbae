/** The last work of each name in a page that came over plain http, where browsers have no locks. */
const last = new Map<string, Promise<unknown>>()

/** Does something once nobody else does what bears the same name, in any window, and keeps them waiting meanwhile. */
export const inOneWindow = <Result>(name: string, work: () => Promise<Result>): Promise<Result> => {
  const locks: LockManager | undefined = globalThis.navigator?.locks
  if (locks) return locks.request(name, work) as Promise<Result>
  const mine = (last.get(name) ?? Promise.resolve()).then(work, work)
  last.set(name, mine)
  return mine
}
