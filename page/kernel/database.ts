import { readLocal, writeLocal } from './local-storage'

const NAME = 'Pendrel'
/** Local storage key, set once the database has opened on this device. */
const OPENED_KEY = 'velmora-database'
let connection: Promise<IDBDatabase> | null = null

const running = new Set<IDBTransaction>()
let isPageFrozen = false

/*
 * Safari freezes a page that is left, for the way back. Frozen within a transaction, it would lock other pages out of the
 * database, so its transactions are aborted. That breaks whatever needed them, so the page reloads when it shows again.
 */
globalThis.addEventListener?.('pagehide', ({ persisted }) => {
  if (!persisted) return
  isPageFrozen = true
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

const openListeners: ((database: IDBDatabase) => Promise<void>)[] = []

/** Adds a callback for whenever the database has opened. `openDatabase` resolves only after all of them are done. */
export const onDatabaseOpen = (follow: (database: IDBDatabase) => Promise<void>) => void openListeners.push(follow)

/** Whether the database ever opened on this device. */
export const hasOpenedDatabase = () => !!readLocal(OPENED_KEY)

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

export const openDatabase = () => {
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
      writeLocal(OPENED_KEY, '1')
      void Promise.all(openListeners.map(follow => follow(database))).then(() => done(database))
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
export const newTransaction = (database: IDBDatabase, name: string, mode?: IDBTransactionMode) => {
  const transaction = database.transaction(name, mode)
  const abort = () => transaction.dispatchEvent(new Event('abort'))
  database.addEventListener('close', abort)
  running.add(transaction)
  const cleanUp = () => {
    running.delete(transaction)
    database.removeEventListener('close', abort)
  }
  transaction.addEventListener('complete', cleanUp)
  transaction.addEventListener('abort', cleanUp)
  return transaction
}

export const beginTransaction = async (name: 'kv' | 'files', mode?: IDBTransactionMode) =>
  newTransaction(await openDatabase(), name, mode)

export const storeForReading = async (name: 'kv' | 'files') => (await beginTransaction(name)).objectStore(name)

/** Calls `fail` when the device aborts the transaction, but not when leaving the page did. */
const onRefusal = (transaction: IDBTransaction, fail: (error: Error) => void) =>
  transaction.addEventListener('abort', () => isPageFrozen || fail(transaction.error ?? new Error('IDB abort')))

export const resultOf = <T>(request: IDBRequest<T>) =>
  new Promise<T>((done, fail) => {
    request.onsuccess = () => done(request.result)
    onRefusal(request.transaction!, fail)
  })

/** Resolves when the transaction is on disk, not when its last request has succeeded. */
export const whenStored = (transaction: IDBTransaction) =>
  new Promise<void>((done, fail) => {
    transaction.oncomplete = () => done()
    onRefusal(transaction, fail)
  })
