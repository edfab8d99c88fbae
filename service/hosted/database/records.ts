import type { InStatement } from '@libsql/client'
import { pause, shouldPause } from '../../pause'
import type { Store } from '../../store'
import { hashOf, hashOfParts } from './hash'
import { isMap, type Path, readTooLarge, type Value, valueIn } from './value'

/**
 * The tree is kept as records, one row each: the whole subtree at a path of exactly four keys, such as
 * `users/<uid>/threads/<id>`, or a single leaf above that. So a change to one thread writes one row, a list of threads
 * is one range of rows, and no record lies below another.
 */
export const RECORD_DEPTH = 4

/** The tree at one moment, by record. Places are paths joined by "/". */
export interface Records {
  read(places: string[]): Promise<(Value | null)[]>
  /** The records below a place, with the hash of each. */
  below(place: string): Promise<Map<string, string>>
  anyBelow(place: string): Promise<boolean>
  /** What the records at these places take up, for those that exist. */
  sizes(places: string[]): Promise<Map<string, number>>
}

/** What lies at a path. Its JSON may be long, so it comes in pieces, and each is read when it is asked for. */
export interface StreamedValue {
  hash: string
  size: number
  /** About what it takes in memory until it is read. */
  memorySize: number
  pieces: number
  json(): AsyncIterable<Buffer>
}

const CHUNK_CHARS = 256 * 1024
/** How much text of the records that were used last stays in memory. */
const MAX_CACHE_CHARS = 32 * 1024 * 1024
/** Characters that all cached sort orders may take up. */
const MAX_SORT_ORDER_CHARS = 64 * 1024 * 1024
const ROWS_PER_STATEMENT = 50
/** Rows of a list that are read at once: nobody else is served meanwhile. */
const ROWS_PER_STEP = 1000
/** What a record costs beside its text. */
export const RECORD_OVERHEAD = 64

/** The keys from a place down to a record below it. */
export const keysBelow = (place: string, record: string): string[] =>
  record.slice(place ? place.length + 1 : 0).split('/')

const range = (place: string): [from: string, to: string] => (place ? [`${place}/`, `${place}0`] : ['', '\u{10ffff}'])

type RecordHead = { path: string; hash: string; size: number }

