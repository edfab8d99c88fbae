import { INTEGRATIONS } from '../../common/access'
import {
  listFeatures,
  readMetrics,
  readRoleFeatures,
  readSettings,
  saveRoleFeatures,
  saveSettings,
} from '../../common/console/platform'
import { dayOf, USAGE_OWNER_SQL } from '../access/usage'
import type { Backend } from '../api/route'
import type { Models } from '../models/models'
import { addAdminRoute } from './admin'
import { API_ID_SQL, apiNamesOf } from './api-names'

/** How many of the heaviest users the figures name. */
const MAX_HEAVIEST_USERS = 10
const MONTH_MS = 30 * 86_400_000

/** Routes for the platform's settings and its usage figures. */
export const addPlatform = (backend: Backend, models: Models) => {
  const { store, access, people } = backend
  const features = [...INTEGRATIONS]

  addAdminRoute(backend, listFeatures, {}, async (_, admin) => ({
    features,
    provedores: await models.allApisFor(await admin.organisationId()),
  }))

  addAdminRoute(backend, readSettings, { only: 'superadmin' }, async () => ({
    dailyMessages: await access.dailyMessages(),
  }))
  addAdminRoute(backend, saveSettings, { only: 'superadmin' }, ({ dailyMessages }) =>
    access.setDailyMessages(dailyMessages),
  )

  addAdminRoute(backend, readRoleFeatures, { only: 'superadmin' }, async () => ({
    roleFeatures: await access.roleDefaults(),
    features,
  }))
  addAdminRoute(backend, saveRoleFeatures, { only: 'superadmin' }, async ({ role, features }) =>
    access.setRoleDefaults(role, { ...(await access.roleDefaults())[role], ...features }),
  )

  addAdminRoute(backend, readMetrics, {}, async (_, admin) => {
    // Updates the administrator's own part first: on a new platform, there are no other figures.
    await people.refresh(backend, admin, 0)
    const today = dayOf(Date.now())
    const orgId = await admin.organisationId()
    const isInOrganisation = 'uid in (select uid from members where org_id = ?1) or ?1 is null'
    const ofWeek = 'from usage where day > ?2 - 7 and (org = ?1 or ?1 is null)'
    const [roles, sums, apis, heaviest] = await Promise.all([
      store.execute(`select role, count(*) as n from members where ${isInOrganisation} group by role`, [orgId]),
      store.execute(
        `select coalesce(sum(threads), 0) as threads, coalesce(sum(
            (select count(*) from json_each(devices) where value > ?2)
          ), 0) as devices from profiles where ${isInOrganisation}`,
        [orgId, Date.now() - MONTH_MS],
      ),
      store.execute(
        `select ${API_ID_SQL} as api, max(record ->> 'label') as label,
            sum(tokens) as tokens, sum(images) as images, sum(now) as now
          from (
            select api, sum(tokens) as tokens, sum(images) as images, sum(iif(day = ?2, tokens, 0)) as now
            ${ofWeek} group by api
          ) left join model_apis on model_apis.id = api group by 1`,
        [orgId, today],
      ),
      store.execute(
        `select uid, coalesce(name, '') as name, role, coalesce(threads, 0) as threads, tokens7
          from (
            select ${USAGE_OWNER_SQL} as uid, sum(tokens) as tokens7 ${ofWeek} and ${USAGE_OWNER_SQL} in (select uid from members where ${isInOrganisation})
            group by 1 order by tokens7 desc limit ${MAX_HEAVIEST_USERS}
          ) join members using (uid) left join profiles using (uid) where tokens7 > 0 order by tokens7 desc`,
        [orgId, today],
      ),
    ])
    const porPapel = { superadmin: 0, orgadmin: 0, member: 0, domestic: 0 }
    for (const { role, n } of roles.rows) porPapel[role as keyof typeof porPapel] = n
    const texts = apis.rows.filter(({ api }) => api !== 'image')
    return {
      totalUsers: Object.values(porPapel).reduce((all, one) => all + one),
      totalThreads: sums.rows[0].threads,
      activeDevices: sums.rows[0].devices,
      tokens7: Object.fromEntries(texts.map(({ api, tokens }) => [api, tokens])),
      tokensHoje: Object.fromEntries(texts.map(({ api, now }) => [api, now])),
      msgs7: { image: apis.rows.find(({ api }) => api === 'image')?.images ?? 0 },
      porPapel,
      topUsuarios: heaviest.rows,
      nomes: apiNamesOf(texts),
    }
  })
}
