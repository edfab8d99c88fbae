import type { Hono } from 'hono'
import { becomeMember, checkRoom, enterAsGuest } from '../../common/coop'
import { type Backend, post, postForAll, Refusal } from '../api/route'
import { ADDRESS } from '../caller'
import { openAttempts } from '../hosted/identity/attempts'
import { addColleagues } from './colleagues'
import { hostOf } from './guests'

/** What rooms need besides the live database: who may come in without an invitation, and as what. */
export const addRooms = (app: Hono, backend: Backend) => {
  const { live, members, guests } = backend
  addColleagues(app, backend)
  const attempts = openAttempts(Date.now)

  postForAll(app, checkRoom, async ({ code }, c) => {
    if (!attempts.ofAddress(c.req.header(ADDRESS) ?? '')) {
      throw new Refusal(429, 'Muitas tentativas. Tente novamente em alguns minutos.')
    }
    const title = await live.get(`rooms/${code}/meta/threadTitle`)
    const hostOnline = !!(await hostOf(backend, code))
    return c.json({ hostOnline, ...(hostOnline && typeof title === 'string' && { title }) })
  })

  post(app, backend, enterAsGuest, { open: true }, async ({ code }, { uid, member }) => {
    if (member) return
    if (!(await hostOf(backend, code, uid))) {
      throw new Refusal(
        403,
        'O anfitrião não está na sala agora. Convidados só podem entrar enquanto ele estiver online.',
      )
    }
    await guests.enter(uid, code)
  })

  post(app, backend, becomeMember, { open: true }, async (_, { uid, email, member }) => {
    if (member) return
    if (!email || !(await guests.knows(uid))) {
      throw new Refusal(403, 'Abra o link de convite novamente para criar sua conta.')
    }
    await members.join(uid, { code: 'guest', role: 'domestic', orgId: null, founding: false })
  })
}
