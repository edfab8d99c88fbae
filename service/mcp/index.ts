import { readDistribution, saveDistribution } from '../../common/console/platform'
import {
  type DistributedServer,
  distributedServers,
  type GivenServer,
  type OwnServer,
  readOwnServers,
  saveOwnServers,
} from '../../common/mcp/servers'
import { Refusal } from '../api/refusal'
import { type Backend, post } from '../api/route'
import { postForAdmins, runsPlatform } from '../console/admin'
import { openKeyBox } from '../models/keys'
import type { Owner } from '../models/registry'
import { distributable, givenFrom } from './distribution'
import { openLists } from './lists'

/** Routes for tool servers: those that the platform and organisations distribute, and people's own, for all their devices. */
export const addToolServers = async (backend: Backend) => {
  const { settings, store } = backend
  const lists = await openLists(store, openKeyBox(settings.data, 'mcp-keys'))
  const give = async (owner: Owner, servers: DistributedServer[]) =>
    lists.save(owner, givenFrom(servers, (await lists.of<GivenServer>(owner)) ?? []))
  const given = async (orgId: string | null) => ({
    global: (await lists.of<GivenServer>('platform')) ?? [],
    org: (orgId && (await lists.of<GivenServer>(`org:${orgId}`))) || [],
  })

  post(backend, distributedServers, {}, async (_, { member }) => {
    const { global, org } = await given(member!.orgId)
    return { servers: [...global, ...org] }
  })
  post(backend, readOwnServers, {}, async (_, { uid }) => ({
    lista: (await lists.of<OwnServer>(`person:${uid}`)) ?? undefined,
  }))
  post(backend, saveOwnServers, { limit: 1024 * 1024 }, ({ lista }, { uid }) => lists.save(`person:${uid}`, lista))

  postForAdmins(backend, readDistribution, {}, async (_, admin) => {
    const orgId = (await admin.place()) ?? admin.member.orgId
    return { ...(await given(orgId)), orgId }
  })
  postForAdmins(backend, saveDistribution, { limit: 512 * 1024 }, async ({ scope, servers }, admin) => {
    const stored = servers.map(distributable)
    if (scope === 'global') {
      if (!runsPlatform(admin)) throw new Refusal(403, 'Só um SuperAdmin distribui para todos os usuários.')
      await give('platform', stored)
    } else {
      const orgId = (await admin.place()) ?? admin.member.orgId
      if (!orgId) throw new Refusal(400, 'Escolha a empresa que vai receber estes servidores.')
      await give(`org:${orgId}`, stored)
    }
    return { servers: stored }
  })
}
