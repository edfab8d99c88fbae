import { readDistribution, saveDistribution } from '../../common/console/platform'
import {
  type DistributedServer,
  distributedServers,
  type OwnServer,
  type ReceivedServer,
  readOwnServers,
  saveOwnServers,
} from '../../common/mcp/servers'
import { Refusal } from '../api/refusal'
import { addRoute, type Backend } from '../api/route'
import { addAdminRoute, isSuperadmin } from '../console/admin'
import { openKeyBox } from '../models/keys'
import type { Owner } from '../models/registry'
import { checkServer, withAddedAt } from './distribution'
import { openServerLists } from './lists'

/** Routes for tool servers: those that the platform and organisations distribute, and people's own, for all their devices. */
export const addToolServers = async (backend: Backend) => {
  const { settings, store } = backend
  const lists = await openServerLists(store, openKeyBox(settings.data, 'mcp-keys'))
  const distribute = async (owner: Owner, servers: DistributedServer[]) =>
    lists.save(owner, withAddedAt(servers, (await lists.of<ReceivedServer>(owner)) ?? []))
  const distributedTo = async (orgId: string | null) => ({
    global: (await lists.of<ReceivedServer>('platform')) ?? [],
    org: (orgId && (await lists.of<ReceivedServer>(`org:${orgId}`))) || [],
  })

  addRoute(backend, distributedServers, {}, async (_, { member }) => {
    const { global, org } = await distributedTo(member!.orgId)
    return { servers: [...global, ...org] }
  })
  addRoute(backend, readOwnServers, {}, async (_, { uid }) => ({
    lista: (await lists.of<OwnServer>(`person:${uid}`)) ?? undefined,
  }))
  addRoute(backend, saveOwnServers, { limit: 1024 * 1024 }, ({ lista }, { uid }) => lists.save(`person:${uid}`, lista))

  addAdminRoute(backend, readDistribution, {}, async (_, admin) => {
    const orgId = (await admin.organisationId()) ?? admin.member.orgId
    return { ...(await distributedTo(orgId)), orgId }
  })
  addAdminRoute(backend, saveDistribution, { limit: 512 * 1024 }, async ({ scope, servers }, admin) => {
    const stored = servers.map(checkServer)
    if (scope === 'global') {
      if (!isSuperadmin(admin)) throw new Refusal(403, 'Só um SuperAdmin distribui para todos os usuários.')
      await distribute('platform', stored)
    } else {
      const orgId = (await admin.organisationId()) ?? admin.member.orgId
      if (!orgId) throw new Refusal(400, 'Escolha a empresa que vai receber estes servidores.')
      await distribute(`org:${orgId}`, stored)
    }
    return { servers: stored }
  })
}
