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
 * The service's one database: a file in the data folder, or on a libSQL server when one machine is not enough.
 *
 * Each feature makes its own tables when it starts. Writes that belong together go through `store.batch(…, 'write')`, which is
 * one transaction: a transaction that stays open over an `await` would hold up everybody else.
 */
export interface Store extends Omit<Client, 'execute' | 'batch'> {
  execute(statement: InStatement): Promise<QueryResult>
  execute(sql: string, args?: InArgs): Promise<QueryResult>
  batch(...statements: Parameters<Client['batch']>): Promise<QueryResult[]>
  /** Creates missing tables, given as columns by name, and missing indexes, given as `table (columns)` by name. */
  makeTables(tables: Record<string, string>, indexes?: Record<string, string>): Promise<unknown>
}

const asStore = (client: Client): Store =>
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

export type Statement = [sql: string, args: InArgs]

/** Rows are untyped. But tables of `makeTables` are strict: their columns only hold values of the declared type. */
export interface QueryResult extends Omit<ResultSet, 'rows'> {
  // biome-ignore lint/suspicious/noExplicitAny: only the statement says which columns there are
  rows: any[]
}

/** How long a write waits for another program that has the file in use, in ms. */
const BUSY_TIMEOUT_MS = 5000

/** `user_version` of a database that was closed properly. It is 0 while the database is open, and in copies made then. */
const CLOSED_PROPERLY = 1

const damaged = (file: string) =>
  new SetupError(
    `The database ${file} is damaged, which happens when it is copied while Velmora runs. Copy the whole data folder again ` +
      'with Velmora stopped, or go back to an older copy. If there is none, the sqlite3 program of sqlite.org saves what ' +
      'can still be read with its command .recover.',
  )

/** Checks the whole database for damage, unless it was closed properly. */
const check = async (store: Store, file: string) => {
  const [{ user_version: state }] = (await store.execute('pragma user_version')).rows
  if (state !== CLOSED_PROPERLY) {
    const [{ integrity_check: found }] = (await store.execute('pragma integrity_check(1)')).rows
    if (found !== 'ok') throw damaged(file)
  }
  await store.execute('pragma user_version = 0')
  // Writes the 0 into the file itself, since a copy may lack the log beside it.
  await store.execute('pragma wal_checkpoint(truncate)')
}

/**
 * Moves the log beside the database's file into that file, since deleted data stays readable in the log until then. If another
 * program is copying the database, it doesn't wait for that: all requests would have to wait with it.
 */
export const checkpointLog = async (store: Store) => {
  if (store.protocol !== 'file') return
  try {
    await store.executeMultiple('pragma busy_timeout = 0; pragma wal_checkpoint(truncate)')
  } finally {
    await store.execute(`pragma busy_timeout = ${BUSY_TIMEOUT_MS}`)
  }
}

/** Closes the database after the last write. A local one is then complete in its file: a copy of that file alone is enough. */
export const closeStore = async (store: Store) => {
  if (store.protocol === 'file') {
    // Both fail on a full disk. The next start then checks the whole database.
    await store.execute(`pragma user_version = ${CLOSED_PROPERLY}`).catch(() => {})
    await store.execute('pragma wal_checkpoint(truncate)').catch(() => {})
  }
  store.close()
}

/** Adds a column that a table of an older version lacks, and fills it. Does nothing where the column exists already. */
export const addColumn = async (store: Store, table: string, column: string, ...fill: string[]) => {
  await store.batch([`alter table ${table} add column ${column}`, ...fill], 'write').catch(() => {})
}

export const openStore = async (dataFolder: string, server?: { url: string; token?: string }): Promise<Store> => {
  if (server) {
    try {
      const store = asStore(createClient({ url: server.url, authToken: server.token, intMode: 'number' }))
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
    // One connection, since the pragmas below only apply to the connection that runs them.
    const store = asStore(
      createClient({ url: `file:${file}`, intMode: 'number', concurrency: 1, timeout: BUSY_TIMEOUT_MS }),
    )
    await store.execute('pragma journal_mode = wal')
    await store.execute('pragma synchronous = full')
    // Overwrites deleted data, which would stay readable in the file.
    await store.execute('pragma secure_delete = on')
    // Fails early if the file can't be written: the check may take long.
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
 * Locks a data folder against other services until the lock is closed or this process ends, even by a crash. The live
 * database caches what is stored, so two services would undo each other's writes.
 */
export const lockFolder = async (dataFolder: string): Promise<{ close(): void }> => {
  try {
    // The timeout gives time to a service that is just ending.
    return await createClient({ url: `file:${join(dataFolder, 'lock')}`, timeout: 3000 }).transaction('write')
  } catch (error) {
    throw new SetupError(
      (error as LibsqlError).code === 'SQLITE_BUSY'
        ? `Another Velmora is at work in ${dataFolder}. Stop it, or set VELMORA_DATA to another folder.`
        : `The data folder ${dataFolder} can't be used (${(error as Error).message}).`,
    )
  }
}
