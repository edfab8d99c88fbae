import {
  keyStatus,
  listPlatformApis,
  platformApiRoutes,
  readPlatformChoices,
  savePlatformChoices,
} from '../../common/console/platform'
import type { Backend } from '../api/route'
import type { Models } from '../models/models'
import { MAX_API_BODY_BYTES, probe } from '../models/own-apis'
import { completeEntry } from '../models/provider'
import type { Owner } from '../models/registry'
import { type Admin, addAdminRoute, isSuperadmin } from './admin'

const NO_CHOICE = { p: '', m: '' }

/** Routes for the model APIs that the platform gives to everybody, or an organisation to its members. */
export const addPlatformApis = (backend: Backend, models: Models) => {
  const { registry, choices } = models
  const ownerFor = (admin: Admin): Owner => (isSuperadmin(admin) ? 'platform' : `org:${admin.member.orgId}`)
  /** The owner whose APIs are requested. A SuperAdmin may look at those of any organisation. */
  const requestedOwner = async (admin: Admin): Promise<Owner> => {
    const organisation = await admin.organisationId()
    return organisation ? `org:${organisation}` : 'platform'
  }

  addAdminRoute(backend, listPlatformApis, {}, async (_, admin) => {
    const owner = await requestedOwner(admin)
    const providers = await registry.owned(owner)
    if (owner === 'platform') return { scope: 'platform', providers, inherited: [] }
    const lent = (await registry.owned('platform')).filter(({ active, shared }) => active && shared)
    return { scope: 'org', providers, inherited: lent.map(one => ({ ...one, baseUrl: '' })) }
  })
  addAdminRoute(backend, platformApiRoutes.probe, {}, (asked, admin) => probe(models, ownerFor(admin), asked))
  addAdminRoute(backend, platformApiRoutes.save, { limit: MAX_API_BODY_BYTES }, (entry, admin) =>
    registry.save(ownerFor(admin), { ...completeEntry(entry), shared: isSuperadmin(admin) && entry.shared }),
  )
  addAdminRoute(backend, platformApiRoutes.remove, {}, ({ id }, admin) => registry.remove(ownerFor(admin), id))
  addAdminRoute(backend, platformApiRoutes.acknowledge, {}, ({ id }, admin) =>
    registry.acknowledge(ownerFor(admin), id),
  )

  addAdminRoute(backend, readPlatformChoices, {}, async (_, admin) => ({
    texto: NO_CHOICE,
    codigo: NO_CHOICE,
    analise: NO_CHOICE,
    estrutura: NO_CHOICE,
    concierge: NO_CHOICE,
    ...(await choices.of(await requestedOwner(admin))),
  }))
  addAdminRoute(backend, savePlatformChoices, {}, (chosen, admin) => choices.save(ownerFor(admin), chosen))

  addAdminRoute(backend, keyStatus, { only: 'superadmin' }, async () =>
    Object.fromEntries((await registry.fromSetup()).map(({ id, hasKey }) => [id, hasKey])),
  )
}
