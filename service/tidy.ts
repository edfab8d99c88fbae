import { ROOM_PARTS } from '../common/rooms'
import { dayOf } from './access/usage'
import type { Backend } from './api/route'
import { report } from './log'
import { emptyLog } from './store'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
/** Days of use that people see, and one in which the last answers are still counted right. */
const SHOWN = 8
/** Milliseconds after which nobody comes back to a room, or as the guest that they were. */
const AWAY = 180 * DAY
/** Characters of a list of people. A room has some dozens, and no stranger makes it too long to read. */
const LONGEST = 5_000_000
/** Accounts without an e-mail and a password, wherever they are kept. */
export interface GuestAccounts {
  /** Those that nobody has used since then. Where accounts are kept elsewhere, only `known` ones are looked for. */
  unused(since: number, known: string[]): Promise<string[]>
  remove(uid: string): Promise<unknown>
}

interface Entry {
  online?: boolean
  ts?: number
}

/** Removes once a day what nobody sees any more. Each copy of the service may do it: nothing happens twice. */
export const keepTidy = ({ store, live, guests }: Backend, accounts: GuestAccounts, now = Date.now) => {
  /** When a room can be one that everybody left long ago. Until then, nobody has to look at it. */
  const due = new Map<string, number>()

  const tidyUsage = () =>
    store.batch(
      [
        ['delete from usage where day < ?', [dayOf(now()) - SHOWN]],
        ['delete from agent_questions where asked_at < ?', [now() - DAY]],
      ],
      'write',
    )

  const tidyRooms = async () => {
    for (const code of await live.names('rooms')) {
      if (closed) return
      if ((due.get(code) ?? 0) > now()) continue
      const place = `rooms/${code}`
      const people = (await live.get(`${place}/participants`, LONGEST)) as Record<string, Entry> | null
      if (!people) continue
      const created = Number(await live.get(`${place}/meta/createdAt`))
      const came = Object.values(people).map(({ online, ts }) => (online ? now() : Number(ts ?? 0)))
      // An older program may have written no time.
      const last = Math.max(created, ...came) || now()
      if (last + AWAY > now()) due.set(code, last + AWAY)
      // Its code stays with whoever used it first, and what was said with the threads of those who were there.
      else await live.update(Object.fromEntries(ROOM_PARTS.map(part => [`${place}/${part}`, null])))
    }
  }

  const tidyGuests = async () => {
    const since = now() - AWAY
    const { rows } = await store.execute('select uid from guests where uid not in (select uid from members)')
    const known = rows.map(({ uid }) => uid)
    for (const uid of await accounts.unused(since, known)) {
      if (closed) return
      await live.update({ [`users/${uid}`]: null, [`roles/${uid}`]: null })
      await guests.forget(uid)
      // Last of all: what was broken off is found again by it.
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
  // Not at the start, when everybody comes at once; and many a service runs for a few hours only.
  let done = 0
  const timer = setInterval(() => {
    if (done === dayOf(now())) return
    done = dayOf(now())
    void tidy()
  }, HOUR)
  const emptying = setInterval(() => emptyLog(store).catch(error => report('[service] Tidying', error)), MINUTE)
  return {
    tidy,
    close() {
      closed = true
      clearInterval(timer)
      clearInterval(emptying)
      return working
    },
  }
}
