import type { LiveData } from './database'

/** Threads that are updated at the same time. In a hosted project, each takes several requests. */
const THREADS_AT_ONCE = 50

/**
 * Stores the version of threads that were written before there were versions: the `sentTs` of their record. Runs once. Until a
 * thread has its version, the access rules let nobody write it, so this can be interrupted, repeated, and done by several
 * copies of the service at once.
 */
export const addMissingVersions = async (live: LiveData) => {
  if (await live.get('upgrades/versions')) return
  for (const uid of await live.keys('users')) {
    const [threads, versions] = await Promise.all(
      ['threads', 'versions'].map(list => live.keys(`users/${uid}/${list}`)),
    )
    const versioned = new Set(versions)
    const missing = threads.filter(name => !versioned.has(name))
    const addVersion = async (name: string) => {
      const version = await live.get(`users/${uid}/threads/${name}/sentTs`)
      await live.transact(`users/${uid}/versions/${name}`, current => (current === null ? version : undefined))
    }
    while (missing.length) await Promise.all(missing.splice(0, THREADS_AT_ONCE).map(addVersion))
  }
  await live.transact('upgrades/versions', () => true)
}
