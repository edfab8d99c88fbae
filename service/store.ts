import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import {
  type Client,
  createClient,
  type InArgs,
  type InStatement,
  type LibsqlError,
  type ResultSet,
} from '@libsql/client'
import { SetupError } from './settings'

/**
 * The service's one database: a file in the data folder, or a libSQL server's address when one machine is not enough.
 *
 * Each subject makes its own tables when it starts. Several writes that belong
 * together go through `store.batch(…, 'write')`, which is one transaction: an open transaction over `await` would hold
 * everybody else up.
 */
export interface Store extends Omit<Client, 'execute' | 'batch'> {
  execute(statement: InStatement): Promise<Answer>
  execute(sql: string, args?: InArgs): Promise<Answer>
  batch(...statements: Parameters<Client['batch']>): Promise<Answer[]>
  /** Makes the tables that aren't there yet, by their names and columns, and their indexes by what they are on. */
  makeTables(tables: Record<string, string>, indexes?: Record<string, string>): Promise<unknown>
}

const withTables = (client: Client): Store =>
  Object.assign(client, {
    makeTables: (tables: Record<string, string>, indexes = {}) =>
      client.batch(
        [
          ...Object.entries(tables).map(([name, columns]) => `create table if not exists ${name} (${columns}) strict`),
          ...Object.entries(indexes).map(([name, place]) => `create index if not exists ${name} on ${place}`),
        ],
        'write',
      ),
  })

/** Its text, and what fills it. */
export type Statement = [sql: string, args: InArgs]

/** Every table is strict: a row holds what its columns say. */
export interface Answer extends Omit<ResultSet, 'rows'> {
  // biome-ignore lint/suspicious/noExplicitAny: only the statement says which columns there are
  rows: any[]
}

/** How long a write waits for another program that has the file in use, in ms. */
const PATIENCE = 5000

/** `user_version` of a database that was closed in order. While one is open, it is another: so it is in copies made then. */
const SOUND = 1

const damaged = (file: string) =>
  new SetupError(
    `The database ${file} is damaged, which happens when it is copied while Velmora runs. Copy the whole data folder again ` +
      'with Velmora stopped, or go back to an older copy. If there is none, the sqlite3 program of sqlite.org saves what ' +
      'can still be read with its command .recover.',
  )

/** Looks through the whole database, unless it was closed in order. */
const check = async (store: Store, file: string) => {
  const [{ user_version: state }] = (await store.execute('pragma user_version')).rows
  if (state !== SOUND) {
    const [{ integrity_check: found }] = (await store.execute('pragma integrity_check(1)')).rows
    if (found !== 'ok') throw damaged(file)
  }
  await store.execute('pragma user_version = 0')
  // Into the file itself: a copy may lack what still lies beside it.
  await store.execute('pragma wal_checkpoint(truncate)')
}

/**
 * What was deleted still stands in the log beside the database's file, until all of that is in the file. Whoever copies the
 * database just now is not waited for, since everybody else would be.
 */
export const emptyLog = async (store: Store) => {
  if (store.protocol !== 'file') return
  try {
    await store.executeMultiple('pragma busy_timeout = 0; pragma wal_checkpoint(truncate)')
  } finally {
    await store.execute(`pragma busy_timeout = ${PATIENCE}`)
  }
}

/** Closes a database in a file, after the last write. All of it is then in that file, whoever copies nothing else. */
export const closeStore = async (store: Store) => {
  if (store.protocol === 'file') {
    // A full disk takes neither: then the next start looks through everything.
    await store.execute(`pragma user_version = ${SOUND}`).catch(() => {})
    await store.execute('pragma wal_checkpoint(truncate)').catch(() => {})
  }
  store.close()
}

/** Adds a column that a table of an older version lacks, and fills it. It fails where there is one, also since another copy was faster. */
export const addColumn = async (store: Store, table: string, column: string, ...fill: string[]) => {
  await store.batch([`alter table ${table} add column ${column}`, ...fill], 'write').catch(() => {})
}

export const openStore = async (dataFolder: string, server?: { url: string; token?: string }): Promise<Store> => {
  if (server) {
    try {
      const store = withTables(createClient({ url: server.url, authToken: server.token, intMode: 'number' }))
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
    const store = withTables(
      createClient({ url: `file:${file}`, intMode: 'number', concurrency: 1, timeout: PATIENCE }),
    )
    await store.execute('pragma journal_mode = wal')
    await store.execute('pragma synchronous = full')
    // Nothing that people delete stands in its free pages.
    await store.execute('pragma secure_delete = on')
    await store.batch([], 'write')
    await check(store, file)
    return store
  } catch (error) {
    if (error instanceof SetupError) throw error
    if (/^SQLITE_(CORRUPT|NOTADB)/.test((error as LibsqlError).code)) throw damaged(file)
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
