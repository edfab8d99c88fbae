import { keep, kept } from './kept'

const NAME = 'Pendrel'
/** Local storage key, set once the database has opened on this device. */
const WORKED = 'velmora-database'
let connection: Promise<IDBDatabase> | null = null

const running = new Set<IDBTransaction>()
let isLeft = false

/*
 * Safari freezes a page that is left, for the way back. Frozen within a transaction, it would lock other pages out of the
 * database, so its transactions are aborted. That breaks whatever needed them, so the page reloads when it shows again.
 */
globalThis.addEventListener?.('pagehide', ({ persisted }) => {
  if (!persisted) return
  isLeft = true
  for (const transaction of running) {
    try {
      transaction.abort()
    } catch {
      // `commit` was called already: the transaction ends without the page.
    }
  }
  connection?.then(
    database => database.close(),
    () => {},
  )
  connection = new Promise(() => {})
  addEventListener('pageshow', () => location.reload())
})

const followers: ((database: IDBDatabase) => Promise<void>)[] = []

/** Adds a callback for whenever the database has opened. `open` resolves only after all of them are done. */
export const onOpened = (follow: (database: IDBDatabase) => Promise<void>) => void followers.push(follow)

/** Whether the database ever opened on this device. */
export const hasWorked = () => !!kept(WORKED)

/** Whether the database exists; true if the browser can't tell. */
export const hasDatabase = async () => {
  try {
    return (await indexedDB.databases()).some(({ name }) => name === NAME)
  } catch {
    return true
  }
}

export const deleteDatabase = () =>
  new Promise<void>(done => {
    const request = indexedDB.deleteDatabase(NAME)
    request.onsuccess = request.onerror = request.onblocked = () => done()
  })

export const open = () => {
  connection ??= new Promise<IDBDatabase>((done, fail) => {
    const request = indexedDB.open(NAME, 2)
    request.onupgradeneeded = () => {
      const names = request.result.objectStoreNames
      if (!names.contains('kv')) request.result.createObjectStore('kv', { keyPath: 'key' })
      if (!names.contains('files')) request.result.createObjectStore('files', { keyPath: 'id' })
    }
    request.onerror = () => {
      const { error } = request
      fail(Object.assign(new Error(`IDB open: ${error?.message}`), { name: error?.name }))
    }
    request.onsuccess = () => {
      const database = request.result
      // Another window wants to delete or upgrade the database, and would wait for ever while this connection is open.
      database.onversionchange = () => {
        database.close()
        connection = null
      }
      database.onclose = () => {
        connection = null
      }
      keep(WORKED, '1')
      void Promise.all(followers.map(follow => follow(database))).then(() => done(database))
    }
  })
  connection.catch(() => {
    connection = null
  })
  return connection
}

/**
 * A transaction that always ends with a `complete` or `abort` event: when the disk is full, browsers close the connection without
 * telling the transactions that have just begun.
 */
export const transact = (database: IDBDatabase, name: string, mode?: IDBTransactionMode) => {
  const transaction = database.transaction(name, mode)
  const abort = () => transaction.dispatchEvent(new Event('abort'))
  database.addEventListener('close', abort)
  running.add(transaction)
  const end = () => {
    running.delete(transaction)
    database.removeEventListener('close', abort)
  }
  transaction.addEventListener('complete', end)
  transaction.addEventListener('abort', end)
  return transaction
}

export const begin = async (name: 'kv' | 'files', mode?: IDBTransactionMode) => transact(await open(), name, mode)

export const reading = async (name: 'kv' | 'files') => (await begin(name)).objectStore(name)

/** Calls `fail` when the device aborts the transaction, but not when leaving the page did. */
const onRefusal = (transaction: IDBTransaction, fail: (error: Error) => void) =>
  transaction.addEventListener('abort', () => isLeft || fail(transaction.error ?? new Error('IDB abort')))

export const settled = <T>(request: IDBRequest<T>) =>
  new Promise<T>((done, fail) => {
    request.onsuccess = () => done(request.result)
    onRefusal(request.transaction!, fail)
  })

/** Resolves when the transaction is on disk, not when its last request has succeeded. */
export const stored = (transaction: IDBTransaction) =>
  new Promise<void>((done, fail) => {
    transaction.oncomplete = () => done()
    onRefusal(transaction, fail)
  })
