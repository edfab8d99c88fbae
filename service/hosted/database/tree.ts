import type { InStatement } from '@libsql/client'
import { hashOf } from './hash'
import type { Growth } from './quotas'
import { hashOfRecords, keysBelow, RECORD_DEPTH, RECORD_OVERHEAD, type Records } from './records'
import { type Copies, isMap, type Path, type Value, valueIn, withPart } from './value'

/** Changes that aren't stored yet. Read as `Records`, it shows the tree with these changes. */
export interface Draft extends Records {
  changes: ReadonlyMap<string, Value | null>
  set(place: string, value: Value | null): void
  /** The JSON of a changed record, as it will be stored. To be called once all changes to it are made. */
  jsonOf(place: string): string
  growth: Growth
  /** Takes over the changes of a draft that is based on this one. */
  add(draft: Draft): void
  copies: Copies
  /** Further statements for the transaction that stores the changes. */
  statements: InStatement[]
}

export const draftOn = (base: Records): Draft => {
  const changes = new Map<string, Value | null>()
  const texts = new Map<string, string>()
  /** For each place, the changed places below it. A merge of thousands of parts needs them for every part. */
  const changedPlaces = new Map<string, Set<string>>([['', new Set()]])
  const changedBelow = (place: string) =>
    [...(changedPlaces.get(place) ?? [])].map(path => [path, changes.get(path)!] as const)

  const below = async (place: string) => {
    const records = await base.below(place)
    for (const [path, value] of changedBelow(place)) {
      if (value === null) records.delete(path)
      else records.set(path, await hashOf(value))
    }
    return records
  }

  const draft: Draft = {
    changes,
    jsonOf(place) {
      if (!texts.has(place)) texts.set(place, JSON.stringify(changes.get(place)))
      return texts.get(place)!
    },
    add(other) {
      for (const [place, value] of other.changes) {
        draft.set(place, value)
        if (value !== null) texts.set(place, other.jsonOf(place))
      }
      draft.statements.push(...other.statements)
      for (const [part, by] of other.growth) draft.growth.set(part, (draft.growth.get(part) ?? 0) + by)
    },
    copies: new WeakMap(),
    growth: new Map(),
    set(place, value) {
      texts.delete(place)
      if (!changes.has(place)) {
        changedPlaces.get('')!.add(place)
        for (let end = place.indexOf('/'); end > 0; end = place.indexOf('/', end + 1)) {
          const above = place.slice(0, end)
          if (!changedPlaces.has(above)) changedPlaces.set(above, new Set())
          changedPlaces.get(above)!.add(place)
        }
      }
      changes.set(place, value)
    },
    statements: [],
    async read(places) {
      const others = await base.read(places.filter(place => !changes.has(place)))
      return places.map(place => (changes.has(place) ? changes.get(place)! : others.shift()!))
    },
    async sizes(places) {
      const sizes = await base.sizes(places.filter(place => !changes.has(place)))
      for (const place of places)
        if (changes.get(place) != null) sizes.set(place, draft.jsonOf(place).length + RECORD_OVERHEAD)
      return sizes
    },
    below,
    async anyBelow(place) {
      const changed = changedBelow(place)
      if (changed.some(([, value]) => value !== null)) return true
      return changed.length ? (await below(place)).size > 0 : base.anyBelow(place)
    },
  }
  return draft
}

const recordOf = (path: Path) => path.slice(0, RECORD_DEPTH).join('/')

/** The places above a path that can hold a leaf of their own. */
const leavesAbove = (path: Path) => path.slice(1, RECORD_DEPTH).map((_, i) => path.slice(0, i + 1).join('/'))

const split = (path: Path, value: Value): [place: string, value: Value][] =>
  isMap(value) && path.length < RECORD_DEPTH
    ? Object.entries(value).flatMap(([key, part]) => split([...path, key], part))
    : [[path.join('/'), value]]

export const write = async (draft: Draft, path: Path, value: Value | null): Promise<void> => {
  const above = leavesAbove(path)
  const leaves = await draft.read(above)
  if (path.length < RECORD_DEPTH) {
    for (const place of (await draft.below(path.join('/'))).keys()) draft.set(place, null)
    draft.set(recordOf(path), null)
    if (value !== null) for (const [place, part] of split(path, value)) draft.set(place, part)
  } else if (path.length === RECORD_DEPTH) draft.set(recordOf(path), value)
  else {
    const [old] = await draft.read([recordOf(path)])
    const next = withPart(old!, path.slice(RECORD_DEPTH), value, draft.copies)
    if (next !== old) draft.set(recordOf(path), next)
  }
  if (value !== null) for (const [i, leaf] of leaves.entries()) if (leaf !== null) draft.set(above[i]!, null)
}

export const valueAt = async (records: Records, path: Path): Promise<Value | null> => {
  const place = path.join('/')
  const places = path.length < RECORD_DEPTH ? [...(await records.below(place)).keys()] : []
  if (!places.length) return valueIn((await records.read([recordOf(path)]))[0]!, path.slice(RECORD_DEPTH))
  const root: { [key: string]: Value } = Object.create(null)
  for (let i = 0; i < places.length; i += 100) {
    const batch = places.slice(i, i + 100)
    for (const [j, value] of (await records.read(batch)).entries()) {
      const keys = keysBelow(place, batch[j]!)
      const last = keys.pop()!
      let map = root
      for (const key of keys) map = (map[key] ??= Object.create(null)) as { [key: string]: Value }
      map[last] = value!
    }
  }
  return root
}

export const hashAt = async (records: Records, path: Path): Promise<string> => {
  const below = path.length < RECORD_DEPTH ? await records.below(path.join('/')) : new Map<string, string>()
  return below.size ? hashOfRecords(below, path.join('/')) : hashOf(await valueAt(records, path))
}

/** What an access rule needs of a value: the leaf, null if there is nothing, or that it is a map. */
export type Shape = Exclude<Value, object> | typeof MAP | null
export const MAP = Symbol('a map')

export const shapeAt = async (records: Records, path: Path): Promise<Shape> => {
  if (path.length < RECORD_DEPTH && (await records.anyBelow(path.join('/')))) return MAP
  const [record] = await records.read([recordOf(path)])
  const value = valueIn(record!, path.slice(RECORD_DEPTH))
  return isMap(value) ? MAP : value
}

export const keysAt = async (records: Records, path: Path): Promise<string[]> => {
  const place = path.join('/')
  if (path.length < RECORD_DEPTH) {
    return [...new Set([...(await records.below(place)).keys()].map(record => keysBelow(place, record)[0]!))]
  }
  const value = await valueAt(records, path)
  return isMap(value) ? Object.keys(value) : []
}