export const openRecords = async (store: Store) => {
  await store.batch(
    [
      `create table if not exists live (
        path text primary key, hash text not null, size integer not null, value text not null)`,
      `create table if not exists live_farewells (
        session text not null, request text not null, path text not null, value text not null, auth text not null)`,
      'create index if not exists live_farewells_session on live_farewells (session)',
    ],
    'write',
  )

  const rows = async <T>(sql: string, args: string[]) => {
    // A local store answers without yielding to the event loop, and a long list takes many queries.
    if (shouldPause()) await pause()
    return (await store.execute(sql, args)).rows as unknown as T[]
  }

  /**
   * The cache: records that were used lately, and older ones, which are dropped all together, since a map gets slow when entries
   * are deleted one by one. A null value means that there is no record. Every write updates it, so it is never out of date.
   */
  let recent = new Map<string, { value: Value | null; size: number }>()
  let older: typeof recent = new Map()
  let recentSize = 0
  const remember = (place: string, value: Value | null, size: number) => {
    recentSize += size - (recent.get(place)?.size ?? 0)
    recent.set(place, { value, size })
    if (recentSize <= MAX_CACHE_CHARS / 2) return
    older = recent
    recent = new Map()
    recentSize = 0
  }

  /** One column of the records at these places, where they exist. Long values are read four times as fast as a blob. */
  const column = async <T>(name: 'value' | 'size' | 'cast(value as blob)', places: string[]) => {
    const questionMarks = places.map(() => '?').join()
    const found = await rows<{ path: string; it: T }>(
      `select path, ${name} it from live where path in (${questionMarks})`,
      places,
    )
    return new Map(found.map(row => [row.path, row.it]))
  }

  const heads = async (place: string) => {
    const found: RecordHead[] = []
    const [from, to] = range(place)
    for (let last = from; ; last = found.at(-1)!.path) {
      const sql = `select path, hash, size from live where path > ? and path < ? order by path limit ${ROWS_PER_STEP}`
      const batch = await rows<RecordHead>(sql, [last, to])
      for (const head of batch) found.push(head)
      if (batch.length < ROWS_PER_STEP) return found
    }
  }

  const committed: Records = {
    async read(places) {
      // Taken out first, since `remember` may drop them from the cache.
      const cached = places.map(place => recent.get(place) ?? older.get(place))
      const unknown = places.filter((_, i) => !cached[i])
      const found = unknown.length ? await column<string>('value', unknown) : new Map<string, string>()
      return places.map((place, i) => {
        const text = found.get(place)
        const value = cached[i] ? cached[i].value : text === undefined ? null : JSON.parse(text)
        remember(place, value, cached[i]?.size ?? (text?.length ?? 0) + RECORD_OVERHEAD)
        return value
      })
    },
    below: async place => new Map((await heads(place)).map(({ path, hash }) => [path, hash])),
    anyBelow: async place =>
      (await rows('select 1 from live where path >= ? and path < ? limit 1', range(place))).length > 0,
    async sizes(places) {
      const sizes = new Map<string, number>()
      const unknown = places.filter(place => {
        const cached = recent.get(place) ?? older.get(place)
        if (cached?.value != null) sizes.set(place, cached.size)
        return !cached
      })
      for (const group of inGroups(unknown))
        for (const [place, size] of await column<number>('size', group)) sizes.set(place, size + RECORD_OVERHEAD)
      return sizes
    },
  }

  /** The sort orders that were used lately, the latest at the end. Every write updates them. */
  const orders = new Map<string, { place: string; by: Path; values: Map<string, Value | null>; size: number }>()

  /** About how many characters a child takes up in a sort order. */
  const weigh = (value: Value | null) => 100 + (typeof value === 'string' ? value.length : 0)

  const dropOldOrders = () => {
    let total = 0
    for (const { size } of orders.values()) total += size
    for (const [oldest, { size }] of orders) {
      if (total <= MAX_SORT_ORDER_CHARS) break
      total -= size
      orders.delete(oldest)
    }
  }

  /** The value by which a record is sorted. All maps are equal, so an empty one is enough. */
  const rankIn = (record: Value, by: Path) => {
    const value = valueIn(record, by)
    return isMap(value) ? {} : value
  }

  /** The value by which each child of a path is sorted; null if the children aren't records, or a key in `by` has a quote. */
  const order = async (path: Path, by: Path) => {
    if (path.length !== RECORD_DEPTH - 1 || by.some(key => key.includes('"'))) return null
    const place = path.join('/')
    const name = JSON.stringify([place, by])
    let cached = orders.get(name)
    if (!cached) {
      const inside = `$${by.map(key => `."${key}"`).join('')}`
      type Row = { path: string; type: string | null; value: Value }
      const rank = ({ type, value }: Row) =>
        type === 'object' || type === 'array' ? {} : type === 'true' || type === 'false' ? type === 'true' : value
      const values = new Map<string, Value | null>()
      let size = 1000
      for (const paths of groupBySize(await heads(place))) {
        const found = await rows<Row>(
          `select path, json_type(value, ?) type, json_extract(value, ?) value from live
            where path in (${paths.map(() => '?').join()})`,
          [inside, inside, ...paths],
        )
        for (const row of found) {
          const value = rank(row)
          values.set(keysBelow(place, row.path)[0]!, value)
          size += weigh(value)
        }
        if (size > MAX_SORT_ORDER_CHARS) throw readTooLarge()
      }
      cached = { place, by, values, size }
    }
    orders.delete(name)
    orders.set(name, cached)
    dropOldOrders()
    return cached.values
  }

  /**
   * The size of a path with everything below it; for a path inside a record, that of the whole record. Beyond `most`, it may not
   * count all of it.
   */
  const sizeBelow = async (path: Path, most: number) => {
    const place = path.slice(0, RECORD_DEPTH).join('/')
    const [sum] = await rows<{ size: number }>(
      `select total(size + ${RECORD_OVERHEAD}) size from (
        select size from live where path = ? or (path >= ? and path < ?) limit ${Math.ceil(most / RECORD_OVERHEAD) + 1}
      )`,
      [place, ...range(place)],
    )
    return sum!.size
  }

  const reorder = (changes: ReadonlyMap<string, Value | null>) => {
    for (const cached of orders.values())
      for (const [path, value] of changes) {
        const { place, by, values } = cached
        if (!path.startsWith(`${place}/`)) continue
        const key = keysBelow(place, path)[0]!
        const old = values.get(key)
        if (old !== undefined) cached.size -= weigh(old)
        if (value === null) values.delete(key)
        else {
          const rank = rankIn(value, by)
          values.set(key, rank)
          cached.size += weigh(rank)
        }
      }
    dropOldOrders()
  }

  const find = async (path: Path): Promise<StreamedValue> => {
    const place = path.join('/')
    if (path.length < RECORD_DEPTH) {
      const list = await heads(place)
      if (list.length) return joinRecords(place, list, places => column<ArrayBuffer>('cast(value as blob)', places))
    }
    const [record] = await committed.read([path.slice(0, RECORD_DEPTH).join('/')])
    const value = valueIn(record!, path.slice(RECORD_DEPTH))
    const json = Buffer.from(JSON.stringify(value))
    return {
      hash: await hashOf(value),
      size: json.length,
      memorySize: json.length,
      pieces: 1,
      async *json() {
        yield json
      },
    }
  }

  const commit = async (
    changes: ReadonlyMap<string, Value | null>,
    jsonOf: (place: string) => string,
    moreStatements: InStatement[],
  ) => {
    const gone = [...changes.keys()].filter(place => changes.get(place) === null)
    const kept: { place: string; value: Value; hash: string; text: string }[] = []
    for (const [place, value] of changes)
      if (value !== null) kept.push({ place, value, hash: await hashOf(value), text: jsonOf(place) })
    const statements = [
      ...inGroups(gone).map(group => ({
        sql: `delete from live where path in (${group.map(() => '?').join()})`,
        args: group,
      })),
      ...inGroups(kept).map(group => ({
        sql: `insert or replace into live (path, hash, size, value) values ${group.map(() => '(?, ?, ?, ?)').join()}`,
        args: group.flatMap(({ place, hash, text }) => [place, hash, text.length, text]),
      })),
      ...moreStatements,
    ]
    if (statements.length) await store.batch(statements, 'write')
    reorder(changes)
    for (const place of gone) remember(place, null, RECORD_OVERHEAD)
    for (const { place, value, text } of kept) remember(place, value, text.length + RECORD_OVERHEAD)
  }

  return { ...committed, order, sizeBelow, find, commit, rows }
}

