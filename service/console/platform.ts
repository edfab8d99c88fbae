import { INTEGRATIONS } from '../../common/access'
import {
  listFeatures,
  readMetrics,
  readRoleFeatures,
  readSettings,
  saveRoleFeatures,
  saveSettings,
} from '../../common/console/platform'
import { dayOf, WHOSE } from '../access/usage'
import type { Backend } from '../api/route'
import type { Models } from '../models/offer'
import { postForAdmins } from './admin'
import { API, namesOf } from './api-names'

/** How many of the heaviest users the figures name. */
const HEAVIEST = 10
const MONTH = 30 * 86_400_000

/** Routes for the platform's settings and its usage figures. */
export const addPlatform = (backend: Backend, models: Models) => {
  const { store, access, people } = backend
  const features = [...INTEGRATIONS]

  postForAdmins(backend, listFeatures, {}, async (_, admin) => ({
    features,
    provedores: await models.stock(await admin.place()),
  }))

  postForAdmins(backend, readSettings, { only: 'superadmin' }, async () => ({
    dailyMessages: await access.dailyMessages(),
  }))
  postForAdmins(backend, saveSettings, { only: 'superadmin' }, ({ dailyMessages }) =>
    access.setDailyMessages(dailyMessages),
  )

  postForAdmins(backend, readRoleFeatures, { only: 'superadmin' }, async () => ({
    roleFeatures: await access.standards(),
    features,
  }))
  postForAdmins(backend, saveRoleFeatures, { only: 'superadmin' }, async ({ role, features }) =>
    access.setStandard(role, { ...(await access.standards())[role], ...features }),
  )

  postForAdmins(backend, readMetrics, {}, async (_, admin) => {
    // Updates the administrator's own part first: on a new platform, there are no other figures.
    await people.look(backend, admin, 0)
    const today = dayOf(Date.now())
    const orgId = await admin.place()
    const theirs = 'uid in (select uid from members where org_id = ?1) or ?1 is null'
    const ofWeek = 'from usage where day > ?2 - 7 and (org = ?1 or ?1 is null)'
    const [roles, sums, apis, heaviest] = await Promise.all([
      store.execute(`select role, count(*) as n from members where ${theirs} group by role`, [orgId]),
      store.execute(
        `select coalesce(sum(threads), 0) as threads, coalesce(sum(
            (select count(*) from json_each(devices) where value > ?2)
          ), 0) as devices from profiles where ${theirs}`,
        [orgId, Date.now() - MONTH],
      ),
      store.execute(
        `select ${API} as api, max(record ->> 'label') as label,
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
            select ${WHOSE} as uid, sum(tokens) as tokens7 ${ofWeek} and ${WHOSE} in (select uid from members where ${theirs})
            group by 1 order by tokens7 desc limit ${HEAVIEST}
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
      nomes: namesOf(texts),
    }
  })
}
