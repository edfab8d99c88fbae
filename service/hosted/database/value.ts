import { hasTooManyValues, MAX_VALUES } from '../../json'
import { pause, shouldPause } from '../../pause'

/** Data at a path: a leaf, or a map that has no empty part. Where there is nothing, the value is null. */
export type Value = string | number | boolean | { [key: string]: Value }

/** The keys from the root down; the root itself is []. */
export type Path = readonly string[]

/** The protocol's error codes, with their HTTP status. */
export const STATUS = {
  permission_denied: 401,
  invalid_token: 401,
  invalid: 400,
  datastale: 412,
  too_big: 413,
  quota_exceeded: 507,
  too_fast: 429,
  unavailable: 503,
}

/** A request that is turned down, with a message for people. */
export class DatabaseRefusal extends Error {
  constructor(
    readonly status: keyof typeof STATUS,
    message: string,
  ) {
    super(message)
  }
}

const MAX_DEPTH = 32
const MAX_KEY_BYTES = 768
const MAX_PATH_CHARS = 2 * MAX_DEPTH * MAX_KEY_BYTES
const MAX_LEAF_BYTES = 10 * 1024 * 1024
/** Longest message, and longest record, in characters. */
export const MAX_MESSAGE_CHARS = 16 * 1024 * 1024

