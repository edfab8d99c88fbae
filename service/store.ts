import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { type Client, createClient } from '@libsql/client'

/**
 * The service's one database: a file in the data folder, or a libSQL server's address when one machine is not enough.
 *
 * Each subject makes its own tables with `create table if not exists` when it starts. Several writes that belong
 * together go through `store.batch(…, 'write')`, which is one transaction: an open transaction over `await` would hold
 * everybody else up.
 */
export type Store = Client

export const openStore = async (dataFolder: string, server?: { url: string; token?: string }): Promise<Store> => {
  if (server) return createClient({ url: server.url, authToken: server.token, intMode: 'number' })
  mkdirSync(dataFolder, { recursive: true })
  const store = createClient({ url: `file:${join(dataFolder, 'velmora.db')}`, intMode: 'number' })
  await store.execute('pragma journal_mode = wal')
  await store.execute('pragma synchronous = full')
  await store.execute('pragma busy_timeout = 5000')
  return store
}
