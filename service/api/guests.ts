import type { Store } from '../store'
import type { Member } from './members'
import type { Backend } from './route'

type Rooms = Pick<Backend, 'live' | 'members'>

/** People without an invitation whom a member has taken into a room. */
export interface Guests {
  knows(uid: string): Promise<boolean>
  /** The same by heart, for the embedded live database, which has no other copy of the service beside it. */
  has(uid: string): boolean
  enter(uid: string, code: string): Promise<void>
  /** What a guest may do now: use the models as their host does, while both are in the room. Nothing else is theirs. */
  get(uid: string, rooms: Rooms): Promise<Member | null>
}

/**
 * Who leads a room, if they are there and may bring guests; a guest can't let in others. With a `guest`, only while the
 * others see that one there too.
 */
export const hostOf = async ({ live, members }: Rooms, code: string, guest?: string): Promise<Member | null> => {
  const host = await live.get(`rooms/${code}/meta/host`)
  if (typeof host !== 'string' || !/^u_[\w-]+$/.test(host)) return null
  const people = guest ? [host, `u_${guest}`] : [host]
  const online = await Promise.all(people.map(one => live.get(`rooms/${code}/participants/${one}/online`)))
  if (!online.every(isThere => isThere === true)) return null
  const member = await members.get(host.slice(2))
  return member && !member.disabled ? member : null
}

export const openGuests = async (store: Store): Promise<Guests> => {
  await store.execute('create table if not exists guests (uid text primary key, room text not null) strict')
  const known = new Set((await store.execute('select uid from guests')).rows.map(({ uid }) => uid))
  return {
    has: uid => known.has(uid),
    async knows(uid) {
      const { rows } = await store.execute({ sql: 'select 1 from guests where uid = ?', args: [uid] })
      return rows.length > 0
    },
    async enter(uid, code) {
      await store.execute({ sql: 'insert or replace into guests values (?, ?)', args: [uid, code] })
      known.add(uid)
    },
    async get(uid, rooms) {
      const { rows } = await store.execute({ sql: 'select room from guests where uid = ?', args: [uid] })
      const host = rows.length ? await hostOf(rooms, String(rows[0].room), uid) : null
      return host && { uid, role: 'domestic', orgId: null, host }
    },
  }
}
