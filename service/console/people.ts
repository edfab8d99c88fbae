import { mergeGrants } from '../../common/access'
import { isBasedOn } from '../../common/concurrent-edits'
import {
  addSuperadmin,
  disableUser,
  listUsers,
  setUserFeatures,
  setUserGrants,
  setUserRole,
  userUsage,
} from '../../common/console/people'
import { differingGrants } from '../access/rights'
import { dayOf, sharedUsageId, USAGE_OWNER_SQL } from '../access/usage'
import { revokeAdminInvites } from '../api/invites'
import type { Member } from '../api/members'
import { publishRole } from '../api/people'
import { Refusal } from '../api/refusal'
import type { Backend } from '../api/route'
import {
  type Admin,
  addAdminRoute,
  changeRole,
  isSuperadmin,
  lastSuperadmin,
  listResponse,
  notYourOrganisation,
  organisationForRole,
  withinCeiling,
} from './admin'
import { API_ID_SQL, apiNamesOf } from './api-names'

/** Routes for the accounts that an administrator manages: their roles, quotas, features and usage. */
export const addPeople = (backend: Backend) => {
  const { store, members, access, sessions, people } = backend

  /** Finds a member. Throws if the administrator may not see their usage. */
  const find = async (admin: Admin, uid: string): Promise<Member> => {
    const member = await members.get(uid)
    if (!member) throw new Refusal(404, 'Esta conta não existe mais.')
    if (!isSuperadmin(admin) && (member.role === 'superadmin' || member.orgId !== admin.member.orgId)) {
      throw notYourOrganisation()
    }
    return member
  }

  /** Like `find`, for changes: nobody may change their own account. */
  const findOther = async (admin: Admin, uid: string) => {
    if (uid === admin.uid) throw new Refusal(403, 'Você não pode alterar a própria conta.')
    return find(admin, uid)
  }

  /** Makes a member a SuperAdmin, who stays in their organisation. */
  const promote = async (uid: string) => changeRole(backend, uid, 'superadmin', (await members.get(uid))!.orgId)

  addAdminRoute(backend, listUsers, {}, async (_, admin) => {
    const { rows } = await store.execute(
      `select json_object(
          'uid', members.uid, 'name', coalesce(name, ''), 'email', coalesce(email, ''), 'role', role, 'orgId', org_id,
          'disabled', json(iif(gone.uid is null, 'false', 'true')), 'usageToday', coalesce(today.messages, 0),
          'grants', json(coalesce(grants, '{}')), 'features', json(coalesce(features, '{}')),
          'onboarded', json(coalesce(marks -> 'onboarded', 'false')), 'toured', json(coalesce(marks -> 'toured', 'false')),
          'touredAt', marks ->> 'touredAt', 'nickname', marks ->> 'nickname',
          'onboard', json(iif(?2 is null, coalesce(marks -> 'onboard', 'null'), 'null'))
        ) as entry
        from members left join profiles using (uid) left join disabled_members gone using (uid)
        left join personal_rights using (uid)
        left join (select ${USAGE_OWNER_SQL} as uid, sum(messages) as messages from usage where day = ?1 group by 1) today using (uid)
        where ?2 is null or members.org_id = ?2 or members.role = 'superadmin' order by joined_at, members.uid`,
      [dayOf(Date.now()), await admin.organisationId()],
    )
    return listResponse('users', rows)
  })

  addAdminRoute(backend, userUsage, {}, async ({ uid }, admin) => {
    await find(admin, uid)
    const today = dayOf(Date.now())
    const week = Array.from({ length: 7 }, (_, at) => today - at)
    const { rows } = await store.execute(
      `select ${API_ID_SQL} as api, max(record ->> 'label') as label, sum(tokens) as tokens, sum(messages) as msgs,
          sum(images) as count, sum(iif(day = ?1, tokens, 0)) as now
        from usage left join model_apis on model_apis.id = api
        where uid in (?2, ?4) and day in (${week.join()}) and (org = ?3 or ?3 is null) group by 1`,
      // The administrator of an organisation only sees what the person used for that organisation.
      [today, uid, await admin.organisationId(), sharedUsageId(uid)],
    )
    return {
      hoje: Object.fromEntries(rows.map(({ api, now }) => [api, { tokens: now }])),
      semana: Object.fromEntries(
        rows.map(({ api, tokens, msgs, count }) => [api, api === 'image' ? { count } : { tokens, msgs }]),
      ),
      nomes: apiNamesOf(rows),
    }
  })

  addAdminRoute(backend, setUserGrants, {}, async ({ uid, grants }, admin) => {
    const { role, orgId } = await findOther(admin, uid)
    const oldGrants = (await access.personal(uid)).grants
    const profiles = orgId ? await access.organisations.profiles(orgId) : {}
    // The ceiling comes last: it turns a removed quota into a number, which would be stored as an exception to the role.
    const own = differingGrants(mergeGrants(oldGrants, grants), profiles[role]?.grants)
    await access.setPersonal(uid, { grants: await withinCeiling(backend, admin, own) })
    await members.removeSponsor(uid)
  })

  addAdminRoute(backend, setUserFeatures, {}, async ({ uid, features }, admin) => {
    await findOther(admin, uid)
    await access.setPersonal(uid, { features })
  })

  addAdminRoute(backend, setUserRole, { once: true }, async ({ uid, role, from }, admin) => {
    const old = await findOther(admin, uid)
    if (!isBasedOn(from, { role: old.role, orgId: old.orgId })) {
      throw new Refusal(
        409,
        'O papel ou a empresa desta pessoa mudou há pouco. Confira na lista antes de tentar de novo.',
      )
    }
    if (role !== 'superadmin') return changeRole(backend, uid, role, await organisationForRole(admin, role))
    if (!isSuperadmin(admin)) throw new Refusal(403, 'Só um SuperAdmin pode dar este papel.')
    await promote(uid)
  })

  addAdminRoute(backend, disableUser, {}, async ({ uid, disabled }, admin) => {
    const old = await findOther(admin, uid)
    if (!(await members.setDisabled(uid, disabled))) throw lastSuperadmin()
    // The role changes last: the `onDisconnect` writes, by which others see that the person has gone, need the old one.
    await (disabled ? sessions.end(uid) : sessions.letIn(uid))
      .finally(() => publishRole(backend, uid))
      .finally(() => revokeAdminInvites(backend, old))
  })

  addAdminRoute(backend, addSuperadmin, { only: 'superadmin' }, async ({ email, isSure }) => {
    const uid = await people.byEmail(email, isSure)
    if (!uid) return { unsure: true }
    await promote(uid)
    return {}
  })
}
