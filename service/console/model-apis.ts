import {
  keyStatus,
  listPlatformApis,
  platformApis,
  readPlatformChoices,
  savePlatformChoices,
} from '../../common/console/platform'
import type { Backend } from '../api/route'
import type { Models } from '../models/offer'
import { CATALOGUE_LIMIT, probe } from '../models/own-apis'
import { completeEntry } from '../models/provider'
import type { Owner } from '../models/registry'
import { type Admin, postForAdmins, runsPlatform } from './admin'

const NO_CHOICE = { p: '', m: '' }

/** Routes for the model APIs that the platform gives to everybody, or an organisation to its members. */
export const addPlatformApis = (backend: Backend, models: Models) => {
  const { registry, choices } = models
  const ours = (admin: Admin): Owner => (runsPlatform(admin) ? 'platform' : `org:${admin.member.orgId}`)
  /** The owner whose APIs are requested. A SuperAdmin may look at those of any organisation. */
  const asked = async (admin: Admin): Promise<Owner> => {
    const organisation = await admin.place()
    return organisation ? `org:${organisation}` : 'platform'
  }

  postForAdmins(backend, listPlatformApis, {}, async (_, admin) => {
    const owner = await asked(admin)
    const providers = await registry.owned(owner)
    if (owner === 'platform') return { scope: 'platform', providers, inherited: [] }
    const lent = (await registry.owned('platform')).filter(({ active, shared }) => active && shared)
    return { scope: 'org', providers, inherited: lent.map(one => ({ ...one, baseUrl: '' })) }
  })
  postForAdmins(backend, platformApis.probe, {}, (asked, admin) => probe(models, ours(admin), asked))
  postForAdmins(backend, platformApis.save, { limit: CATALOGUE_LIMIT }, (entry, admin) =>
    registry.save(ours(admin), { ...completeEntry(entry), shared: runsPlatform(admin) && entry.shared }),
  )
  postForAdmins(backend, platformApis.remove, {}, ({ id }, admin) => registry.remove(ours(admin), id))
  postForAdmins(backend, platformApis.acknowledge, {}, ({ id }, admin) => registry.acknowledge(ours(admin), id))

  postForAdmins(backend, readPlatformChoices, {}, async (_, admin) => ({
    texto: NO_CHOICE,
    codigo: NO_CHOICE,
    analise: NO_CHOICE,
    estrutura: NO_CHOICE,
    concierge: NO_CHOICE,
    ...(await choices.of(await asked(admin))),
  }))
  postForAdmins(backend, savePlatformChoices, {}, (chosen, admin) => choices.save(ours(admin), chosen))

  postForAdmins(backend, keyStatus, { only: 'superadmin' }, async () =>
    Object.fromEntries((await registry.fromSetup()).map(({ id, hasKey }) => [id, hasKey])),
  )
}
