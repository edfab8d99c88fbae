import { expect, test } from 'vitest'
import { startScriptedApi } from '../../journeys/scripted-api'
import { startTestService } from '../models/test-service'
import { startFakeVendors } from '../tasks/fake-vendors'

/**
 * Who may use which route of the console. A new route needs a row here: its path, who may use it, and a request that works.
 * - `platform`: SuperAdmins alone.
 * - `organisation`: also whoever administers the organisation or person that the request names.
 * - `each`: also everybody who administers an organisation, for their own.
 * In a request, ORG and PERSON stand for an organisation and a member of it, and EMAIL for that member's address.
 */
const ATTEMPTS: [path: string, who: 'platform' | 'organisation' | 'each', body?: object][] = [
  ['metrics', 'each'],
  ['documentation', 'platform'],
  ['features-list', 'each'],
  ['users', 'each'],
  ['user-usage', 'organisation', { uid: 'PERSON' }],
  ['user-set-grants', 'organisation', { uid: 'PERSON', grants: { x: { dailyMessages: 5 } } }],
  ['user-set-features', 'organisation', { uid: 'PERSON', features: { task: false } }],
  ['user-set-role', 'organisation', { uid: 'PERSON', role: 'member', orgId: 'ORG' }],
  ['user-disable', 'organisation', { uid: 'PERSON', disabled: true }],
  ['user-disable', 'organisation', { uid: 'PERSON', disabled: false }],
  ['invites', 'each'],
  ['invite-create', 'organisation', { email: 'nova@exemplo.com', orgId: 'ORG' }],
  ['invite-revoke', 'organisation', { code: 'PADARIA-1', active: false }],
  ['org-list', 'each'],
  ['org-role-get', 'organisation', { orgId: 'ORG' }],
  ['org-role-save', 'organisation', { orgId: 'ORG', role: 'member', grants: {}, features: {} }],
  ['org-set-features', 'organisation', { orgId: 'ORG', features: { busca: true } }],
  ['org-set-ceiling', 'platform', { orgId: 'ORG', ceiling: {} }],
  ['org-create', 'platform', { name: 'Outra' }],
  ['org-set-admin', 'platform', { orgId: 'ORG', email: 'EMAIL', isSure: false }],
  ['org-integration-status', 'organisation', { orgId: 'ORG', provider: 'trello' }],
  ['org-set-integration', 'organisation', { orgId: 'ORG', provider: 'trello', apiKey: 'chave', token: 'senha' }],
  ['org-profile-get', 'organisation', { orgId: 'ORG' }],
  ['org-profile-save', 'organisation', { orgId: 'ORG', site: '', setor: 'Pães', tamanho: '', times: [] }],
  ['org-profile-suggest', 'organisation', { orgId: 'ORG', site: '', setor: 'Pães', tamanho: '', times: [] }],
  ['prompt-get', 'organisation', { orgId: 'ORG' }],
  ['prompt-save', 'organisation', { orgId: 'ORG', texto: 'Seja breve.', ativo: false }],
  ['role-features-get', 'platform'],
  ['role-features-save', 'platform', { role: 'member', features: { task: true } }],
  ['settings', 'platform'],
  ['settings-save', 'platform', { dailyMessages: 1000 }],
  ['key-status', 'platform'],
  ['llm-list', 'each'],
  ['llm-probe', 'each', { baseUrl: 'API' }],
  ['llm-save', 'each', { id: 'nova', baseUrl: 'API', models: ['modelo-a'] }],
  ['llm-ack', 'each', { id: 'nova' }],
  ['llm-delete', 'each', { id: 'nova' }],
  ['aimodos-get', 'each'],
  ['aimodos-save', 'each', { texto: { p: 'nova', m: '' } }],
  ['search-list', 'platform'],
  ['search-save', 'platform', { id: 'busca', kind: 'tavily', apiKey: 'chave' }],
  ['search-delete', 'platform', { id: 'busca' }],
  ['mcp-get', 'organisation', { orgId: 'ORG' }],
  ['mcp-set', 'organisation', { scope: 'org', orgId: 'ORG', servers: [] }],
  ['mcp-set', 'platform', { scope: 'global', servers: [] }],
  ['knowledge-summary', 'each'],
  ['superadmin-add', 'platform', { email: 'EMAIL', isSure: false }],
]

const api = await startScriptedApi()
const vendors = await startFakeVendors()
vendors.script = { 'api.trello.com/1/members/me': { id: 'm', fullName: 'Ana', username: 'ana' } }
const { service, newPerson } = await startTestService({ TASK_TOOLS_URL: vendors.url })
const { backend } = service

const boss = await newPerson('superadmin')
const newOrganisation = async (name: string) => {
  const { orgId } = (await boss.call('/admin/org-create', { name })).body
  return { orgId, chief: await newPerson('orgadmin', orgId) }
}
const [ours, other] = [await newOrganisation('Padaria'), await newOrganisation('Livraria')]
const person = await newPerson('member', ours.orgId)
await person.call('/admin/bootstrap')
await boss.call('/admin/invite-create', { code: 'PADARIA-1', role: 'member', orgId: ours.orgId })

const visitor = await newPerson('none')
await backend.store.execute({ sql: 'delete from members where uid = ?', args: [visitor.uid] })
await backend.store.execute({ sql: `insert into guests (uid, room) values (?, 'SALA')`, args: [visitor.uid] })

const filled = (body: object) =>
  JSON.parse(
    JSON.stringify(body)
      .replaceAll('ORG', ours.orgId)
      .replaceAll('PERSON', person.uid)
      .replaceAll('EMAIL', person.email)
      .replaceAll('"API"', `"${api.url}"`),
  )

const MAY = { platform: [], organisation: ['own admin'], each: ['own admin', 'other admin'] }

test.each(ATTEMPTS)('/admin/%s is for %s', async (path, who, body = {}) => {
  const people = {
    guest: visitor,
    member: await newPerson('member', ours.orgId),
    'other admin': other.chief,
    'own admin': ours.chief,
    superadmin: boss,
  }
  const address = `/admin/${path}`
  const nobody = await fetch(service.url + address, { method: 'POST', body: JSON.stringify(filled(body)) })
  const statuses: Record<string, number> = { nobody: nobody.status }
  for (const [name, one] of Object.entries(people)) statuses[name] = (await one.post(address, filled(body))).status
  const expected = Object.keys(people).map(name => [
    name,
    name === 'superadmin' || (MAY[who] as string[]).includes(name) ? 200 : 403,
  ])
  expect(statuses).toEqual({ nobody: 401, ...Object.fromEntries(expected) })
})

test('the table above has every route of the console', () => {
  const routes = new Set(service.routes.filter(path => path.startsWith('/admin/') && path !== '/admin/bootstrap'))
  expect([...new Set(ATTEMPTS.map(([path]) => `/admin/${path}`))].sort()).toEqual([...routes].sort())
})
