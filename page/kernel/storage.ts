import { forget, keep, kept } from './kept'
/** A small value kept on this device; callers store JSON texts or plain words. */
export interface KvRecord {
  key: string
  value: string
}

/** The bytes of a thread's file. */
export interface FileRecord {
  id: string
  /** A large buffer would stop the page while it is copied, and a blob never does. Older records hold the others. */
  data: Blob | ArrayBuffer | string
  meta: { name?: string; type?: string }
  savedAt: number
}

const DATABASE = 'Pendrel'
/** Set once the database opened on this device. */
const WORKED = 'velmora-database'
let connection: Promise<IDBDatabase> | null = null

const open = () => {
  connection ??= new Promise<IDBDatabase>((done, fail) => {
    const request = indexedDB.open(DATABASE, 2)
    request.onupgradeneeded = () => {
      const names = request.result.objectStoreNames
      if (!names.contains('kv')) request.result.createObjectStore('kv', { keyPath: 'key' })
      if (!names.contains('files')) request.result.createObjectStore('files', { keyPath: 'id' })
    }
    request.onerror = () => fail(new Error(`IDB open: ${request.error?.message}`))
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
      done(database)
    }
  }).then(bringBack)
  connection.catch(() => {
    connection = null
  })
  return connection
}

const settled = <T>(request: IDBRequest<T>) =>
  new Promise<T>((done, fail) => {
    request.onsuccess = () => done(request.result)
    request.onerror = () => fail(request.error)
  })

/** Ends when the transaction is on disk, not when its last request was taken. */
const stored = (transaction: IDBTransaction) =>
  new Promise<void>((done, fail) => {
    transaction.oncomplete = () => done()
    transaction.onabort = () => fail(transaction.error ?? new Error('IDB abort'))
  })

/**
 * Values that were written while the database refused stand in local storage under their own keys. They are newer than
 * what the database holds, so they move into it as soon as it opens.
 */
const bringBack = async (database: IDBDatabase) => {
  let strays: string[] = []
  try {
    strays = Object.keys(localStorage).filter(key => key.startsWith('pendrel-'))
  } catch {
    // No local storage, so nothing was ever written there.
  }
  if (strays.length) {
    const transaction = database.transaction('kv', 'readwrite')
    for (const key of strays) transaction.objectStore('kv').put({ key, value: localStorage.getItem(key) })
    await stored(transaction)
    for (const key of strays) localStorage.removeItem(key)
  }
  keep(WORKED, '1')
  return database
}

/** A value that the database refused while it was open: newer than the one that it holds, until it takes the next. */
const strayOf = (key: string) => kept(key) ?? undefined

const beginning = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

/** The page's small values. When the browser database refuses, they go to local storage until it opens again. */
export const storage = {
  async set(key: string, value: unknown) {
    await storage.put([{ key, value: String(value) }])
    return { key, value }
  },
  /** Sets several at once. */
  async put(records: KvRecord[]) {
    try {
      const transaction = (await open()).transaction('kv', 'readwrite')
      for (const record of records) transaction.objectStore('kv').put(record)
      // It ends on disk even if the window closes now.
      transaction.commit()
      await stored(transaction)
      for (const { key } of records) forget(key)
    } catch (error) {
      try {
        for (const { key, value } of records) localStorage.setItem(key, value)
      } catch {
        throw error
      }
    }
  },
  /** The same while the page is being left: what would have to wait in the database for another write is lost there. */
  putNow(records: KvRecord[]) {
    try {
      for (const { key, value } of records) localStorage.setItem(key, value)
    } catch {
      // It may be full, or hold only small values.
      void storage.put(records)
    }
  },
  /**
   * Replaces the values of some keys by what `change` makes of them, with no other window's write in between. Null deletes
   * one, and undefined leaves it as it is.
   */
  async change(keys: string[], change: (before: (string | undefined)[]) => (string | null | undefined)[]) {
    let values: (string | null | undefined)[] | undefined
    try {
      const transaction = (await open()).transaction('kv', 'readwrite')
      const done = stored(transaction)
      // A failure before its end is thrown by what fails first.
      done.catch(() => {})
      const kv = transaction.objectStore('kv')
      const before = await Promise.all(keys.map(key => settled<KvRecord | undefined>(kv.get(key))))
      values = change(before.map((record, at) => strayOf(keys[at]) ?? record?.value))
      for (const [at, value] of values.entries()) {
        if (value === null) kv.delete(keys[at])
        else if (value !== undefined) kv.put({ key: keys[at], value })
      }
      // It ends on disk even if the window closes now.
      transaction.commit()
      await done
      for (const [at, value] of values.entries()) if (value !== undefined) forget(keys[at])
    } catch (error) {
      try {
        values ??= change(keys.map(key => localStorage.getItem(key) ?? undefined))
        for (const [at, value] of values.entries()) {
          if (value === null) localStorage.removeItem(keys[at])
          else if (value !== undefined) localStorage.setItem(keys[at], value)
        }
      } catch {
        throw error
      }
    }
  },
  async get(key: string): Promise<KvRecord | null> {
    const value = strayOf(key)
    if (value !== undefined) return { key, value }
    try {
      return (await settled((await open()).transaction('kv').objectStore('kv').get(key))) ?? null
    } catch {
      const value = localStorage.getItem(key)
      return value === null ? null : { key, value }
    }
  },
  async delete(key: string) {
    try {
      const transaction = (await open()).transaction('kv', 'readwrite')
      transaction.objectStore('kv').delete(key)
      await stored(transaction)
      forget(key)
    } catch {
      localStorage.removeItem(key)
    }
    return { key, deleted: true }
  },
  async list(prefix = ''): Promise<{ keys: string[] }> {
    try {
      const keys = (await open()).transaction('kv').objectStore('kv').getAllKeys(beginning(prefix))
      return { keys: (await settled(keys)) as string[] }
    } catch {
      return { keys: Object.keys(localStorage).filter(key => key.startsWith(prefix)) }
    }
  },
  /**
   * Every record whose key begins with the prefix, or just the next ones after the key `last`. Where the database worked
   * before, a failed read is an error: taken for "nothing there", the next save would replace what it holds.
   */
  async all(prefix: string, last = '', many?: number): Promise<KvRecord[]> {
    try {
      const keys = last ? IDBKeyRange.bound(last, `${prefix}\uffff`, true) : beginning(prefix)
      return await settled((await open()).transaction('kv').objectStore('kv').getAll(keys, many))
    } catch (error) {
      if (localStorage.getItem(WORKED)) throw error
      return Object.keys(localStorage)
        .filter(key => key.startsWith(prefix) && key > last)
        .sort()
        .slice(0, many)
        .map(key => ({ key, value: localStorage.getItem(key)! }))
    }
  },
}

