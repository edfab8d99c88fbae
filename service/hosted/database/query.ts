import type { StoredRecords } from './records'
import { keysAt, MAP, shapeAt, valueAt } from './tree'
import {
  compareKeys,
  compareValues,
  DatabaseRefusal,
  FIRST_KEY,
  LAST_KEY,
  MAX_READ_CHARS,
  type Path,
  parsePath,
  readTooLarge,
  type Value,
  valueIn,
} from './value'

/** Some of the children of a path: those between two ends of an order, and of these the first or last few. */
export interface Query {
  /** What children are ordered by: a value inside them ([] for their own), or nothing but their key. */
  by: Path | 'key'
  start?: Bound
  end?: Bound
  limit?: { count: number; from: 'start' | 'end' }
}

/** A child's position in the order. */
interface Rank {
  value: Value | null
  key: string
}
type Bound = Rank & { inclusive: boolean }

export type Child = Rank & { content: Value }

/** The order's name as clients write it: ".key", ".value", ".priority" or the path of a value inside. */
const orderOf = (name: unknown): Query['by'] => {
  // Priorities are not kept, so that every child has the same.
  if (name === undefined || name === '.priority' || name === '.key') return 'key'
  return name === '.value' ? [] : parsePath(name)
}

const boundOf = (byKey: boolean, value: unknown, key: unknown, missingKey: string, inclusive: unknown): Bound => ({
  value: byKey ? null : ((value ?? null) as Value | null),
  key: byKey ? String(value) : typeof key === 'string' ? key : missingKey,
  inclusive: inclusive !== false,
})

/** Reads a query as it comes over the wire. */
export const parseQuery = (input: unknown): Query => {
  const { i, sp, sn, sin, ep, en, ein, l, vf } = input as Record<string, unknown>
  const byKey = i === '.key'
  if (l !== undefined && !(Number.isInteger(l) && (l as number) > 0))
    throw new DatabaseRefusal('invalid', 'A limit must be a whole number above 0')
  return {
    by: orderOf(i),
    start: sp === undefined ? undefined : boundOf(byKey, sp, sn, FIRST_KEY, sin),
    end: ep === undefined ? undefined : boundOf(byKey, ep, en, LAST_KEY, ein),
    limit: l === undefined ? undefined : { count: l as number, from: vf === 'r' ? 'end' : 'start' },
  }
}

const compare = (a: Rank, b: Rank) => compareValues(a.value, b.value) || compareKeys(a.key, b.key)

const inRange = ({ start, end }: Query, rank: Rank) => {
  const afterStart = start ? compare(rank, start) : 1
  const beforeEnd = end ? compare(end, rank) : 1
  return (
    (afterStart > 0 || (afterStart === 0 && start!.inclusive)) && (beforeEnd > 0 || (beforeEnd === 0 && end!.inclusive))
  )
}

const rankOf = ({ by }: Query, key: string, content: Value): Rank => ({
  key,
  value: by === 'key' ? null : valueIn(content, by),
})

const limited = <T extends Rank>({ limit }: Query, ranks: T[]): T[] => {
  ranks.sort(compare)
  if (!limit) return ranks
  return limit.from === 'start' ? ranks.slice(0, limit.count) : ranks.slice(-limit.count)
}

const ranksOf = async (records: StoredRecords, path: Path, { by }: Query): Promise<Rank[]> => {
  const known = by === 'key' ? null : await records.order(path, by)
  if (known) return [...known].map(([key, value]) => ({ key, value }))
  const ranks: Rank[] = []
  for (const key of await keysAt(records, path)) {
    const shape = by === 'key' ? null : await shapeAt(records, [...path, key, ...by])
    ranks.push({ key, value: shape === MAP ? {} : shape })
  }
  return ranks
}

export const select = async (records: StoredRecords, path: Path, query: Query): Promise<Child[]> => {
  const ranks = (await ranksOf(records, path, query)).filter(rank => inRange(query, rank))
  const children: Child[] = []
  let room = MAX_READ_CHARS
  const isMuch = (await records.sizeBelow(path, room)) > room
  for (const rank of limited(query, ranks)) {
    if (isMuch) room -= await records.sizeBelow([...path, rank.key], room)
    if (room < 0) throw readTooLarge()
    children.push({ ...rank, content: (await valueAt(records, [...path, rank.key]))! })
  }
  return children
}

/** The children that a listener with a query knows of, in order. */
export type QueryWindow = Rank[]

export const windowOn = (ranks: Rank[]): QueryWindow => ranks.map(({ key, value }) => ({ key, value }))

/** About what a window takes in memory. */
export const sizeOf = (window: QueryWindow) =>
  window.reduce((sum, { key, value }) => sum + 100 + key.length + (typeof value === 'string' ? value.length : 0), 0)

export const contentOf = (children: Child[]): Record<string, Value> =>
  Object.fromEntries(children.map(({ key, content }) => [key, content]))

/**
 * Moves a window after the children with these keys changed, or all of them, and says what its listener has to be told:
 * each child in the window that changed or is new there, and null for each that left it. After 'all', `told` is the whole
 * window instead.
 */
export const updateQueryWindow = async (
  records: StoredRecords,
  path: Path,
  query: Query,
  window: QueryWindow,
  changed: Set<string> | 'all',
): Promise<{ window: QueryWindow; told: Record<string, Value | null> }> => {
  if (changed === 'all') {
    const children = await select(records, path, query)
    return { window: windowOn(children), told: contentOf(children) }
  }
  const touched: Child[] = []
  for (const key of changed) {
    const content = await valueAt(records, [...path, key])
    if (content !== null && inRange(query, rankOf(query, key, content)))
      touched.push({ ...rankOf(query, key, content), content })
  }
  const stay = window.filter(({ key }) => !changed.has(key))
  let next: (Rank | Child)[] = limited(query, [...stay, ...touched])

  // A full window hides what lies beyond it. Once it has room, or a child in it moved past its old edge, only the
  // tree can tell which child comes next.
  const { limit } = query
  if (limit && window.length === limit.count) {
    const edge = limit.from === 'start' ? window.at(-1)! : window[0]!
    const beyond = (rank: Rank) => (limit.from === 'start' ? compare(rank, edge) > 0 : compare(rank, edge) < 0)
    if (next.length < limit.count || next.some(beyond)) next = await select(records, path, query)
  }

  const before = new Set(window.map(({ key }) => key))
  const after = new Set(next.map(({ key }) => key))
  const gone = [...before].filter(key => !after.has(key)).map(key => [key, null])
  const updated = next.flatMap(rank =>
    'content' in rank && (changed.has(rank.key) || !before.has(rank.key)) ? [[rank.key, rank.content]] : [],
  )
  return { window: windowOn(next), told: Object.fromEntries([...gone, ...updated]) }
}
