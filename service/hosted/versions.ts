import type { LiveData } from './database'

/** So many threads at a time: a hosted project is asked for each. */
const TOGETHER = 50

/**
 * Threads that were stored before there were versions get theirs, once: the number that their record carries. Until then
 * the access rules let nobody write them, so that this can be broken off and done again at any time, by several at once.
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
