import { INTEGRATIONS, mergeGrants } from '../../common/access'
import {
  createOrganisation,
  listOrganisations,
  roleProfiles,
  saveRoleProfile,
  setCeiling,
  setOrganisationAdmin,
  setOrganisationFeatures,
} from '../../common/console/organisations'
import type { Backend } from '../api/route'
import type { Models } from '../models/models'
import { addAdminRoute, changeRole, isSuperadmin, withinCeiling } from './admin'

/** Routes for organisations, their administrators, and what their members may use. */
export const addOrganisations = (backend: Backend, models: Models) => {
  const { store, members, people } = backend
  const { organisations } = backend.access

  addAdminRoute(backend, listOrganisations, {}, async (_, admin) => {
    const listed = isSuperadmin(admin) ? await organisations.all() : [await admin.organisation()]
    // The administrator who was appointed, while they may still be one, or else the one who joined first.
    const { rows } = await store.execute(
      `select id, (select count(*) from members where org_id = id) as members, coalesce(
          (select uid from members where uid = admin_uid and (role = 'superadmin' or (role = 'orgadmin' and org_id = id))),
          (select uid from members where org_id = id and role = 'orgadmin' order by joined_at limit 1)
        ) as adminUid from organisations`,
    )
    const details = new Map(rows.map(({ id, members, adminUid }) => [id, { members, adminUid }]))
    return {
      orgs: listed.map(({ id, name, ceiling, features }) => ({
        orgId: id,
        name,
        ceiling,
        features,
        ...details.get(id)!,
      })),
    }
  })

  addAdminRoute(backend, createOrganisation, { only: 'superadmin', once: true }, async ({ name }) => ({
    orgId: await organisations.create(name),
  }))

  addAdminRoute(backend, setOrganisationAdmin, { only: 'superadmin' }, async ({ orgId, email, isSure }, admin) => {
    await admin.organisation()
    const uid = await people.byEmail(email, isSure)
    if (!uid) return { unsure: true }
    const manteveSuperadmin = (await members.get(uid))!.role === 'superadmin'
    await changeRole(backend, uid, manteveSuperadmin ? 'superadmin' : 'orgadmin', orgId)
    await organisations.change(orgId, { adminUid: uid })
    return { manteveSuperadmin }
  })

  addAdminRoute(backend, setCeiling, { only: 'superadmin' }, async ({ orgId, ceiling }, admin) => {
    const oldCeiling = (await admin.organisation()).ceiling
    await organisations.change(orgId, { ceiling: mergeGrants(oldCeiling, ceiling) })
  })

  addAdminRoute(backend, setOrganisationFeatures, {}, async ({ orgId, features }, admin) => {
    const oldFeatures = (await admin.organisation()).features
    await organisations.change(orgId, { features: { ...oldFeatures, ...features } })
  })

  addAdminRoute(backend, roleProfiles, {}, async (_, admin) => {
    const { id: orgId } = await admin.organisation()
    const profiles = await organisations.profiles(orgId)
    const byRole = <What extends 'grants' | 'features'>(what: What) =>
      Object.fromEntries(Object.entries(profiles).map(([role, profile]) => [role, profile[what]]))
    return {
      orgId,
      roleGrants: byRole('grants'),
      roleFeatures: byRole('features'),
      features: [...INTEGRATIONS],
      provedores: await models.allApisFor(orgId),
    }
  })

  addAdminRoute(backend, saveRoleProfile, {}, async ({ role, grants, features }, admin) => {
    const { id } = await admin.organisation()
    const oldGrants = (await organisations.profiles(id))[role]?.grants
    const allowed = await withinCeiling(backend, admin, grants)
    await organisations.saveProfile(id, role, { grants: mergeGrants(oldGrants, allowed), features })
  })
}
