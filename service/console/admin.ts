import type { Grants } from '../../common/access'
import { PLATFORM } from '../../common/console/scope'
import type { Role } from '../../common/invites'
import type { Route } from '../../common/route'
import type { OrganisationRecord } from '../access/organisations'
import { under } from '../access/rights'
import type { Member } from '../api/members'
import { tellRole } from '../api/people'
import { Refusal } from '../api/refusal'
import { type Backend, type Caller, type Handler, post } from '../api/route'

/** Somebody who runs the platform, or one organisation, with what their request is about. */
export interface Admin extends Caller {
  member: Member
  /**
   * The organisation that was asked for: whoever runs one always means theirs, and a SuperAdmin any that exists, or with none
   * named the whole platform.
   */
  place(): Promise<string | null>
  /** The same for what concerns one organisation, never the platform. */
  organisation(): Promise<OrganisationRecord>
}

export const onlyYours = () => new Refusal(403, 'Você só administra a sua própria empresa.')

export const runsPlatform = ({ member }: Pick<Admin, 'member'>) => member.role === 'superadmin'

/** A route of the console: for SuperAdmins, and unless it is theirs alone, for the administrators of organisations too. */
export const postForAdmins = <R extends Route>(
  backend: Backend,
  route: R,
  { only, limit }: { only?: 'superadmin'; limit?: number },
  handle: Handler<R, Admin>,
) =>
  post(backend, route, { limit }, ((input: { orgId?: string | null }, caller, context) => {
    const member = caller.member!
    const { role, orgId } = member
    if (role !== 'superadmin' && (only || role !== 'orgadmin' || !orgId)) {
      throw new Refusal(403, 'Só quem administra a plataforma ou uma empresa pode fazer isso.')
    }
    // A console that is open since before somebody got another role still shows what they ran then.
    const shown = context.req.query('place')
    if (shown && shown !== (role === 'superadmin' ? PLATFORM : orgId)) {
      throw new Refusal(409, 'Seu papel mudou desde que esta página foi aberta. Recarregue a página.')
    }
    const find = async (id: string) => {
      const found = await backend.access.organisations.get(id)
      if (!found) throw new Refusal(404, 'Esta empresa não existe mais.')
      return found
    }
    const place = async () => {
      const asked = input.orgId
      if (role === 'superadmin') return asked ? (await find(asked)).id : null
      if (asked && asked !== orgId) throw onlyYours()
      return orgId
    }
    const organisation = async () => {
      const id = await place()
      if (!id) throw new Refusal(400, 'Escolha uma empresa.')
      return find(id)
    }
    return handle(input, { ...caller, member, place, organisation }, context)
  }) as Handler<R>)

/** Where somebody who gets a role belongs: in an organisation with two of them, and in none with the others. */
export const placeIn = async (admin: Admin, role: Role) =>
  role === 'orgadmin' || role === 'member' ? (await admin.organisation()).id : null

/** Quotas as somebody may set them: whoever runs an organisation gives no more than it has. */
export const withinCeiling = async ({ access }: Backend, admin: Admin, grants: Grants): Promise<Grants> => {
  const { orgId } = admin.member
  const ceiling = !runsPlatform(admin) && (await access.organisations.get(orgId!))?.ceiling
  if (!ceiling) return grants
  return Object.fromEntries(Object.entries(grants).map(([api, grant]) => [api, under(grant, ceiling[api])]))
}

/** What an organisation set for somebody ends with their place in it. */
export const changeRole = async (backend: Backend, uid: string, role: Role, orgId: string | null) => {
  const left = (await backend.members.get(uid))?.orgId
  if (!(await backend.members.setRole(uid, role, orgId))) throw lastSuperadmin()
  if (left && left !== orgId) await backend.access.setPersonal(uid, { grants: {}, features: {} })
  await tellRole(backend, uid)
}

export const lastSuperadmin = () => new Refusal(409, 'A plataforma precisa de pelo menos um SuperAdmin.')

/** An answer with a long list whose entries the database wrote as JSON, which takes a fraction of the time of records. */
export const listOf = (name: string, rows: Record<string, unknown>[]) =>
  new Response(`{"${name}":[${rows.map(({ entry }) => entry).join()}]}`, {
    headers: { 'Content-Type': 'application/json' },
  })