const checkKey = (key: string) => {
  if (key === '' || /[.$#[\]/\x00-\x1f\x7f]|\p{Surrogate}/u.test(key) || Buffer.byteLength(key) > MAX_KEY_BYTES)
    throw new DatabaseRefusal('invalid', `"${key.slice(0, 50)}" can't be a key: 1 to 768 bytes, none of . $ # [ ] /`)
}

/** Parses a path such as "/users/ana/lang". A `.priority` at its end is kept, so that callers can skip writes to it. */
export const parsePath = (text: unknown): Path => {
  if (typeof text !== 'string') throw new DatabaseRefusal('invalid', 'A path must be text')
  if (text.length > MAX_PATH_CHARS)
    throw new DatabaseRefusal('invalid', `A path has at most ${MAX_PATH_CHARS} characters`)
  const path = text.split('/').filter(Boolean)
  if (path.length > MAX_DEPTH) throw new DatabaseRefusal('invalid', `A path has at most ${MAX_DEPTH} keys`)
  for (const [i, key] of path.entries()) if (key !== '.priority' || i < path.length - 1) checkKey(key)
  return path
}

export const isMap = (value: Value | null): value is { [key: string]: Value } =>
  typeof value === 'object' && value !== null

export const valueIn = (value: Value | null, path: Path): Value | null => {
  let found = value
  for (const key of path) found = isMap(found) && Object.hasOwn(found, key) ? found[key]! : null
  return found
}

/** The maps that a write has already copied, and so may change, each with the number of its keys. */
export type Copies = WeakMap<object, number>

/**
 * The value with one part replaced. Below a leaf, data takes the leaf's place and deleting changes nothing. To replace many
 * parts, pass the same `copies` each time: every map is then copied only once.
 */
export const withPart = (
  value: Value | null,
  path: Path,
  part: Value | null,
  copies: Copies = new WeakMap(),
): Value | null => {
  const [key, ...rest] = path
  if (key === undefined) return part
  const map = isMap(value) ? value : {}
  const old = valueIn(map, [key])
  const child = withPart(old, rest, part, copies)
  if (child === null && old === null) return value
  const known = copies.get(map)
  // Without a prototype, "__proto__" is a key like any other.
  const copy: typeof map = known === undefined ? Object.assign(Object.create(null), map) : map
  const size = (known ?? Object.keys(map).length) + Number(child !== null) - Number(old !== null)
  if (child === null) delete copy[key]
  else copy[key] = child
  copies.set(copy, size)
  return size ? copy : null
}

/** Whether a JSON text is too long or has too many values, without parsing it. */
export const isTooLarge = (json: string): boolean => json.length > MAX_MESSAGE_CHARS || hasTooManyValues(json)

export const writeTooLarge = () =>
  new DatabaseRefusal('too_big', `A single write can have at most 16 MB and ${MAX_VALUES} values. Write it in parts.`)

/** Longest answer that isn't sent in parts, in characters: it has to fit into memory as a whole. */
export const MAX_READ_CHARS = 64 * 1024 * 1024
export const readTooLarge = () => new DatabaseRefusal('too_big', 'This is more than 64 MB. Read it in parts.')

type Raw = Record<string, unknown>

/** Resolves to the current value at a path. Only numbers matter, which `increment` adds to. */
type ReadCurrent = (path: Path) => Promise<unknown>

const serverValue = async (wanted: unknown, path: Path, readCurrent: ReadCurrent, now: number): Promise<Value> => {
  if (wanted === 'timestamp') return now
  const by = (wanted as Raw | null)?.increment
  if (typeof by !== 'number') throw new DatabaseRefusal('invalid', `Unknown server value ${JSON.stringify(wanted)}`)
  const value = await readCurrent(path)
  const sum = (typeof value === 'number' ? value : 0) + by
  if (!Number.isFinite(sum)) throw new DatabaseRefusal('invalid', 'The number would be too large')
  return sum
}

/**
 * Turns what a client sent for a path into what is stored: with server values computed, lists as maps, and without empty parts.
 * Priorities are accepted, but not stored.
 */
export const toStored = async (
  input: unknown,
  path: Path,
  readCurrent: ReadCurrent,
  now: number,
): Promise<Value | null> => {
  if (path.length > MAX_DEPTH) throw new DatabaseRefusal('invalid', `Data can be at most ${MAX_DEPTH} keys deep`)
  if (typeof input !== 'object' || input === null) return toStoredLeaf(input)
  if ('.sv' in input) return serverValue(input['.sv'], path, readCurrent, now)
  if ('.value' in input) return toStored(input['.value'], path, readCurrent, now)
  const parts: [string, Value][] = []
  for (const [key, part] of Object.entries(input)) {
    if (key === '.priority') continue
    if (shouldPause()) await pause()
    checkKey(key)
    // An `await` for each of thousands of leaves would take longer than everything else.
    const isLeaf = typeof part !== 'object' && path.length < MAX_DEPTH
    const value = isLeaf ? toStoredLeaf(part) : await toStored(part, [...path, key], readCurrent, now)
    if (value !== null) parts.push([key, value])
  }
  return parts.length ? Object.fromEntries(parts) : null
}

const toStoredLeaf = (input: unknown): Value | null => {
  if (input === null || input === undefined) return null
  if (typeof input === 'string') {
    if (input.length > MAX_LEAF_BYTES / 3 && Buffer.byteLength(input) > MAX_LEAF_BYTES)
      throw new DatabaseRefusal('too_big', 'A text can have at most 10 MB')
    // Half an emoji, as careless shortening leaves it, would make the vendor's clients fail when they reconnect.
    return input.replace(/\p{Surrogate}/gu, '\ufffd')
  }
  if (typeof input === 'boolean' || Number.isFinite(input)) return input as boolean | number
  throw new DatabaseRefusal('invalid', `${String(input)} can't be kept`)
}

/** A map whose keys count up from 0, at least half of them used, reads as a list, as it does in the vendor's clients. */
export const asList = (value: unknown): unknown => {
  if (!isMap(value as Value) || Array.isArray(value)) return value
  const parts = Object.entries(value as object)
  const last = parts.every(([key]) => /^(0|[1-9]\d*)$/.test(key)) ? Number(parts.at(-1)?.[0]) : Number.NaN
  if (!(last < 2 * parts.length)) return value
  const list: unknown[] = new Array(last + 1).fill(null)
  for (const [key, part] of parts) list[Number(key)] = part
  return list
}

/** Applies `asList` to a value and to all maps in it. */
export const withLists = (value: unknown): unknown => {
  const whole = asList(value)
  if (Array.isArray(whole)) return whole.map(withLists)
  return isMap(whole as Value)
    ? Object.fromEntries(Object.entries(whole as object).map(([key, part]) => [key, withLists(part)]))
    : whole
}

const wholeNumber = (key: string) => {
  const number = /^-?0*\d{1,10}$/.test(key) ? Number(key) : Number.NaN
  return number >= -(2 ** 31) && number < 2 ** 31 ? number : null
}

/** The protocol's names for a key that sorts before every real one, and one that sorts after them. */
export const FIRST_KEY = '[MIN_NAME]'
export const LAST_KEY = '[MAX_NAME]'

/** The order of keys: whole numbers by size, then texts. */
export const compareKeys = (a: string, b: string): number => {
  if (a === b) return 0
  if (a === FIRST_KEY || b === LAST_KEY) return -1
  if (b === FIRST_KEY || a === LAST_KEY) return 1
  const [x, y] = [wholeNumber(a), wholeNumber(b)]
  if (x !== null && y !== null) return x - y || a.length - b.length
  if (x !== null) return -1
  if (y !== null) return 1
  return a < b ? -1 : 1
}

const KINDS = ['boolean', 'number', 'string', 'object']
const kind = (value: Value | null) => (value === null ? -1 : KINDS.indexOf(typeof value))

/** The order of values: nothing, false, true, numbers, texts, maps; maps are all equal. */
export const compareValues = (a: Value | null, b: Value | null): number => {
  const difference = kind(a) - kind(b)
  if (difference || a === b || a === null || b === null || typeof a === 'object') return difference
  return a < b ? -1 : 1
}
