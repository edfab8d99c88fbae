import { setImmediate } from 'node:timers/promises'

/**
 * Does the jobs of each name one after the other, and serves everybody else in between: whoever has many holds up only
 * themselves.
 */
export const openLines = () => {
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
