import type { Hono } from 'hono'
import type { Route } from '../../common/route'
import type { Member } from '../api/members'
import { type Backend, type Caller, type Handler, post, Refusal } from '../api/route'

/** Somebody who runs the platform, or one organisation. */
export interface Admin extends Caller {
  member: Member
}

export const runsPlatform = ({ member }: Pick<Admin, 'member'>) => member.role === 'superadmin'

/**
 * A route of the console: for SuperAdmins, and unless it is theirs alone, for the administrators of organisations too. What
 * these may reach there is for `organisationOf` to say.
 */
export const postForAdmins = <R extends Route>(
  app: Hono,
  backend: Backend,
  route: R,
  { only, limit }: { only?: 'superadmin'; limit?: number },
  handle: Handler<R, Admin>,
) =>
  post(app, backend, route, { limit }, ((input, caller, context) => {
    const admin = caller as Admin
    const { role, orgId } = admin.member
    if (role !== 'superadmin' && (only || role !== 'orgadmin' || !orgId)) {
      throw new Refusal(403, 'Só quem administra a plataforma ou uma empresa pode fazer isso.')
    }
    return handle(input, admin, context)
  }) as Handler<R>)

/**
 * The organisation that a request is about: whoever runs one always means theirs, and a SuperAdmin any that exists, or with
 * none named the whole platform.
 */
export const organisationOf = async ({ access }: Backend, { member }: Admin, asked?: string | null) => {
  if (member.role !== 'superadmin') {
    if (asked && asked !== member.orgId) throw new Refusal(403, 'Você só administra a sua própria empresa.')
    return member.orgId!
  }
  if (!asked) return null
  if (!(await access.organisations.get(asked))) throw new Refusal(404, 'Esta empresa não existe mais.')
  return asked
}
