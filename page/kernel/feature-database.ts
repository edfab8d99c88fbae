import { newTransaction, whenStored } from './database'

const open = (name: string, store: string, options?: IDBObjectStoreParameters) =>
  new Promise<IDBDatabase>((done, fail) => {
    const request = indexedDB.open(name, 1)
    request.onupgradeneeded = () => request.result.createObjectStore(store, options)
    request.onsuccess = () => done(request.result)
    request.onerror = () => fail(request.error)
  })

/** A small database for one feature. A call resolves once its changes are on disk. */
export const newFeatureDatabase =
  (name: string, store: string, options?: IDBObjectStoreParameters) =>
  async <Result>(work: (objectStore: IDBObjectStore) => IDBRequest<Result>): Promise<Result> => {
    const database = await open(name, store, options)
    try {
      const transaction = newTransaction(database, store, 'readwrite')
      const request = work(transaction.objectStore(store))
      await whenStored(transaction)
      return request.result
    } finally {
      database.close()
    }
  }
