import type { Member } from '../api/members'
import type { Backend } from '../api/route'
import type { Store } from '../store'

type Rooms = Pick<Backend, 'live' | 'members'>

/** People without an invitation whom a member has taken into a room. */
export interface Guests {
  /** By heart, for what is asked at every message. Not told of what other copies of the service do. */
  has(uid: string): boolean
  /** The same, whichever copy of the service let them in. */
  knows(uid: string): Promise<boolean>
  enter(uid: string, code: string): Promise<void>
  /** What a guest may do now: as much as a member without an organisation, while the host of their room is there. */
  get(uid: string, rooms: Rooms): Promise<Member | null>
}

/** Whether somebody leads a room who may bring guests, and is there. A guest can't let in others. */
export const isHostThere = async ({ live, members }: Rooms, code: string) => {
  const host = await live.get(`rooms/${code}/meta/host`)
  if (typeof host !== 'string' || !/^u_[\w-]+$/.test(host)) return false
  if ((await live.get(`rooms/${code}/participants/${host}/online`)) !== true) return false
  const member = await members.get(host.slice(2))
  return !!member && !member.disabled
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
      if (!rows.length || !(await isHostThere(rooms, String(rows[0].room)))) return null
      return { uid, role: 'domestic', orgId: null }
    },
  }
}
