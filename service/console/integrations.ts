import { integrationStatus, setIntegration } from '../../common/console/organisations'
import type { Backend } from '../api/route'
import { nameOf } from '../tasks'
import type { Connections } from '../tasks/connections'
import { addAdminRoute } from './admin'

/** Routes for an organisation's accounts in project tools, with which its members create tasks. */
export const addIntegrations = (backend: Backend, connections: Connections) => {
  addAdminRoute(backend, integrationStatus, {}, async ({ provider }, admin) => {
    const account = (await connections.of(`org:${await admin.organisationId()}`)).get(provider)
    return { connected: !!account, username: nameOf(account) }
  })
  addAdminRoute(backend, setIntegration, {}, async ({ provider, remove, ...fields }, admin) => {
    const owner = `org:${await admin.organisationId()}` as const
    if (!remove) return { username: nameOf(await connections.connect(owner, provider, fields)) }
    await connections.disconnect(owner, provider)
    return { username: '' }
  })
}
