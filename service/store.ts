import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { type Client, createClient, type LibsqlError } from '@libsql/client'
import { SetupError } from './settings'

/**
 * The service's one database: a file in the data folder, or a libSQL server's address when one machine is not enough.
 *
 * Each subject makes its own tables with `create table if not exists` when it starts. Several writes that belong
 * together go through `store.batch(…, 'write')`, which is one transaction: an open transaction over `await` would hold
 * everybody else up.
 */
export type Store = Client

export const openStore = async (dataFolder: string, server?: { url: string; token?: string }): Promise<Store> => {
  if (server) {
    try {
      const store = createClient({ url: server.url, authToken: server.token, intMode: 'number' })
      await store.execute('select 1')
      return store
    } catch (error) {
      // The address may hold a token, so the message doesn't repeat it.
      const reason = (error as LibsqlError).code ?? (error as Error).message
      throw new SetupError(`The database server can't be used (${reason}). Check DATABASE_URL and DATABASE_TOKEN.`)
    }
  }
  mkdirSync(dataFolder, { recursive: true })
  const file = join(dataFolder, 'velmora.db')
  try {
    // One connection, since the settings below hold for one only.
    const store = createClient({ url: `file:${file}`, intMode: 'number', concurrency: 1, timeout: 5000 })
    await store.execute('pragma journal_mode = wal')
    await store.execute('pragma synchronous = full')
    await store.batch([], 'write')
    return store
  } catch (error) {
    throw new SetupError(`The database ${file} can't be used (${(error as Error).message}).`)
  }
}

/**
 * Keeps other services out of a data folder until the claim is closed or this process ends, in whatever way. The live
 * database knows by heart what is stored, so that two would undo each other's work.
 */
export const claimFolder = async (dataFolder: string): Promise<{ close(): void }> => {
  try {
    // The wait is for a service that is just ending.
    return await createClient({ url: `file:${join(dataFolder, 'lock')}`, timeout: 3000 }).transaction('write')
  } catch (error) {
    throw new SetupError(
      (error as LibsqlError).code === 'SQLITE_BUSY'
        ? `Another Velmora is at work in ${dataFolder}. Stop it, or set VELMORA_DATA to another folder.`
        : `The data folder ${dataFolder} can't be used (${(error as Error).message}).`,
    )
  }
}
