import { integrationStatus, setIntegration } from '../../common/console/organisations'
import type { Backend } from '../api/route'
import { nameOf } from '../tasks'
import type { Connections } from '../tasks/connections'
import { organisationOf, postForAdmins } from './admin'

/** The team accounts of project tools, through which an organisation's people make tasks. */
export const addIntegrations = (backend: Backend, connections: Connections) => {
  postForAdmins(backend, integrationStatus, {}, async ({ orgId, provider }, admin) => {
    const account = (await connections.of(`org:${await organisationOf(backend, admin, orgId)}`)).get(provider)
    return { connected: !!account, username: nameOf(account) }
  })
  postForAdmins(backend, setIntegration, {}, async ({ orgId, provider, remove, ...fields }, admin) => {
    const owner = `org:${await organisationOf(backend, admin, orgId)}` as const
    if (!remove) return { username: nameOf(await connections.connect(owner, provider, fields)) }
    await connections.disconnect(owner, provider)
    return { username: '' }
  })
}
