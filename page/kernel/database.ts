import { keep, kept } from './kept'

const NAME = 'Pendrel'
/** Set once the database opened on this device. */
const WORKED = 'velmora-database'
let connection: Promise<IDBDatabase> | null = null

const running = new Set<IDBTransaction>()
let isLeft = false

/*
 * Safari keeps a page that was left for the way back, just as it stood. In the midst of a transaction, it would keep every
 * other page from the database. What else it was doing is broken when somebody comes back, so it starts again then.
 */
globalThis.addEventListener?.('pagehide', ({ persisted }) => {
  if (!persisted) return
  isLeft = true
  for (const transaction of running) {
    try {
      transaction.abort()
    } catch {
      // It was told to commit, and ends without the page.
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

/** Calls back when the database has opened. Whoever asked for it waits until that is done. */
export const onOpened = (follow: (database: IDBDatabase) => Promise<void>) => void followers.push(follow)

/** Whether the database ever opened on this device. */
export const hasWorked = () => !!kept(WORKED)

/** True where the browser doesn't tell: opening it then says more. */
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
      // Another window resets this device or brings a newer version: let go, or it would wait for ever.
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
 * A transaction that always says how it ends: on a full disk the browser closes the connection, without a word to what has
 * just begun there.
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

/** Tells of a transaction that the device refused, and not of one in whose midst the page was left. */
const onRefusal = (transaction: IDBTransaction, fail: (error: Error) => void) =>
  transaction.addEventListener('abort', () => isLeft || fail(transaction.error ?? new Error('IDB abort')))

export const settled = <T>(request: IDBRequest<T>) =>
  new Promise<T>((done, fail) => {
    request.onsuccess = () => done(request.result)
    onRefusal(request.transaction!, fail)
  })

/** Ends when the transaction is on disk, not when its last request was taken. */
export const stored = (transaction: IDBTransaction) =>
  new Promise<void>((done, fail) => {
    transaction.oncomplete = () => done()
    onRefusal(transaction, fail)
  })
