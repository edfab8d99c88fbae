import { addColumn, type Store } from '../store'
import type { Member } from './members'
import type { Backend } from './route'

/** Where it stands who is in a room, and what they are. */
type Rooms = Pick<Backend, 'live' | 'members'>

const isIn = async ({ live }: Rooms, code: string, uid: string) =>
  (await live.get(`rooms/${code}/participants/u_${uid}/online`)) === true

/** A member, while they are in a room. Guests can't let in others. */
const memberIn = async (rooms: Rooms, code: string, uid: string): Promise<Member | null> => {
  const member = (await isIn(rooms, code, uid)) ? await rooms.members.get(uid) : null
  return member && !member.disabled ? member : null
}

/** Who leads a room, if they are there and may bring guests. */
export const hostOf = async (rooms: Rooms, code: string): Promise<Member | null> => {
  const host = await rooms.live.get(`rooms/${code}/meta/host`)
  return typeof host === 'string' && /^u_[\w-]+$/.test(host) ? memberIn(rooms, code, host.slice(2)) : null
}

const areColleagues = (one: Member, other: Member) => !!one.orgId && one.orgId === other.orgId

/** People without an invitation whom a member has taken into a room. */
export const openGuests = async (store: Store) => {
  await store.makeTables({ guests: 'uid text primary key, room text not null, host text' })
  // Those of an older version are let in anew when they next ask.
  await addColumn(store, 'guests', 'host text')
  const known = new Set((await store.execute('select uid from guests')).rows.map(({ uid }) => uid))
  /** Where somebody is a guest, and whose. */
  const placeOf = async (uid: string): Promise<{ room: string; host: string | null } | undefined> =>
    (await store.execute('select room, host from guests where uid = ?', [uid])).rows[0]
  /**
   * Lets somebody who is in a room ask the models there, and answers whose guest they are. Who leads the room lets them in,
   * and they stay that one's guest whoever leads it later, unless that is a colleague. Null: nobody lets them in now.
   */
  const enter = async (uid: string, code: string, rooms: Rooms): Promise<Member | null> => {
    const leader = (await isIn(rooms, code, uid)) ? await hostOf(rooms, code) : null
    if (!leader) return null
    const before = await placeOf(uid)
    const first = before?.room === code && before.host ? await rooms.members.get(before.host) : null
    if (first && first.uid !== leader.uid && !areColleagues(first, leader)) return memberIn(rooms, code, first.uid)
    await store.execute('insert or replace into guests (uid, room, host) values (?, ?, ?)', [uid, code, leader.uid])
    known.add(uid)
    return leader
  }
  return {
    knows: async (uid: string) => !!(await placeOf(uid)),
    /** The same by heart, for the embedded live database, which has no other copy of the service beside it. */
    has: (uid: string) => known.has(uid),
    /** Who let somebody in the last time. */
    hostOf: async (uid: string) => (await placeOf(uid))?.host ?? null,
    enter,
    /** Their account is gone. */
    async forget(uid: string) {
      await store.execute('delete from guests where uid = ?', [uid])
      known.delete(uid)
    },
    /** What a guest may do now: use the models as their host does, while both are in the room. Nothing else is theirs. */
    async get(uid: string, rooms: Rooms): Promise<Member | null> {
      const { room, host } = (await placeOf(uid)) ?? {}
      if (!room || !(await isIn(rooms, room, uid))) return null
      const member = await (host ? memberIn(rooms, room, host) : enter(uid, room, rooms))
      return member && { uid, role: 'domestic', orgId: null, host: member }
    },
  }
}

export type Guests = Awaited<ReturnType<typeof openGuests>>
