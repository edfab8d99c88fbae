import type { Grants } from '../../common/access'
import { PLATFORM } from '../../common/console/scope'
import type { Role } from '../../common/invites'
import type { Route } from '../../common/route'
import type { OrganisationRecord } from '../access/organisations'
import { limitedBy } from '../access/rights'
import { revokeAdminInvites } from '../api/invites'
import type { Member } from '../api/members'
import { publishRole } from '../api/people'
import { Refusal } from '../api/refusal'
import { addRoute, type Backend, type Caller, type Handler } from '../api/route'

/** A SuperAdmin, or the administrator of an organisation, with what their request is about. */
export interface Admin extends Caller {
  member: Member
  /**
   * The id of the organisation that the request is about. For its administrator that is always their own. A SuperAdmin can
   * name any; null stands for the whole platform.
   */
  organisationId(): Promise<string | null>
  /** Like `organisationId`, for requests that are never about the whole platform. */
  organisation(): Promise<OrganisationRecord>
}

export const notYourOrganisation = () => new Refusal(403, 'Você só administra a sua própria empresa.')

export const isSuperadmin = ({ member }: Pick<Admin, 'member'>) => member.role === 'superadmin'

/** Adds a route for SuperAdmins, and without `only` for the administrators of organisations too. */
export const addAdminRoute = <R extends Route>(
  backend: Backend,
  route: R,
  { only, ...options }: { only?: 'superadmin'; limit?: number; once?: boolean },
  handle: Handler<R, Admin>,
) =>
  addRoute(backend, route, options, ((input: { orgId?: string | null }, caller, context) => {
    const member = caller.member!
    const { role, orgId } = member
    if (role !== 'superadmin' && (only || role !== 'orgadmin' || !orgId)) {
      throw new Refusal(403, 'Só quem administra a plataforma ou uma empresa pode fazer isso.')
    }
    // If the person's role has changed since the console was opened, it still shows what they administered before.
    const shownScope = context.req.query('place')
    if (shownScope && shownScope !== (role === 'superadmin' ? PLATFORM : orgId)) {
      throw new Refusal(409, 'Seu papel mudou desde que esta página foi aberta. Recarregue a página.')
    }
    const findOrganisation = async (id: string) => {
      const organisation = await backend.access.organisations.get(id)
      if (!organisation) throw new Refusal(404, 'Esta empresa não existe mais.')
      return organisation
    }
    const organisationId = async () => {
      const asked = input.orgId
      if (role === 'superadmin') return asked ? (await findOrganisation(asked)).id : null
      if (asked && asked !== orgId) throw notYourOrganisation()
      return orgId
    }
    const organisation = async () => {
      const id = await organisationId()
      if (!id) throw new Refusal(400, 'Escolha uma empresa.')
      return findOrganisation(id)
    }
    return handle(input, { ...caller, member, organisationId, organisation }, context)
  }) as Handler<R>)

/** The organisation for a person who gets the role. Only two of the roles belong to one; null for the others. */
export const organisationForRole = async (admin: Admin, role: Role) =>
  role === 'orgadmin' || role === 'member' ? (await admin.organisation()).id : null

/** Limits the quotas that an organisation's administrator sets to those of the organisation. */
export const withinCeiling = async ({ access }: Backend, admin: Admin, grants: Grants): Promise<Grants> => {
  const { orgId } = admin.member
  const ceiling = !isSuperadmin(admin) && (await access.organisations.get(orgId!))?.ceiling
  if (!ceiling) return grants
  return Object.fromEntries(Object.entries(grants).map(([api, grant]) => [api, limitedBy(grant, ceiling[api])]))
}

/** Changes the role and organisation of a person. If they leave an organisation, its settings for them are removed. */
export const changeRole = async (backend: Backend, uid: string, role: Role, orgId: string | null) => {
  const old = await backend.members.get(uid)
  if (!(await backend.members.setRole(uid, role, orgId))) throw lastSuperadmin()
  if (old?.orgId && old.orgId !== orgId) await backend.access.setPersonal(uid, { grants: {}, features: {} })
  await publishRole(backend, uid)
  await revokeAdminInvites(backend, old!)
}

export const lastSuperadmin = () => new Refusal(409, 'A plataforma precisa de pelo menos um SuperAdmin.')

/** A response with a long list. Its entries are written as JSON by the database, which is much faster than reading records. */
export const listResponse = (name: string, rows: Record<string, unknown>[]) =>
  new Response(`{"${name}":[${rows.map(({ entry }) => entry).join()}]}`, {
    headers: { 'Content-Type': 'application/json' },
  })
