import { setImmediate } from 'node:timers/promises'
import type { InStatement } from '@libsql/client'
import type { Store } from '../../store'
import { hashOf, hashOfParts } from './hash'
import { type Path, type Value, valueIn } from './value'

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
}

/** What lies at a path. Its text may be long, so it comes in pieces, and each is read when it is asked for. */
export interface Found {
  hash: string
  size: number
  pieces: number
  text(): AsyncIterable<string>
}

const PIECE = 256 * 1024

/** The keys from a place down to a record below it. */
export const keysBelow = (place: string, record: string): string[] =>
  record.slice(place ? place.length + 1 : 0).split('/')

const range = (place: string): [from: string, to: string] => (place ? [`${place}/`, `${place}0`] : ['', '\u{10ffff}'])

type Head = { path: string; hash: string; size: number }

export const openRecords = async (store: Store) => {
  await store.batch(
    [
      `create table if not exists live (
        path text primary key, hash text not null, size integer not null, value text not null)`,
      `create table if not exists live_farewells (
        session text not null, request integer not null, path text not null, value text not null, auth text not null)`,
      'create index if not exists live_farewells_session on live_farewells (session)',
    ],
    'write',
  )

  let breath = performance.now()
  const rows = async <T>(sql: string, args: string[]) => {
    // A local store answers without giving way to anybody, and a long list asks it many times.
    if (performance.now() - breath > 10) {
      await setImmediate()
      breath = performance.now()
    }
    return (await store.execute({ sql, args })).rows as unknown as T[]
  }

  const texts = async (places: string[]) =>
    new Map(
      (
        await rows<{ path: string; value: string }>(
          `select path, value from live where path in (${places.map(() => '?').join()})`,
          places,
        )
      ).map(row => [row.path, row.value]),
    )

  const heads = (place: string) =>
    rows<Head>('select path, hash, size from live where path >= ? and path < ? order by path', range(place))

  const committed: Records = {
    async read(places) {
      const found = await texts(places)
      return places.map(place => (found.has(place) ? JSON.parse(found.get(place)!) : null))
    },
    below: async place => new Map((await heads(place)).map(({ path, hash }) => [path, hash])),
    anyBelow: async place =>
      (await rows('select 1 from live where path >= ? and path < ? limit 1', range(place))).length > 0,
  }

  const find = async (path: Path): Promise<Found> => {
    const place = path.join('/')
    if (path.length < RECORD_DEPTH) {
      const list = await heads(place)
      if (list.length) return foundIn(place, list, texts)
    }
    const [record] = await committed.read([path.slice(0, RECORD_DEPTH).join('/')])
    const value = valueIn(record!, path.slice(RECORD_DEPTH))
    const text = JSON.stringify(value)
    return {
      hash: hashOf(value),
      size: text.length,
      pieces: 1,
      async *text() {
        yield text
      },
    }
  }

  const commit = async (changes: Map<string, Value | null>, also: InStatement[]) => {
    const statements: InStatement[] = [...changes].map(([path, value]) => {
      if (value === null) return { sql: 'delete from live where path = ?', args: [path] }
      const text = JSON.stringify(value)
      return {
        sql: 'insert or replace into live (path, hash, size, value) values (?, ?, ?, ?)',
        args: [path, hashOf(value), text.length, text],
      }
    })
    if (statements.length + also.length) await store.batch([...statements, ...also], 'write')
  }

  return { ...committed, find, commit, rows }
}

/** One JSON text out of many records in the order of their paths. */
const foundIn = (place: string, heads: Head[], texts: (places: string[]) => Promise<Map<string, string>>): Found => {
  const chunks: string[][] = []
  let size = 0
  let room = 0
  for (const head of heads) {
    if (room <= 0) {
      chunks.push([])
      room = PIECE
    }
    chunks.at(-1)!.push(head.path)
    room -= head.size + 64
    size += head.size
  }

  async function* text() {
    let open: string[] | null = null
    for (const chunk of chunks) {
      const found = await texts(chunk)
      let piece = ''
      for (const path of chunk) {
        const maps = keysBelow(place, path)
        const key = maps.pop()!
        let shared = 0
        while (open && shared < maps.length && maps[shared] === open[shared]) shared++
        piece += open ? `${'}'.repeat(open.length - shared)},` : '{'
        for (const map of maps.slice(shared)) piece += `${JSON.stringify(map)}:{`
        // A record that was deleted since: null is nothing.
        piece += `${JSON.stringify(key)}:${found.get(path) ?? null}`
        open = maps
      }
      yield chunk === chunks.at(-1) ? piece + '}'.repeat(open!.length + 1) : piece
    }
  }

  return {
    hash: hashOfRecords(new Map(heads.map(({ path, hash }) => [path, hash])), place),
    size,
    pieces: chunks.length,
    text,
  }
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
