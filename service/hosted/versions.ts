import type { LiveData } from './database'

/** Threads that are updated at the same time. In a hosted project, each takes several requests. */
const TOGETHER = 50

/**
 * Stores the version of threads that were written before there were versions: the `sentTs` of their record. Runs once. Until a
 * thread has its version, the access rules let nobody write it, so this can be interrupted, repeated, and done by several
 * copies of the service at once.
 */
export const giveVersions = async (live: LiveData) => {
  if (await live.get('upgrades/versions')) return
  for (const uid of await live.names('users')) {
    const [threads, versions] = await Promise.all(
      ['threads', 'versions'].map(list => live.names(`users/${uid}/${list}`)),
    )
    const known = new Set(versions)
    const waiting = threads.filter(name => !known.has(name))
    const give = async (name: string) => {
      const version = await live.get(`users/${uid}/threads/${name}/sentTs`)
      await live.transact(`users/${uid}/versions/${name}`, given => (given === null ? version : undefined))
    }
    while (waiting.length) await Promise.all(waiting.splice(0, TOGETHER).map(give))
  }
  await live.transact('upgrades/versions', () => true)
}