/** The stored tree, with its cache of records and sort orders. */
export type StoredRecords = Awaited<ReturnType<typeof openRecords>>

const inGroups = <T>(list: T[]): T[][] =>
  Array.from({ length: Math.ceil(list.length / ROWS_PER_STATEMENT) }, (_, i) =>
    list.slice(i * ROWS_PER_STATEMENT, (i + 1) * ROWS_PER_STATEMENT),
  )

/** The places of records, in groups that are read at once. */
const groupBySize = (heads: RecordHead[]): string[][] => {
  const groups: string[][] = []
  let room = 0
  for (const { path, size } of heads) {
    if (room <= 0) {
      groups.push([])
      room = CHUNK_CHARS
    }
    groups.at(-1)!.push(path)
    room -= size + RECORD_OVERHEAD
  }
  return groups
}

/** One JSON text out of many records in the order of their paths. */
const joinRecords = (
  place: string,
  heads: RecordHead[],
  jsonOf: (places: string[]) => Promise<Map<string, ArrayBuffer>>,
): StreamedValue => {
  const chunks = groupBySize(heads)
  const size = heads.reduce((sum, head) => sum + head.size, 0)

  async function* json() {
    let open: string[] | null = null
    for (const chunk of chunks) {
      const found = await jsonOf(chunk)
      const piece: Buffer[] = []
      for (const path of chunk) {
        const maps = keysBelow(place, path)
        const key = maps.pop()!
        let shared = 0
        while (open && shared < maps.length && maps[shared] === open[shared]) shared++
        let before = open ? `${'}'.repeat(open.length - shared)},` : '{'
        for (const map of maps.slice(shared)) before += `${JSON.stringify(map)}:{`
        // A record that was deleted meanwhile is sent as null, which clients read as absent.
        const json = found.get(path)
        piece.push(Buffer.from(`${before}${JSON.stringify(key)}:`), json ? Buffer.from(json) : Buffer.from('null'))
        open = maps
      }
      if (chunk === chunks.at(-1)) piece.push(Buffer.from('}'.repeat(open!.length + 1)))
      yield Buffer.concat(piece)
    }
  }

  const hash = hashOfRecords(new Map(heads.map(({ path, hash }) => [path, hash])), place)
  return { hash, size, memorySize: heads.length * 100, pieces: chunks.length, json }
}

type Branch = Map<string, Branch | string>

/** The hash of the map that these records make up below a place. */
export const hashOfRecords = (records: Map<string, string>, place: string): string => {
  const root: Branch = new Map()
  for (const [path, hash] of records) {
    const keys = keysBelow(place, path)
    const last = keys.pop()!
    let branch = root
    for (const key of keys) {
      if (!branch.has(key)) branch.set(key, new Map())
      branch = branch.get(key) as Branch
    }
    branch.set(last, hash)
  }
  const fold = (branch: Branch): string =>
    hashOfParts([...branch].map(([key, part]) => [key, typeof part === 'string' ? part : fold(part)]))
  return fold(root)
}
