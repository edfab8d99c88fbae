import { becomeMember, checkRoom, enterAsGuest } from '../../common/coop'
import { MAX_PARTICIPANTS } from '../../common/rooms'
import { hostOf } from '../api/guests'
import { publishRole } from '../api/people'
import { Refusal } from '../api/refusal'
import { addPublicRoute, addRoute, type Backend } from '../api/route'
import { addColleagues } from './colleagues'

/** Routes for rooms: members invite colleagues, and people without an invitation enter as guests, who can become members. */
export const addRooms = (backend: Backend) => {
  const { live, members, guests, people, tryCode } = backend
  addColleagues(backend)

  addPublicRoute(backend, checkRoom, async ({ code }, c) => {
    const found = await tryCode(c, async () => {
      const hostOnline = !!(await hostOf(backend, code))
      // The code of a closed room is right, too: a class that waits for its teacher doesn't use up the tries of its school.
      return hostOnline || (await live.get(`founders/${code}`)) ? { hostOnline } : null
    })
    if (!found?.hostOnline) return c.json({ hostOnline: false })
    const [title, participants] = await Promise.all([
      live.get(`rooms/${code}/meta/threadTitle`),
      live.get(`rooms/${code}/participants`, 100_000),
    ])
    const present = Object.values((participants ?? {}) as Record<string, { online?: boolean }>).filter(
      ({ online }) => online,
    )
    return c.json({
      hostOnline: true,
      ...(typeof title === 'string' && { title }),
      ...(present.length >= MAX_PARTICIPANTS && { isFull: true }),
    })
  })

  addRoute(backend, enterAsGuest, { open: true }, async ({ code }, { uid, member }) => {
    if (member) return {}
    const host = await guests.enter(uid, code, backend)
    if (!host) {
      throw new Refusal(
        403,
        'O anfitrião não está na sala agora. Convidados só podem entrar enquanto ele estiver online.',
      )
    }
    await publishRole(backend, uid)
    return { host: `u_${host.uid}` }
  })

  addRoute(backend, becomeMember, { open: true }, async ({ asks }, caller) => {
    const { uid, email, member } = caller
    if (member) return
    if (!(asks || email) || !(await guests.isGuest(uid))) {
      throw new Refusal(403, 'Abra o link de convite novamente para criar sua conta.')
    }
    if (asks || !email) return
    const sponsor = await guests.lastHostId(uid)
    await members.join(uid, { code: 'guest', role: 'domestic', orgId: null, email, sponsor })
    await people.refresh(backend, caller, 0)
    await publishRole(backend, uid)
  })
}
