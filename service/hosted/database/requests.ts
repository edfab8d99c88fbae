import { isRecord } from '../../../common/record'
import { pause, shouldPause } from '../../pause'
import type { Auth } from './expression'
import { growthOf, type Quotas, quotaExceeded } from './quotas'
import { newRateLimit } from './rate-limit'
import type { Records } from './records'
import type { ReadShape, Rules } from './rules'
import type { Change, Write } from './scheduler'
import { hashAt, shapeAt, write } from './tree'
import { DatabaseRefusal, isTooLarge, MAX_MESSAGE_CHARS, type Path, parsePath, toStored, writeTooLarge } from './value'

/** Stands for the service itself, for which no rules apply. */
export const SERVICE = Symbol('the service')

/** New data for a path, as a client sends it. */
export type RequestedChange = [path: Path, data: unknown]

const denied = () => new DatabaseRefusal('permission_denied', 'Permission denied')
const stale = () => new DatabaseRefusal('datastale', 'The data has changed since')

/** Longest message of a stranger, in characters: enough for a profile, and for one frame of the vendor's clients. */
const STRANGER_MESSAGE_CHARS = 16 * 1024

/** Most parts of a merge, and most records of a write, since the access rules are checked for each. */
const MAX_PLACES = 1000

/** The changes that a merge asks for. Its keys may be paths themselves. */
export const parseMerge = (path: Path, parts: unknown, most = MAX_PLACES): RequestedChange[] => {
  if (!isRecord(parts)) throw new DatabaseRefusal('invalid', 'A merge needs an object with the parts to change')
  if (Object.keys(parts).length > most) throw new DatabaseRefusal('too_big', `A merge can have at most ${most} parts`)
  const wanted = Object.entries(parts).map(
    ([key, data]): RequestedChange => [parsePath([...path, key].join('/')), data],
  )
  const places = new Set(wanted.map(([place]) => place.join('/')))
  const overlap = wanted.some(([place]) => place.some((_, i) => places.has(place.slice(0, i).join('/'))))
  if (overlap || places.size < wanted.length)
    throw new DatabaseRefusal('invalid', 'One part of a merge lies in another')
  return wanted
}

export type RequestChecks = ReturnType<typeof newRequestChecks>

export const newRequestChecks = (rules: Rules, quotas: Quotas, now: () => number) => {
  const rateLimit = newRateLimit(now)

  /** The longest message that somebody may send. */
  const longest = (auth: Auth) =>
    Math.min(MAX_MESSAGE_CHARS, Math.max(STRANGER_MESSAGE_CHARS, auth ? quotas.of(auth.uid) : 0))

  /** Whether somebody may send more than a stranger: members and the guests of rooms. */
  const isLetIn = (auth: Auth) => longest(auth) > STRANGER_MESSAGE_CHARS

  /** Returns the paths that the access rules looked at to allow a read. Throws if they refuse it. */
  const allowRead = async (auth: Auth, path: Path, records: Records): Promise<Path[]> => {
    const seen: Path[] = []
    const look: ReadShape = (_, place) => {
      seen.push(place)
      return shapeAt(records, place)
    }
    if (!(await rules.mayRead(auth, path, now(), look))) throw denied()
    return seen
  }

  /** `expected` is the hash of the value that a transaction is based on. */
  const change =
    (who: Auth | typeof SERVICE, wanted: RequestedChange[], expected?: unknown): Write =>
    async (draft, before) => {
      const time = now()
      // Checked first, since what follows may take long: strangers could hold up everybody with it.
      if (who !== SERVICE) for (const [path] of wanted) if (!(await rules.mightWrite(who, path, time))) throw denied()
      const isStale = expected !== undefined && (await hashAt(before, wanted[0]![0])) !== expected
      // Reported this early only to somebody who may read the data: others could find out its value by guessing.
      if (isStale && who !== SERVICE && (await allowRead(who, wanted[0]![0], before).catch(() => null))) throw stale()

      const changes: Change[] = []
      for (const [path, data] of wanted) {
        if (path.at(-1) === '.priority') continue
        if (shouldPause()) await pause()
        const value = await toStored(data, path, place => shapeAt(before, place), time)
        changes.push({ path, value })
        await write(draft, path, value)
      }
      const places = [...draft.changes.keys()]
      if (who !== SERVICE) {
        const kept = places.filter(place => draft.changes.get(place) !== null)
        if (kept.length > MAX_PLACES)
          throw new DatabaseRefusal('too_big', `A single write can change at most ${MAX_PLACES} records`)
        // A record can also grow by many small writes, and each of them copies it.
        if (kept.some(place => isTooLarge(draft.jsonOf(place)))) throw writeTooLarge()
        const look: ReadShape = (side, path) => shapeAt(side === 'old' ? before : draft, path)
        if (!(await rules.mayWrite(who, changes, time, look))) throw denied()
        if (isStale) throw stale()
        if (who) await rateLimit.check(who.uid, before, draft)
      }
      for (const [part, by] of await growthOf(before, draft, places)) draft.growth.set(part, by)
      if (who !== SERVICE) await quotas.check(draft.growth, before.growth)
      return changes
    }

  const tooLong = (auth: Auth) =>
    !auth ? denied() : longest(auth) < MAX_MESSAGE_CHARS ? quotaExceeded() : writeTooLarge()

  return { allowRead, longest, isLetIn, tooLong, change }
}
