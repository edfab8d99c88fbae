import { randomInt } from 'node:crypto'
import type { Hono } from 'hono'
import { bootstrap, claimInvite, ROLES, type Role } from '../../common/invites'
import { type Backend, post, Refusal } from './route'

/** The node `invites/<CODE>` of the live database, which anybody with the code may read before signing up. */
interface Invite {
  active?: boolean
  role?: Role
  orgId?: string
  /** Works for this address only. */
  email?: string
  /** Whoever uses it first, on a platform that nobody runs yet, becomes its SuperAdmin. */
  founding?: boolean
  uses?: number
}

export const addInvites = (app: Hono, backend: Backend) => {
  post(app, backend, claimInvite, { open: true }, async ({ code }, caller) => {
    const stored = await backend.live.get(`invites/${code}`)
    const invite: Invite | null = stored === true ? {} : (stored as Invite | null)
    if (!invite || invite.active === false)
      throw new Refusal(403, 'Código de convite inválido. Peça um convite ao administrador.')
    if (invite.email && invite.email.toLowerCase() !== caller.email?.toLowerCase()) {
      throw new Refusal(403, 'Este convite é de outro e-mail.')
    }
    const role = ROLES.includes(invite.role!) && invite.role !== 'superadmin' ? invite.role! : 'domestic'
    const { member, joined } = await backend.members.join(caller.uid, {
      code,
      role,
      orgId: invite.orgId ?? null,
      founding: !!invite.founding,
    })
    if (joined && stored !== true) await backend.live.update({ [`invites/${code}/uses`]: { '.sv': { increment: 1 } } })
    return { role: member.role, orgId: member.orgId }
  })

  post(app, backend, bootstrap, { open: true }, (_, { member }) => ({
    admin: member?.role === 'superadmin' || member?.role === 'orgadmin',
    role: member?.role ?? '',
  }))
}

/** Letters and digits that nobody takes for each other. */
const SIGNS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'
const draw = (length: number) => Array.from({ length }, () => SIGNS[randomInt(SIGNS.length)]).join('')

/** The code for the first administrator of an empty platform, the same at each start until somebody used it. */
export const foundingInvite = async ({ store, live, members }: Backend): Promise<string | null> => {
  if (await members.hasAdmin()) return null
  await store.execute('create table if not exists facts (name text primary key, value text not null) strict')
  const fresh = `${draw(4)}-${draw(4)}-${draw(4)}`
  await store.execute({ sql: `insert into facts values ('founding-invite', ?) on conflict do nothing`, args: [fresh] })
  const code = String((await store.execute(`select value from facts where name = 'founding-invite'`)).rows[0].value)
  if (!(await live.get(`invites/${code}`))) {
    await live.update({ [`invites/${code}`]: { active: true, role: 'domestic', founding: true } satisfies Invite })
  }
  return code
}
