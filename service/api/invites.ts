import { randomInt } from 'node:crypto'
import { adminRights, checkInvite, claimInvite, ROLES, type Role } from '../../common/invites'
import { addColumn, type Store } from '../store'
import type { Member } from './members'
import { publishRole } from './people'
import { Refusal } from './refusal'
import { addPublicRoute, addRoute, type Backend } from './route'

/** The node `invites/<CODE>` of the live database. */
export interface Invite {
  active?: boolean
  role?: Role
  orgId?: string | null
  /** Works for this address only, and once. */
  email?: string | null
  /** A SuperAdmin made it for that address, and so vouches that the address belongs to whoever uses the code. */
  vouched?: boolean
  /** On a platform without a SuperAdmin, the first account that uses the code becomes one. */
  founding?: boolean
}

/**
 * Whether a code lets in a single account. This includes codes for administrators: one who was locked out could otherwise come
 * back with the same code and another address.
 */
const worksOnce = ({ email, role }: Invite) => !!email || role === 'orgadmin'

const invalid = () => new Refusal(403, 'Código de convite inválido. Peça um convite ao administrador.')

export const addInvites = async (backend: Backend) => {
  // The list of codes that administrators see. Whether a code works is decided by the live database.
  await backend.store.makeTables(
    {
      invites: `code text primary key, role text not null, org_id text, email text, uses integer not null default 0,
        active integer not null default 1, created_at integer not null`,
    },
    { invites_of: 'invites (org_id)' },
  )
  await addColumn(backend.store, 'invites', 'made_by text')

  const { store, live, members, tryCode } = backend

  /** The invitation of a code that still works, else null. Codes from older versions are stored as `true`. */
  const findInvite = async (code: string): Promise<Invite | null> => {
    const stored = await live.get(`invites/${code}`)
    const invite: Invite | null = stored === true ? {} : (stored as Invite | null)
    if (!invite || invite.active === false) return null
    return worksOnce(invite) && (await members.hasJoinedWith(code)) ? null : invite
  }

  addPublicRoute(backend, checkInvite, async ({ code }, c) =>
    c.json({ valid: !!(await tryCode(c, () => findInvite(code))) }),
  )

  addRoute(backend, claimInvite, { open: true }, async ({ code }, caller, c) => {
    if (caller.member) return { role: caller.member.role, orgId: caller.member.orgId }
    const invite = await tryCode(c, () => findInvite(code))
    if (!invite) throw invalid()
    if (invite.email && invite.email.toLowerCase() !== caller.email?.toLowerCase()) {
      throw new Refusal(403, 'Este convite é de outro e-mail.')
    }
    const role = ROLES.includes(invite.role!) && invite.role !== 'superadmin' ? invite.role! : 'domestic'
    const { member, joined } = await members.join(caller.uid, {
      code,
      role,
      orgId: invite.orgId ?? null,
      founding: !!invite.founding,
      once: worksOnce(invite),
      email: caller.email,
      vouched: !!invite.email && invite.vouched,
    })
    if (!member) throw invalid()
    // A member may store more than a profile.
    await publishRole(backend, caller.uid)
    // Only later does the profile hold the person's answers to the first questions.
    backend.people.refreshLater(backend, caller)
    if (joined) await store.execute('update invites set uses = uses + 1 where code = ?', [code])
    return { role: member.role, orgId: member.orgId }
  })

  addRoute(backend, adminRights, { open: true }, async (_, caller) => {
    await backend.people.refresh(backend, caller, 0)
    const { role = '', orgId } = caller.member ?? {}
    return {
      admin: role === 'superadmin' || role === 'orgadmin',
      role,
      ...(role === 'orgadmin' && orgId && { orgId }),
    }
  })
}

/** A code from the administrators' list; null if it isn't there. */
export const listedInvite = async (store: Store, code: string): Promise<Invite | null> => {
  const sql = 'select role, org_id as orgId, email, active from invites where code = ?'
  const [row] = (await store.execute(sql, [code])).rows
  return row ? { ...row, active: !!row.active } : null
}

/**
 * Revokes the unused codes for further administrators that somebody made who may appoint none any more: with such a code and
 * another address, they would be an administrator again. `old` is what they were before. Codes from older versions don't tell who
 * made them: those for the organisation that the person administered count as theirs.
 */
export const revokeAdminInvites = async ({ store, live, members }: Backend, old: Member) => {
  const { role, orgId, disabled } = (await members.get(old.uid))!
  if (role === 'superadmin' && !disabled) return
  const stillTheirs = role === 'orgadmin' && !disabled ? orgId : null
  const { rows } = await store.execute(
    `select code from invites where role = 'orgadmin' and active and not uses and org_id is not ?
      and (made_by = ? or made_by is null and org_id = ?)`,
    [stillTheirs, old.uid, old.role === 'orgadmin' ? old.orgId : null],
  )
  if (!rows.length) return
  const codes = rows.map(({ code }): string => code)
  await live.update(Object.fromEntries(codes.map(code => [`invites/${code}/active`, false])))
  await store.execute('update invites set active = 0 where code in (select value from json_each(?))', [
    JSON.stringify(codes),
  ])
}

/** Letters and digits that are easy to tell apart. */
const CODE_CHARS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'
const randomGroup = () => Array.from({ length: 4 }, () => CODE_CHARS[randomInt(CODE_CHARS.length)]).join('')
export const newCode = () => [randomGroup(), randomGroup(), randomGroup()].join('-')

/**
 * The code for the first administrator, the same at each start; null once there is one. The code then lets people in like any
 * other, so it is also in the list of codes that can be revoked.
 */
export const foundingInvite = async ({ store, live, members }: Backend): Promise<string | null> => {
  const isFounded = await members.hasAdmin()
  await store.batch(
    [
      'create table if not exists facts (name text primary key, value text not null) strict',
      [`insert into facts select 'founding-invite', ? where ? on conflict do nothing`, [newCode(), +!isFounded]],
      [
        `insert into invites (code, role, uses, created_at)
          select value, 'domestic', (select count(*) from members where code = value), ? from facts
          where name = 'founding-invite' on conflict do nothing`,
        [Date.now()],
      ],
    ],
    'write',
  )
  if (isFounded) return null
  const code: string = (await store.execute(`select value from facts where name = 'founding-invite'`)).rows[0].value
  if (!(await live.get(`invites/${code}`))) {
    await live.update({ [`invites/${code}`]: { active: true, role: 'domestic', founding: true } satisfies Invite })
  }
  return code
}
