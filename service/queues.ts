import { setImmediate } from 'node:timers/promises'

/**
 * Runs the jobs of each name, such as a network, one after the other, and lets other requests be served in between: many jobs
 * of one name only delay each other.
 */
export const openQueues = () => {
  const latest = new Map<string, Promise<unknown>>()
  return async <T>(name: string, job: () => Promise<T>): Promise<T> => {
    const before = latest.get(name)
    const done = Promise.resolve(before?.catch(() => {}).then(() => setImmediate())).then(job)
    latest.set(name, done)
    try {
      return await done
    } finally {
      if (latest.get(name) === done) latest.delete(name)
    }
  }
}
