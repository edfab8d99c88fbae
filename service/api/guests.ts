import { addColumn, type Store } from '../store'
import type { Member } from './members'
import type { Backend } from './route'

/** The parts of the backend that know who is in a room, and who is a member. */
type RoomSources = Pick<Backend, 'live' | 'members'>

const isIn = async ({ live }: RoomSources, code: string, uid: string) =>
  (await live.get(`rooms/${code}/participants/u_${uid}/online`)) === true

/** The member with this id while they are in the room, else null. Guests aren't members, so they can't let in others. */
const memberIn = async (rooms: RoomSources, code: string, uid: string): Promise<Member | null> => {
  const member = (await isIn(rooms, code, uid)) ? await rooms.members.get(uid) : null
  return member && !member.disabled ? member : null
}

/** The host of a room, if they are there and may bring guests; else null. */
export const hostOf = async (rooms: RoomSources, code: string): Promise<Member | null> => {
  const host = await rooms.live.get(`rooms/${code}/meta/host`)
  return typeof host === 'string' && /^u_[\w-]+$/.test(host) ? memberIn(rooms, code, host.slice(2)) : null
}

const areColleagues = (one: Member, other: Member) => !!one.orgId && one.orgId === other.orgId

/** People without an invitation whom a member has taken into a room. */
export const openGuests = async (store: Store) => {
  await store.makeTables({ guests: 'uid text primary key, room text not null, host text' })
  // Guests from an older version have no host yet: they get one with their next request.
  await addColumn(store, 'guests', 'host text')
  const guestIds = new Set((await store.execute('select uid from guests')).rows.map(({ uid }) => uid))
  /** The room in which somebody is a guest, and the id of the member whose guest they are. */
  const placeOf = async (uid: string): Promise<{ room: string; host: string | null } | undefined> =>
    (await store.execute('select room, host from guests where uid = ?', [uid])).rows[0]
  /**
   * Lets somebody who is in a room use the models there, as a guest of its host. When the host changes, only a colleague of the
   * first one takes the guest over. Resolves to the member whose guest they are, or to null if that member isn't there.
   */
  const enter = async (uid: string, code: string, rooms: RoomSources): Promise<Member | null> => {
    const host = (await isIn(rooms, code, uid)) ? await hostOf(rooms, code) : null
    if (!host) return null
    const before = await placeOf(uid)
    const firstHost = before?.room === code && before.host ? await rooms.members.get(before.host) : null
    if (firstHost && firstHost.uid !== host.uid && !areColleagues(firstHost, host))
      return memberIn(rooms, code, firstHost.uid)
    await store.execute('insert or replace into guests (uid, room, host) values (?, ?, ?)', [uid, code, host.uid])
    guestIds.add(uid)
    return host
  }
  return {
    isGuest: async (uid: string) => !!(await placeOf(uid)),
    /** Like `isGuest`, but synchronous: for the embedded live database, which runs in the service's only copy. */
    has: (uid: string) => guestIds.has(uid),
    /** The id of the member whose guest somebody was last. */
    lastHostId: async (uid: string) => (await placeOf(uid))?.host ?? null,
    enter,
    /** For a guest whose account is removed. */
    async forget(uid: string) {
      await store.execute('delete from guests where uid = ?', [uid])
      guestIds.delete(uid)
    },
    /** A guest as a member who may only use the models, as their host does, and only while both are in the room; else null. */
    async get(uid: string, rooms: RoomSources): Promise<Member | null> {
      const { room, host } = (await placeOf(uid)) ?? {}
      if (!room || !(await isIn(rooms, room, uid))) return null
      const member = await (host ? memberIn(rooms, room, host) : enter(uid, room, rooms))
      return member && { uid, role: 'domestic', orgId: null, host: member }
    },
  }
}

export type Guests = Awaited<ReturnType<typeof openGuests>>
