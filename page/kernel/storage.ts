import {
  beginTransaction,
  hasOpenedDatabase,
  newTransaction,
  onDatabaseOpen,
  openDatabase,
  resultOf,
  storeForReading,
  whenStored,
} from './database'
import { redraw } from './markup'
import { deviceState, state } from './state'
import { forgetOldStrays, forgetStrays, setStray, strayKeys, strayOf, straysOf, TAKEN_KEY } from './strays'

declare module './state' {
  interface State {
    /** True while the browser's database has no room for new data. */
    isDeviceFull: boolean
  }
}
deviceState({ isDeviceFull: false })

/** A small value kept on this device; callers store JSON texts or plain words. */
interface KvRecord {
  key: string
  value: string
}

const hasRefused = () => state.isDeviceFull || strayKeys().length > 0

const retryStrays = async () => {
  for (const key of strayKeys()) await storage.change([key], ([value]) => [value ?? null])
}

onDatabaseOpen(async database => {
  const taken = resultOf<KvRecord | undefined>(newTransaction(database, 'kv').objectStore('kv').get(TAKEN_KEY))
  forgetOldStrays((await taken.catch(() => undefined))?.value)
  void retryStrays()
})

/** How long after the last refusal the database is tried again, in ms. */
const RETRY_AFTER_MS = 15_000
let retryTimer: ReturnType<typeof setTimeout> | undefined

const isFull = (error: unknown) => (error as Error | null)?.name === 'QuotaExceededError'

const handleRefusal = (error: unknown) => {
  if (isFull(error) && !state.isDeviceFull) {
    state.isDeviceFull = true
    redraw()
  }
  clearTimeout(retryTimer)
  retryTimer = setTimeout(async () => {
    retryTimer = undefined
    await openDatabase().then(retryStrays, () => {})
    if (retryTimer || !state.isDeviceFull) return
    state.isDeviceFull = false
    redraw()
  }, RETRY_AFTER_MS)
}

/** Whether the disk is too full even for opening the database. Its data isn't lost. */
export const isTooFullToOpen = () =>
  openDatabase().then(
    () => false,
    error => {
      handleRefusal(error)
      return isFull(error)
    },
  )

/** Call it when the database has taken these strays or something newer. */
const forgetTakenStrays = (keys: string[], strays: (string | undefined)[]) => {
  const value = forgetStrays(keys, strays)
  if (value) void storage.put([{ key: TAKEN_KEY, value }])
}

/** The current value of a key: a stray is newer than the database's record. Undefined if it was deleted. */
const newest = (stray?: string, record?: KvRecord) => (stray ?? record?.value) || undefined

const startingWith = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

/**
 * Reads from the database. Throws if that fails on a device where it has worked before: with an empty result, the next save would
 * overwrite what is stored.
 */
const readDatabase = async <T>(read: (kv: IDBObjectStore) => Promise<T[]>): Promise<T[]> => {
  try {
    return await read(await storeForReading('kv'))
  } catch (error) {
    handleRefusal(error)
    if (hasOpenedDatabase()) throw error
    return []
  }
}

const mergedByKey = (records: KvRecord[], strays: KvRecord[]) => {
  const found = new Map([...records, ...strays].map(record => [record.key, record]))
  return [...found.values()].sort((a, b) => (a.key < b.key ? -1 : 1))
}

const write = (transaction: IDBTransaction, record: KvRecord) => {
  const kv = transaction.objectStore('kv')
  if (record.value) kv.put(record)
  else kv.delete(record.key)
}

/** Small values by their keys. When the database refuses, they go to local storage until it accepts them again. */
export const storage = {
  async set(key: string, value: unknown) {
    await storage.put([{ key, value: String(value) }])
    return { key, value }
  },
  /** Sets several at once. An empty value deletes. */
  async put(records: KvRecord[]) {
    const values = records.map(({ value }) => value)
    await storage.change(
      records.map(({ key }) => key),
      () => values,
    )
  },
  /** Like `put`, while the page closes: writes to local storage, since a write that waits for the database would be lost. */
  putNow(records: KvRecord[]) {
    try {
      for (const { key, value } of records) setStray(key, value)
    } catch {
      // Local storage may be full, or allow only small values.
      void storage.put(records)
    }
  },
  /**
   * Replaces the values of some keys by what `change` returns, with no other window writing in between. Null deletes a value, and
   * undefined leaves it as it is. `isUnread` means that the database can't be read, as on a full disk: a value that seems missing
   * may exist. If `change` has no parameters, the old values aren't read, for which a closing window has no time.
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
    const setAside = (values: (string | undefined)[]) => {
      for (const [at, value] of values.entries()) {
        if (value !== undefined && value !== strays[at]) setStray(keys[at], value)
      }
    }
    try {
      const transaction = await beginTransaction('kv', 'readwrite')
      const done = whenStored(transaction)
      // If a step before `await done` fails, nobody handles the rejection of `done`.
      done.catch(() => {})
      const kv = transaction.objectStore('kv')
      const needsBefore = change.length > 0
      const read = () => Promise.all((needsBefore ? keys : []).map(key => resultOf<KvRecord | undefined>(kv.get(key))))
      let before = await read()
      // Another window's change of local storage arrives a moment after its transaction: reading again waits for that.
      if (hasRefused()) before = await read()
      values = decide(before)
      for (const [at, value] of values.entries()) if (value !== undefined) write(transaction, { key: keys[at], value })
      if (needsBefore && hasRefused()) {
        try {
          // Before the commit: other windows wait only for this transaction, and would then build on the old stray.
          setAside(values)
        } catch {
          // Local storage has no room for it, but the database may.
        }
        strays = keys.map(strayOf)
      }
      // After `commit`, it reaches the disk even if the window closes now.
      transaction.commit()
      await done
      forgetTakenStrays(
        keys,
        values.map((value, at) => (value === undefined ? value : strays[at])),
      )
    } catch (error) {
      handleRefusal(error)
      try {
        values ??= decide([], hasOpenedDatabase())
        setAside(values)
      } catch {
        throw error
      }
    }
  },
  /** The values of some keys at one moment. Throws where reading fails, as `all` does. */
  async read(keys: string[]): Promise<(string | undefined)[]> {
    let records: (KvRecord | undefined)[] = []
    try {
      records = await readDatabase(kv => Promise.all(keys.map(key => resultOf<KvRecord | undefined>(kv.get(key)))))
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
    const keys = new Set(await readDatabase(kv => resultOf(kv.getAllKeys(startingWith(prefix))) as Promise<string[]>))
    for (const { key, value } of straysOf(prefix)) {
      if (value) keys.add(key)
      else keys.delete(key)
    }
    return { keys: [...keys] }
  },
  /** Every record whose key begins with the prefix, sorted by key. */
  async all(prefix: string): Promise<KvRecord[]> {
    for await (const records of storage.parts(prefix)) return records
    return []
  },
  /** Like `all`, but yields the records in parts of about `size`. */
  async *parts(prefix: string, size?: number) {
    let last = ''
    let records: KvRecord[]
    do {
      const range = last ? IDBKeyRange.bound(last, `${prefix}\uffff`, true) : startingWith(prefix)
      records = await readDatabase(kv => resultOf<KvRecord[]>(kv.getAll(range, size)))
      const previous = last
      last = records.length === size ? records.at(-1)!.key : `${prefix}\uffff`
      const strays = straysOf(prefix).filter(({ key }) => key > previous && key <= last)
      yield (strays.length ? mergedByKey(records, strays) : records).filter(({ value }) => value)
    } while (records.length === size)
  },
}
