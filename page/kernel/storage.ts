import { begin, hasWorked, onOpened, open, reading, settled, stored, transact } from './database'
import { redraw } from './markup'
import { forgetOld, forgetStrays, setStray, strayKeys, strayOf, straysOf, TAKEN } from './refused'
import { deviceState, state } from './state'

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

const mayRefuse = () => state.isDeviceFull || strayKeys().length > 0

const bringBack = async () => {
  for (const key of strayKeys()) await storage.change([key], ([value]) => [value ?? null])
}

onOpened(async database => {
  const taken = settled<KvRecord | undefined>(transact(database, 'kv').objectStore('kv').get(TAKEN))
  forgetOld((await taken.catch(() => undefined))?.value)
  void bringBack()
})

/** How long after the last refusal the database is tried again, in ms. */
const RETRY_AFTER = 15_000
let retryTimer: ReturnType<typeof setTimeout> | undefined

const isFull = (error: unknown) => (error as Error | null)?.name === 'QuotaExceededError'

const refused = (error: unknown) => {
  if (isFull(error) && !state.isDeviceFull) {
    state.isDeviceFull = true
    redraw()
  }
  clearTimeout(retryTimer)
  retryTimer = setTimeout(async () => {
    retryTimer = undefined
    await open().then(bringBack, () => {})
    if (retryTimer || !state.isDeviceFull) return
    state.isDeviceFull = false
    redraw()
  }, RETRY_AFTER)
}

/** Whether the disk is too full even for opening the database. Its data isn't lost. */
export const isLockedUp = () =>
  open().then(
    () => false,
    error => {
      refused(error)
      return isFull(error)
    },
  )

/** Call it when the database has taken these strays or something newer. */
const settle = (keys: string[], strays: (string | undefined)[]) => {
  const value = forgetStrays(keys, strays)
  if (value) void storage.put([{ key: TAKEN, value }])
}

/** The current value of a key: a stray is newer than the database's record. Undefined if it was deleted. */
const newest = (stray?: string, record?: KvRecord) => (stray ?? record?.value) || undefined

const startingWith = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

/**
 * Reads from the database. Throws if that fails on a device where it has worked before: with an empty result, the next save would
 * overwrite what is stored.
 */
const ask = async <T>(read: (kv: IDBObjectStore) => Promise<T[]>): Promise<T[]> => {
  try {
    return await read(await reading('kv'))
  } catch (error) {
    refused(error)
    if (hasWorked()) throw error
    return []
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
      const transaction = await begin('kv', 'readwrite')
      const done = stored(transaction)
      // An earlier failure is thrown by what fails first; this only prevents an unhandled rejection.
      done.catch(() => {})
      const kv = transaction.objectStore('kv')
      const needsBefore = change.length > 0
      const read = () => Promise.all((needsBefore ? keys : []).map(key => settled<KvRecord | undefined>(kv.get(key))))
      let before = await read()
      // Another window's change of local storage arrives a moment after its transaction: reading again waits for that.
      if (mayRefuse()) before = await read()
      values = decide(before)
      for (const [at, value] of values.entries()) if (value !== undefined) write(transaction, { key: keys[at], value })
      if (needsBefore && mayRefuse()) {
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
      settle(
        keys,
        values.map((value, at) => (value === undefined ? value : strays[at])),
      )
    } catch (error) {
      refused(error)
      try {
        values ??= decide([], hasWorked())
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
      records = await ask(kv => Promise.all(keys.map(key => settled<KvRecord | undefined>(kv.get(key)))))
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
    const keys = new Set(await ask(kv => settled(kv.getAllKeys(startingWith(prefix))) as Promise<string[]>))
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
  /** Like `all`, but yields at most `size` records at a time. */
  async *parts(prefix: string, size?: number) {
    let last = ''
    let records: KvRecord[]
    do {
      const range = last ? IDBKeyRange.bound(last, `${prefix}\uffff`, true) : startingWith(prefix)
      records = await ask(kv => settled<KvRecord[]>(kv.getAll(range, size)))
      const begin = last
      last = records.length === size ? records.at(-1)!.key : `${prefix}\uffff`
      const strays = straysOf(prefix).filter(({ key }) => key > begin && key <= last)
      yield (strays.length ? joined(records, strays) : records).filter(({ value }) => value)
    } while (records.length === size)
  },
}
