import { begin, hasWorked, onOpened, open, reading, settled, stored, transact } from './database'
import { redraw } from './markup'
import { forgetOld, forgetStrays, setStray, strayKeys, strayOf, straysOf, TAKEN } from './refused'
import { deviceState, state } from './state'

declare module './state' {
  interface State {
    /** The browser's database has no room for what is written now. */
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
export const isLockedUp = () =>
  open().then(
    () => false,
    error => {
      refused(error)
      return isFull(error)
    },
  )

/** The database has taken what is newer than these strays. */
const settle = (keys: string[], strays: (string | undefined)[]) => {
  const value = forgetStrays(keys, strays)
  if (value) void storage.put([{ key: TAKEN, value }])
}

/** What stands under a key by now. */
const newest = (stray?: string, record?: KvRecord) => (stray ?? record?.value) || undefined

const beginning = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

/**
 * Reads what the database holds. Where it worked before, a failure is an error: taken for "nothing there", the next save
 * would replace what stands there.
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

/** The page's small values. When the browser database refuses, they go to local storage until it opens again. */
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
   * which seems to be missing may stand there. Where `change` doesn't look at them, they aren't read: a window that closes now
   * has no time for that.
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
      // A failure before its end is thrown by what fails first.
      done.catch(() => {})
      const kv = transaction.objectStore('kv')
      const looks = change.length > 0
      const read = () => Promise.all((looks ? keys : []).map(key => settled<KvRecord | undefined>(kv.get(key))))
      let before = await read()
      // What another window's process put in local storage just now is a moment behind the end of its transaction.
      if (mayRefuse()) before = await read()
      values = decide(before)
      for (const [at, value] of values.entries()) if (value !== undefined) write(transaction, { key: keys[at], value })
      if (looks && mayRefuse()) {
        try {
          // Other windows that change it wait for the transaction alone, and would go on from what stood there before.
          setAside(values)
        } catch {
          // It has no room for this, but the database may.
        }
        strays = keys.map(strayOf)
      }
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
        values ??= decide([], hasWorked())
        setAside(values)
      } catch {
        throw error
      }
    }
  },
  /** The values of some keys as they stood in one moment. As for `all`, a failed read is an error. */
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
    const keys = new Set(await ask(kv => settled(kv.getAllKeys(beginning(prefix))) as Promise<string[]>))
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
      records = await ask(kv => settled<KvRecord[]>(kv.getAll(range, size)))
      const begin = last
      last = records.length === size ? records.at(-1)!.key : `${prefix}\uffff`
      const strays = straysOf(prefix).filter(({ key }) => key > begin && key <= last)
      yield (strays.length ? joined(records, strays) : records).filter(({ value }) => value)
    } while (records.length === size)
  },
}
