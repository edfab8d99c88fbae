import type { InStatement } from '@libsql/client'
import { pause, shouldPause } from '../../pause'
import type { Store } from '../../store'
import { RECORD_OVERHEAD, type Records } from './records'
import { DatabaseRefusal } from './value'

/**
 * By how many characters the stored data of an account, a room or a sender of error reports grows or shrinks, by account id,
 * "rooms/<code>" or "reports/<account id>". The same names after "records/" hold the change in the number of records.
 */
export type Growth = Map<string, number>

/** Enough for 10,000 threads of 200 kB each. */
export const ACCOUNT_QUOTA = 2 * 1024 ** 3
/** A room counts towards its founder's account, too: its guests can only use up a part of that. */
export const ROOM_QUOTA = ACCOUNT_QUOTA / 10
/** Enough for dozens of reports with pictures. Deleting them makes room again. */
export const REPORTS_QUOTA = 20 * 1024 ** 2

/** Far more than 10,000 threads need. Limited because lists of records are read as a whole, however small each one is. */
const MAX_RECORDS = 100_000

/** The path of a room's founder, who first used its code. The code stays theirs, and every room with it counts towards them. */
const founderOf = (room: string) => `founders/${room}`

/** The account whose id is at a place, or was there before the write. */
const accountAt = async (place: [string], before: Records, after: Records) =>
  ((await after.read(place))[0] ?? (await before.read(place))[0]) as string | null

/** The keys of `Growth` that a place counts towards. */
const growthKeysOf = async (place: string, before: Records, after: Records): Promise<string[]> => {
  const [report] = /^bugReports\/[^/]+/.exec(place) ?? []
  if (report) {
    const sender = await accountAt([`${report}/uid`], before, after)
    return sender ? [`reports/${sender}`] : []
  }
  const [part, top, name] = /^(users|rooms|founders)\/([^/]+)/.exec(place) ?? []
  if (!part) return []
  if (top === 'users') return [name!]
  const founder = await accountAt([founderOf(name!)], before, after)
  return !founder ? [] : top === 'founders' ? [founder] : [founder, part]
}

export const growthOf = async (before: Records, after: Records, places: string[]): Promise<Growth> => {
  const growth: Growth = new Map()
  const [old, next] = [await before.sizes(places), await after.sizes(places)]
  const grow = (part: string, by: number) => by && growth.set(part, (growth.get(part) ?? 0) + by)
  for (const place of places) {
    if (shouldPause()) await pause()
    const [had, has] = [old.get(place) ?? 0, next.get(place) ?? 0]
    for (const part of await growthKeysOf(place, before, after)) {
      grow(part, has - had)
      grow(`records/${part}`, Number(has > 0) - Number(had > 0))
    }
  }
  return growth
}

/** Statements for the same transaction as the changes themselves, so that the numbers are always right. */
export const growthStatements = (growth: Growth): InStatement[] =>
  [...growth].map(([part, by]) => ({
    sql: 'insert into live_accounts (uid, size) values (?, ?) on conflict (uid) do update set size = size + excluded.size',
    args: [part, by],
  }))

export const quotaExceeded = () => new DatabaseRefusal('quota_exceeded', 'This account is full')

export type Quotas = Awaited<ReturnType<typeof keepQuotas>>

/** Keeps a running total of what each account holds, and checks how much it may hold. */
export const keepQuotas = async (store: Store, quotaOf: (part: string) => number) => {
  const { rows } = await store.execute(`select 1 from sqlite_master where name = 'live_accounts'`)
  if (!rows.length)
    await store.batch(
      [
        'create table live_accounts (uid text primary key, size integer not null)',
        `insert into live_accounts
          select substr(path, 7, instr(substr(path, 7) || '/', '/') - 1) uid, sum(size + ${RECORD_OVERHEAD})
          from live where path >= 'users/' and path < 'users0' group by 1`,
      ],
      'write',
    )

  /** Throws if an account would become too large. `waiting` is what earlier writes of the same transaction have added. */
  const check = async (growth: Growth, waiting: Growth) => {
    for (const [part, by] of growth) {
      if (by <= 0) continue
      const { rows } = await store.execute('select size from live_accounts where uid = ?', [part])
      const size = Number(rows[0]?.size ?? 0) + (waiting.get(part) ?? 0) + by
      if (size > (part.startsWith('records/') ? MAX_RECORDS : quotaOf(part))) throw quotaExceeded()
    }
  }

  return { of: quotaOf, check }
}
