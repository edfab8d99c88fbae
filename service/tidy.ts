import { ROOM_PARTS } from '../common/rooms'
import { dayOf } from './access/usage'
import type { Backend } from './api/route'
import { report } from './log'
import { checkpointLog } from './store'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
/** Days for which usage is kept: the week that people see, and one more for answers that end after midnight. */
const USAGE_DAYS = 8
/** Milliseconds after which an empty room, or an unused guest account, is removed. */
const UNUSED_MS = 180 * DAY
/** Longest list of a room's participants that is read, in characters. A room has some dozens; strangers could add more. */
const MAX_PARTICIPANTS_CHARS = 5_000_000

/** Accounts without e-mail and password, of the embedded identity or a hosted project. */
export interface GuestAccounts {
  /** The accounts that nobody has used since that time. In a hosted project, only the `known` ones are checked. */
  unused(since: number, known: string[]): Promise<string[]>
  remove(uid: string): Promise<unknown>
}

interface Entry {
  online?: boolean
  ts?: number
}

/** Removes outdated data once a day. Several copies of the service may do it at the same time without harm. */
export const keepTidy = ({ store, live, guests }: Backend, accounts: GuestAccounts, now = Date.now) => {
  /** For each room, the earliest time at which it can be outdated. Until then, it needn't be read again. */
  const due = new Map<string, number>()

  const tidyUsage = () =>
    store.batch(
      [
        ['delete from usage where day < ?', [dayOf(now()) - USAGE_DAYS]],
        ['delete from agent_questions where asked_at < ?', [now() - DAY]],
      ],
      'write',
    )

  const tidyRooms = async () => {
    for (const code of await live.keys('rooms')) {
      if (closed) return
      if ((due.get(code) ?? 0) > now()) continue
      const place = `rooms/${code}`
      const people = (await live.get(`${place}/participants`, MAX_PARTICIPANTS_CHARS)) as Record<string, Entry> | null
      if (!people) continue
      const created = Number(await live.get(`${place}/meta/createdAt`))
      const lastSeen = Object.values(people).map(({ online, ts }) => (online ? now() : Number(ts ?? 0)))
      // Rooms from older versions may have no times.
      const lastUsed = Math.max(created, ...lastSeen) || now()
      if (lastUsed + UNUSED_MS > now()) due.set(code, lastUsed + UNUSED_MS)
      // The code stays with its founder, and the conversation in the threads of all who were there.
      else await live.update(Object.fromEntries(ROOM_PARTS.map(part => [`${place}/${part}`, null])))
    }
  }

  const tidyGuests = async () => {
    const since = now() - UNUSED_MS
    const { rows } = await store.execute('select uid from guests where uid not in (select uid from members)')
    const guestUids = rows.map(({ uid }) => uid)
    for (const uid of await accounts.unused(since, guestUids)) {
      if (closed) return
      await live.update({ [`users/${uid}`]: null, [`roles/${uid}`]: null })
      await guests.forget(uid)
      // The account goes last: if this is interrupted, the next run finds the rest by it.
      await accounts.remove(uid)
    }
  }

  let closed = false
  let working = Promise.resolve()
  const tidy = () => {
    working = working.then(async () => {
      for (const work of [tidyUsage, tidyRooms, tidyGuests]) {
        if (!closed) await work().catch(error => report('[service] Tidying', error))
      }
    })
    return working
  }
  // Not at the start, when all pages connect at once, but an hour later: some services only run for a few hours a day.
  let lastDay = 0
  const timer = setInterval(() => {
    if (lastDay === dayOf(now())) return
    lastDay = dayOf(now())
    void tidy()
  }, HOUR)
  const checkpoints = setInterval(() => checkpointLog(store).catch(error => report('[service] Tidying', error)), MINUTE)
  return {
    tidy,
    close() {
      closed = true
      clearInterval(timer)
      clearInterval(checkpoints)
      return working
    },
  }
}