/** The bytes of people's files. There is no second place for them: when the database refuses, the caller is told. */
export const fileStorage = {
  async save(id: string, data: FileRecord['data'], meta: FileRecord['meta']) {
    const transaction = (await open()).transaction('files', 'readwrite')
    transaction.objectStore('files').put({ id, data, meta, savedAt: Date.now() } satisfies FileRecord)
    await stored(transaction)
    return { id }
  },
  async load(id: string): Promise<FileRecord | null> {
    return (await settled((await open()).transaction('files').objectStore('files').get(id))) ?? null
  },
  async getFile(id: string): Promise<Blob | null> {
    const record = await fileStorage.load(id)
    if (!record?.data) return null
    const bytes = typeof record.data === 'string' ? base64ToArrayBuffer(record.data) : record.data
    return new Blob([bytes], { type: record.meta?.type ?? '' })
  },
  async delete(id: string) {
    const transaction = (await open()).transaction('files', 'readwrite')
    transaction.objectStore('files').delete(id)
    await stored(transaction)
    return { id, deleted: true }
  },
  async list(): Promise<FileRecord[]> {
    return settled((await open()).transaction('files').objectStore('files').getAll())
  },
}

const INSTALL_KEY = 'velmora-install'
const INSTALL_MARK = 'orvexa-app26-v3'

/**
 * Clears what an older installation left on this device; the account's cloud copy comes back at sign-in. A device that
 * can't keep the mark is left alone, since otherwise every start would clear it.
 */
export const resetForeignInstall = async () => {
  try {
    if (localStorage.getItem(INSTALL_KEY) === INSTALL_MARK) return
    localStorage.setItem('vx_probe', '1')
    const keeps = localStorage.getItem('vx_probe') === '1'
    localStorage.removeItem('vx_probe')
    if (!keeps) return
  } catch {
    return
  }
  await new Promise<void>(done => {
    const request = indexedDB.deleteDatabase(DATABASE)
    request.onsuccess = request.onerror = request.onblocked = () => done()
  }).catch(() => {})
  for (const key of Object.keys(localStorage).filter(key => /^(pendrel|velmora)-/.test(key)))
    localStorage.removeItem(key)
  localStorage.setItem(INSTALL_KEY, INSTALL_MARK)
  console.log('[Velmora] Instalação nova detectada — dados locais antigos removidos.')
}

/** Plain base64, without line breaks or a "data:" prefix. */
export const arrayBufferToBase64 = (buffer: ArrayBuffer): string => {
  const bytes = new Uint8Array(buffer)
  let text = ''
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000))
  return btoa(text)
}

export const base64ToArrayBuffer = (text: string): ArrayBuffer =>
  Uint8Array.from(atob(text), character => character.charCodeAt(0)).buffer

/** A picked or dropped file as a data address. */
export const fileToBase64 = (file: Blob) =>
  new Promise<string>((done, fail) => {
    const reader = new FileReader()
    reader.onload = () => done(reader.result as string)
    reader.onerror = () => fail(reader.error)
    reader.readAsDataURL(file)
  })
