import { forget, keep, kept } from './kept'
import { redraw } from './markup'
import { deviceState, state } from './state'

declare module './state' {
  interface State {
    /** The browser's database has no room for what is written now. */
    isDeviceFull: boolean
  }
}
deviceState({ isDeviceFull: false })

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

const open = () => {
  connection ??= new Promise<IDBDatabase>((done, fail) => {
    const request = indexedDB.open(DATABASE, 2)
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
      void forgetOld(database).then(() => {
        done(database)
        void bringBack()
      })
    }
  })
  connection.catch(error => {
    connection = null
    refused(error)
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

const begin = async (name: 'kv' | 'files', mode?: IDBTransactionMode) => transact(await open(), name, mode)

const reading = async (name: 'kv' | 'files') => (await begin(name)).objectStore(name)

/** What the page was left in wasn't refused. */
const onRefusal = (transaction: IDBTransaction, fail: (error: Error) => void) =>
  transaction.addEventListener('abort', () => isLeft || fail(transaction.error ?? new Error('IDB abort')))

const settled = <T>(request: IDBRequest<T>) =>
  new Promise<T>((done, fail) => {
    request.onsuccess = () => done(request.result)
    onRefusal(request.transaction!, fail)
  })

/** Ends when the transaction is on disk, not when its last request was taken. */
const stored = (transaction: IDBTransaction) =>
  new Promise<void>((done, fail) => {
    transaction.oncomplete = () => done()
    onRefusal(transaction, fail)
  })

/**
 * What the database refused stands in local storage under its own key. It is newer than what the database holds, and read in
 * its place, until the database takes it. An empty text is a deletion.
 */
const strayOf = (key: string) => kept(key) ?? undefined

/** What stands under a key by now. */
const newest = (stray?: string, record?: KvRecord) => (stray ?? record?.value) || undefined

const strayKeys = (prefix = 'pendrel-') => {
  try {
    return Object.keys(localStorage).filter(key => key.startsWith(prefix))
  } catch {
    // No local storage, so nothing was ever written there.
    return []
  }
}

const straysOf = (prefix: string): KvRecord[] => strayKeys(prefix).map(key => ({ key, value: kept(key)! }))

/** When something went to local storage last, and in the database up to when that has taken all of it. */
const LAST = 'velmora-strays'
const TAKEN = `${LAST}-taken`

const tick = () => {
  const time = `${Math.max(Date.now(), Number(kept(LAST)) + 1)}`
  localStorage.setItem(LAST, time)
  return time
}

const setStray = (key: string, value: string) => {
  tick()
  if (value || kept(WORKED)) localStorage.setItem(key, value)
  else localStorage.removeItem(key)
}

/** The database has taken what is newer than these strays. What another window had to put in their place meanwhile stays. */
const settle = (keys: string[], strays: (string | undefined)[]) => {
  const old = keys.filter((key, at) => strays[at] !== undefined && strayOf(key) === strays[at])
  for (const key of old) forget(key)
  // Earlier versions don't say when they put something there. What they do from now on is newer.
  if (old.length && !strayKeys().length) void storage.put([{ key: TAKEN, value: tick() }])
}

const mayRefuse = () => state.isDeviceFull || strayKeys().length > 0

/**
 * Where the database may refuse, what is written stands in local storage before its transaction ends: other windows wait for
 * that alone, and would go on from what stood there before. Answers the strays as they are now.
 */
const setEarly = (keys: string[], values: (string | undefined)[], strays: (string | undefined)[]) =>
  values.map((value, at) => {
    try {
      if (value === undefined || value === strays[at]) return strays[at]
      setStray(keys[at], value)
      return value
    } catch {
      // It has no room for this, but the database may.
      return strays[at]
    }
  })

const bringBack = async () => {
  for (const key of strayKeys()) await storage.change([key], ([value]) => [value ?? null])
}

/** A browser that was killed finds its local storage as it stood some time before: by then what it holds is older. */
const forgetOld = async (database: IDBDatabase) => {
  const taken = await settled<KvRecord | undefined>(transact(database, 'kv').objectStore('kv').get(TAKEN)).catch(
    () => undefined,
  )
  if (!taken || Number(kept(LAST)) >= Number(taken.value)) return
  for (const key of strayKeys()) forget(key)
  keep(LAST, taken.value)
}

/** How long after the last refusal the database is tried again, in ms. */
const AGAIN = 15_000
let again: ReturnType<typeof setTimeout> | undefined

const isFull = (error: unknown) => (error as Error | null)?.name === 'QuotaExceededError'

const refused = (error: unknown) => {
  if (isFull(error) && !state.isDeviceFull) {
    state.isDeviceFull = true
    redraw()
  }
  clearTimeout(again)
  again = setTimeout(async () => {
    again = undefined
    await open().then(bringBack, () => {})
    if (again || !state.isDeviceFull) return
    state.isDeviceFull = false
    redraw()
  }, AGAIN)
}

/** Whether the disk is so full that the browser can't even open what it holds. Nothing of it is lost. */
export const isLockedUp = () => open().then(() => false, isFull)

const beginning = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

/**
 * Reads what the database holds. Where it worked before, a failure is an error: taken for "nothing there", the next save
 * would replace what stands there.
 */
const ask = async <T>(read: (kv: IDBObjectStore) => Promise<T>, nothing: T) => {
  try {
    return await read(await reading('kv'))
  } catch (error) {
    if (kept(WORKED)) throw error
    return nothing
  }
}

const joined = (records: KvRecord[], strays: KvRecord[]) => {
  const found = new Map([...records, ...strays].map(record => [record.key, record]))
  return [...found.values()].sort((a, b) => (a.key < b.key ? -1 : 1))
}

const write = (transaction: IDBTransaction, record: KvRecord) => {
  const kv = transaction.objectStore('kv')
  if (record.value) kv.put(record)
  else kv.delete(record.key)
}

/** The page's small values. When the browser database refuses, they go to local storage until it opens again. */
export const storage = {
  async set(key: string, value: unknown) {
    await storage.put([{ key, value: String(value) }])
    return { key, value }
  },
  /** Sets several at once. An empty value deletes. */
  async put(records: KvRecord[]) {
    const keys = records.map(({ key }) => key)
    const strays = keys.map(strayOf)
    try {
      const transaction = await begin('kv', 'readwrite')
      for (const record of records) write(transaction, record)
      // It ends on disk even if the window closes now.
      transaction.commit()
      await stored(transaction)
      settle(keys, strays)
    } catch (error) {
      refused(error)
      try {
        for (const { key, value } of records) setStray(key, value)
      } catch {
        throw error
      }
    }
  },
  /** The same while the page is being left: what would have to wait in the database for another write is lost there. */
  putNow(records: KvRecord[]) {
    try {
      for (const { key, value } of records) setStray(key, value)
    } catch {
      // It may be full, or hold only small values.
      void storage.put(records)
    }
  },
  /**
   * Replaces the values of some keys by what `change` makes of them, with no other window's write in between. Null deletes
   * one, and undefined leaves it as it is. On a disk that is too full to open the database, `isUnread` says that a value
   * which seems to be missing may stand there.
   */
  async change(
    keys: string[],
    change: (before: (string | undefined)[], isUnread: boolean) => (string | null | undefined)[],
  ) {
    let values: (string | undefined)[] | undefined
    let strays: (string | undefined)[] = []
    const decide = (records: (KvRecord | undefined)[], isUnread = false) => {
      strays = keys.map(strayOf)
      const before = strays.map((stray, at) => newest(stray, records[at]))
      return change(before, isUnread).map(value => (value === null ? '' : value))
    }
    try {
      const transaction = await begin('kv', 'readwrite')
      const done = stored(transaction)
      // A failure before its end is thrown by what fails first.
      done.catch(() => {})
      const kv = transaction.objectStore('kv')
      const read = () => Promise.all(keys.map(key => settled<KvRecord | undefined>(kv.get(key))))
      let before = await read()
      // What another window's process put in local storage just now is a moment behind the end of its transaction.
      if (mayRefuse()) before = await read()
      values = decide(before)
      for (const [at, value] of values.entries()) if (value !== undefined) write(transaction, { key: keys[at], value })
      if (mayRefuse()) strays = setEarly(keys, values, strays)
      // It ends on disk even if the window closes now.
      transaction.commit()
      await done
      settle(
        keys,
        values.map((value, at) => (value === undefined ? value : strays[at])),
      )
    } catch (error) {
      refused(error)
      try {
        values ??= decide([], !!kept(WORKED))
        for (const [at, value] of values.entries()) {
          if (value !== undefined && value !== strays[at]) setStray(keys[at], value)
        }
      } catch {
        throw error
      }
    }
  },
  /** The values of some keys as they stood in one moment. As for `all`, a failed read is an error. */
  async read(keys: string[]): Promise<(string | undefined)[]> {
    let records: (KvRecord | undefined)[] = []
    try {
      records = await ask(kv => Promise.all(keys.map(key => settled<KvRecord | undefined>(kv.get(key)))), [])
    } catch (error) {
      if (keys.some(key => strayOf(key) === undefined)) throw error
    }
    return keys.map((key, at) => newest(strayOf(key), records[at]))
  },
  async get(key: string): Promise<KvRecord | null> {
    const [value] = await storage.read([key]).catch(() => [])
    return value === undefined ? null : { key, value }
  },
  async delete(key: string) {
    await storage.put([{ key, value: '' }])
    return { key, deleted: true }
  },
  async list(prefix = ''): Promise<{ keys: string[] }> {
    const keys = new Set(await ask(kv => settled(kv.getAllKeys(beginning(prefix))) as Promise<string[]>, []))
    for (const { key, value } of straysOf(prefix)) {
      if (value) keys.add(key)
      else keys.delete(key)
    }
    return { keys: [...keys] }
  },
  /** Every record whose key begins with the prefix, in the order of their keys. */
  async all(prefix: string): Promise<KvRecord[]> {
    for await (const records of storage.parts(prefix)) return records
    return []
  },
  /** The same, so many of them at a time. */
  async *parts(prefix: string, size?: number) {
    let last = ''
    let records: KvRecord[]
    do {
      const range = last ? IDBKeyRange.bound(last, `${prefix}\uffff`, true) : beginning(prefix)
      records = await ask(kv => settled<KvRecord[]>(kv.getAll(range, size)), [])
      const begin = last
      last = records.length === size ? records.at(-1)!.key : `${prefix}\uffff`
      const strays = straysOf(prefix).filter(({ key }) => key > begin && key <= last)
      yield (strays.length ? joined(records, strays) : records).filter(({ value }) => value)
    } while (records.length === size)
  },
}

/** The bytes of people's files. There is no second place for them: when the database refuses, the caller is told. */
export const fileStorage = {
  async save(id: string, data: FileRecord['data'], meta: FileRecord['meta']) {
    try {
      const transaction = await begin('files', 'readwrite')
      transaction.objectStore('files').put({ id, data, meta, savedAt: Date.now() } satisfies FileRecord)
      await stored(transaction)
    } catch (error) {
      if (!(data instanceof Blob) || (error as DOMException).name === 'QuotaExceededError') throw error
      // Private windows of Safari take no blob, but its bytes.
      await fileStorage.save(id, await data.arrayBuffer(), meta)
    }
    return { id }
  },
  async load(id: string): Promise<FileRecord | null> {
    return (await settled((await reading('files')).get(id))) ?? null
  },
  async getFile(id: string): Promise<Blob | null> {
    const record = await fileStorage.load(id)
    if (!record?.data) return null
    const bytes = typeof record.data === 'string' ? base64ToArrayBuffer(record.data) : record.data
    return new Blob([bytes], { type: record.meta?.type ?? '' })
  },
  async delete(id: string) {
    const transaction = await begin('files', 'readwrite')
    transaction.objectStore('files').delete(id)
    await stored(transaction)
    return { id, deleted: true }
  },
  async list(): Promise<FileRecord[]> {
    return settled((await reading('files')).getAll())
  },
}

const INSTALL_KEY = 'velmora-install'
const INSTALL_MARK = 'orvexa-app26-v3'
const PROBE = 'vx_probe'

/** True where the browser doesn't tell: opening it then says more. */
const hasDatabase = async () => {
  try {
    return (await indexedDB.databases()).some(({ name }) => name === DATABASE)
  } catch {
    return true
  }
}

/** Whether nothing was ever kept here. Making the database takes a busy disk many seconds, and nobody waits for an empty one. */
export const isUntouched = async () => !kept(WORKED) && !strayKeys().length && !(await hasDatabase())

const isMarked = () => kept(INSTALL_KEY) === INSTALL_MARK

/** Whether anything here was written by this program, which alone lists cards and has records with a slash in their key. */
const isOurs = async (isStored: boolean) => {
  const stored = isStored ? await settled((await reading('kv')).getAllKeys()) : []
  return [...stored, ...strayKeys()].some(key => /^pendrel-cards:|\//.test(`${key}`))
}

/**
 * Clears what an older installation left on this device; the account's cloud copy comes back at sign-in. A device that
 * can't keep the mark is left alone, since otherwise every start would clear it. So is one whose records are this program's:
 * a browser may lose the mark alone, as it does on a full disk. Answers whether there was something to clear.
 */
export const resetForeignInstall = async (): Promise<boolean> => {
  if (isMarked() || !keep(PROBE, '1') || kept(PROBE) !== '1') return false
  forget(PROBE)
  const isStored = await hasDatabase()
  try {
    if (await isOurs(isStored)) {
      keep(INSTALL_KEY, INSTALL_MARK)
      return false
    }
  } catch (error) {
    // Only a database of another form is surely another installation's.
    if ((error as Error | null)?.name !== 'VersionError') return false
  }
  if (isStored) {
    await new Promise<void>(done => {
      const request = indexedDB.deleteDatabase(DATABASE)
      request.onsuccess = request.onerror = request.onblocked = () => done()
    }).catch(() => {})
  }
  // Another window was faster, and what stands here now is new.
  if (isMarked()) return false
  const old = Object.keys(localStorage).filter(key => /^(pendrel|velmora)-/.test(key))
  for (const key of old) localStorage.removeItem(key)
  localStorage.setItem(INSTALL_KEY, INSTALL_MARK)
  console.log('[Velmora] Instalação nova detectada — dados locais antigos removidos.')
  return old.length > 0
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
