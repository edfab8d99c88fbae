import type { InStatement } from '@libsql/client'
import { isLong, rest } from '../../breath'
import type { Store } from '../../store'
import { OVERHEAD, type Records } from './records'
import { DatabaseRefusal } from './value'

/**
 * By how much what each account, each room and each sender of error reports holds grows, or shrinks: by account id, and as
 * "rooms/<code>" and "reports/<account id>". The number of its records grows as "records/" and the same.
 */
export type Growth = Map<string, number>

/** Enough for 10,000 threads of 200 kB each. */
export const QUOTA = 2 * 1024 ** 3
/** No guest of a room can use up the account of whoever began it. */
export const ROOM_QUOTA = QUOTA / 10
/** Dozens of reports with pictures. Whoever settles them makes room by deleting them. */
export const REPORTS_QUOTA = 20 * 1024 ** 2

/** Far more than 10,000 threads bring along. A list of them is read as a whole, however little each one holds. */
const MOST_RECORDS = 100_000

/** Where it stands who began the first room with a code: the code stays theirs, and so does what any room with it holds. */
const founderOf = (room: string) => `founders/${room}`

/** The account that stands at a place, or stood there until now. */
const named = async (place: [string], before: Records, after: Records) =>
  ((await after.read(place))[0] ?? (await before.read(place))[0]) as string | null

/** What a place counts towards. */
const countsFor = async (place: string, before: Records, after: Records): Promise<string[]> => {
  const [report] = /^bugReports\/[^/]+/.exec(place) ?? []
  if (report) {
    const sender = await named([`${report}/uid`], before, after)
    return sender ? [`reports/${sender}`] : []
  }
  const [room, top, name] = /^(users|rooms|founders)\/([^/]+)/.exec(place) ?? []
  if (!room) return []
  if (top === 'users') return [name!]
  const founder = await named([founderOf(name!)], before, after)
  return !founder ? [] : top === 'founders' ? [founder] : [founder, room]
}

export const growthOf = async (before: Records, after: Records, places: string[]): Promise<Growth> => {
  const growth: Growth = new Map()
  const [old, next] = [await before.sizes(places), await after.sizes(places)]
  const grow = (part: string, by: number) => by && growth.set(part, (growth.get(part) ?? 0) + by)
  for (const place of places) {
    if (isLong()) await rest()
    const [had, has] = [old.get(place) ?? 0, next.get(place) ?? 0]
    for (const part of await countsFor(place, before, after)) {
      grow(part, has - had)
      grow(`records/${part}`, Number(has > 0) - Number(had > 0))
    }
  }
  return growth
}

/** What is stored with the changes themselves, so that the figures are always right. */
export const noteGrowth = (growth: Growth): InStatement[] =>
  [...growth].map(([uid, by]) => ({
    sql: 'insert into live_accounts (uid, size) values (?, ?) on conflict (uid) do update set size = size + excluded.size',
    args: [uid, by],
  }))

export const full = () => new DatabaseRefusal('quota_exceeded', 'This account is full')

export type Quotas = Awaited<ReturnType<typeof keepQuotas>>

/** What each account holds, as one running figure, and how much it may hold. */
export const keepQuotas = async (store: Store, quotaOf: (uid: string) => number) => {
  const { rows } = await store.execute(`select 1 from sqlite_master where name = 'live_accounts'`)
  if (!rows.length)
    await store.batch(
      [
        'create table live_accounts (uid text primary key, size integer not null)',
        `insert into live_accounts
          select substr(path, 7, instr(substr(path, 7) || '/', '/') - 1) uid, sum(size + ${OVERHEAD})
          from live where path >= 'users/' and path < 'users0' group by 1`,
      ],
      'write',
    )

  /** Refuses what would make an account too large. `waiting` is what others in the same turn have added to it. */
  const check = async (growth: Growth, waiting: Growth) => {
    for (const [uid, by] of growth) {
      if (by <= 0) continue
      const { rows } = await store.execute('select size from live_accounts where uid = ?', [uid])
      const size = Number(rows[0]?.size ?? 0) + (waiting.get(uid) ?? 0) + by
      if (size > (uid.startsWith('records/') ? MOST_RECORDS : quotaOf(uid))) throw full()
    }
  }

  return { of: quotaOf, check }
}
