import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openKeyBox } from '../models/keys'
import { openOutsideFetch, sendAllTo } from '../models/outside-fetch'
import { startTestService } from '../models/test-service'
import { openConnections } from './connections'
import { responseWith, startFakeVendors } from './fake-vendors'

const vendors = await startFakeVendors()
const { newPerson, folder, service } = await startTestService({ TASK_TOOLS_URL: vendors.url })
const ana = await newPerson()
const bruno = await newPerson()

const trello = 'api.trello.com/1'
const card = { provider: 'trello', listId: 'l', title: ' Ligar \n hoje ', desc: '', memberIds: [] }
const workingTrello = {
  [`${trello}/members/me`]: { id: 'm', fullName: 'Ana Prado', username: 'ana' },
  [`${trello}/members/me/boards`]: [{ id: 'b', name: 'Site', lists: [{ id: 'l', name: 'A fazer' }] }],
  [`POST ${trello}/cards`]: { url: 'https://trello.com/c/1' },
}

test('an account is connected once the tool has accepted it, and only for the person who connected it', async () => {
  const keys = { provider: 'trello', apiKey: 'chave-secreta', token: 'senha-secreta' }
  vendors.script = { [`${trello}/members/me`]: responseWith(401, 'invalid token') }
  expect(await ana.call('/task/connect', keys)).toMatchObject({
    status: 424,
    body: { error: expect.stringMatching(/^O Trello recusou as credenciais/) },
  })
  expect(await ana.call('/task/connect', { ...keys, token: ' ' })).toMatchObject({ status: 400 })
  expect((await ana.call('/task/status')).body).toMatchObject({ feature: true, connected: false })

  vendors.script = workingTrello
  expect((await ana.call('/task/connect', keys)).body).toEqual({ username: 'ana' })
  expect((await ana.call('/task/status')).body).toMatchObject({
    connected: true,
    firstConnected: 'trello',
    apps: { trello: { source: 'user', hasOwn: true, ownUsername: 'ana', hasOrg: false }, jira: { connected: false } },
  })
  expect((await ana.call('/task/meta', { provider: 'trello' })).body).toEqual({
    boards: workingTrello[`${trello}/members/me/boards`],
    me: workingTrello[`${trello}/members/me`],
    source: 'user',
    site: `https://${trello}`,
    orgName: '',
  })
  expect((await bruno.call('/task/meta', { provider: 'trello' })).status).toBe(409)
  const stored = ['velmora.db', 'velmora.db-wal'].map(name => {
    try {
      return readFileSync(join(folder, name), 'latin1')
    } catch {
      return ''
    }
  })
  expect(stored.join('')).toContain('task_connections')
  expect(stored.join('')).not.toContain('secreta')
})

test('the response says whether a task was created, wasn’t, or may have been', async () => {
  expect((await ana.call('/task/create', card)).body).toEqual({ title: 'Ligar hoje', url: 'https://trello.com/c/1' })
  const errorFor = async (answer: unknown) => {
    vendors.script = { ...workingTrello, [`POST ${trello}/cards`]: answer }
    const { status, body } = await ana.call('/task/create', card)
    return `${status} ${body.error}`
  }
  expect(await errorFor(responseWith(400, { message: 'invalid idList' }))).toBe(
    '424 O Trello recusou o pedido: invalid idList',
  )
  expect(await errorFor(responseWith(429, {}, { 'retry-after': '8' }))).toMatch(/^429 .* em 8 segundos\.$/)
  for (const answer of ['hangs up', responseWith(502, '<html>'), responseWith(200, '<html>')]) {
    vendors.requests.length = 0
    expect(await errorFor(answer)).toMatch(/^504 O Trello não confirmou a criação/)
    expect(vendors.requests.filter(({ method }) => method === 'POST')).toHaveLength(1)
  }
  const long = await ana.call('/task/create', { ...card, desc: 'a'.repeat(16_385) })
  expect(long).toMatchObject({ status: 400, body: { error: expect.stringContaining('16384') } })
})

test('people choose between their own account and that of their organisation', async () => {
  vendors.script = workingTrello
  const caio = await newPerson('member', 'nos')
  const chief = await newPerson('orgadmin', 'nos')
  const team = { orgId: 'nos', provider: 'trello' }
  await caio.call('/task/connect', { provider: 'trello', apiKey: 'k', token: 't' })
  expect((await chief.call('/admin/org-set-integration', { ...team, apiKey: 'k' })).status).toBe(400)
  expect((await chief.call('/admin/org-integration-status', team)).body).toEqual({ connected: false, username: '' })
  await chief.call('/admin/org-set-integration', { ...team, apiKey: 'k', token: 'da-equipe' })
  expect((await chief.call('/admin/org-integration-status', team)).body).toEqual({ connected: true, username: 'ana' })
  expect((await chief.call('/admin/org-set-integration', { ...team, orgId: 'eles', remove: true })).status).toBe(403)

  const trelloOf = async () => (await caio.call('/task/status')).body.apps.trello
  expect(await trelloOf()).toMatchObject({ source: 'user', hasOrg: true, orgUsername: 'ana', hasOwn: true })
  await caio.call('/task/prefer', { provider: 'trello', use: 'org' })
  expect((await caio.call('/task/meta', { provider: 'trello' })).body.source).toBe('org')
  expect(vendors.last(`${trello}/members/me/boards`).headers.authorization).toContain('da-equipe')
  expect((await bruno.call('/task/status')).body.connected).toBe(false)

  // A task goes through the account that its card names, even if the person has chosen the other one since.
  const accountOf = async (source: string) => {
    expect((await caio.call('/task/create', { ...card, source })).status).toBe(200)
    return vendors.last(`${trello}/cards`).headers.authorization
  }
  expect(await accountOf('user')).toContain('"t"')
  expect(await accountOf('org')).toContain('da-equipe')
  // Its token expires, which only the organisation's administrator can mend.
  vendors.script = { [`POST ${trello}/cards`]: responseWith(401, 'expired token') }
  expect((await caio.call('/task/create', card)).body.error).toMatch(/^O Trello recusou a conta da empresa/)
  await caio.call('/task/prefer', { provider: 'trello', use: 'user' })
  expect((await caio.call('/task/create', card)).body.error).toMatch(/^O Trello recusou as credenciais/)
  await caio.call('/task/prefer', { provider: 'trello', use: 'org' })

  // Credentials that were encrypted for one owner can't be opened for another.
  await service.backend.store.execute(
    `update task_connections set sealed = (select sealed from task_connections where owner = 'person:${caio.uid}')
      where owner = 'org:nos'`,
  )
  expect((await caio.call('/task/meta', { provider: 'trello' })).status).toBe(409)
  await chief.call('/admin/org-set-integration', { ...team, remove: true })
  expect(await trelloOf()).toMatchObject({ source: 'user', hasOrg: false })
  expect((await caio.call('/task/create', { ...card, source: 'org' })).status).toBe(409)
})

test('a task isn’t created at another site that was connected since, where its project may be somebody else’s', async () => {
  const rita = await newPerson()
  const connect = (domain: string, token: string) =>
    rita.call('/task/connect', { provider: 'jira', domain, email: 'ana@exemplo.com', token })
  const me = { accountId: '7', displayName: 'Ana' }
  vendors.script = {
    'padaria.atlassian.net/rest/api/3/myself': me,
    'banco.atlassian.net/rest/api/3/myself': me,
    'padaria.atlassian.net/rest/api/3/project/search': { values: [] },
    'POST padaria.atlassian.net/rest/api/3/issue': { key: 'P-1' },
    'POST banco.atlassian.net/rest/api/3/issue': { key: 'B-1' },
  }
  await connect('padaria', 'velho')
  const { site } = (await rita.call('/task/meta', { provider: 'jira' })).body
  const create = () => rita.call('/task/create', { ...card, provider: 'jira', listId: '10000/10001', site })
  await connect('https://Padaria.atlassian.net', 'novo')
  expect((await create()).body.url).toBe('https://padaria.atlassian.net/browse/P-1')
  await connect('banco', 'outro')
  expect((await create()).status).toBe(409)
})

test('another copy of the service uses a newly connected account at once', async () => {
  vendors.script = workingTrello
  const outside = openOutsideFetch(true)
  const keys = openKeyBox(folder, 'task-keys')
  const other = await openConnections(service.backend.store, keys, sendAllTo(vendors.url, outside))
  const boards = async () => (await other.open(`person:${ana.uid}`, 'trello')).boards()
  expect(await boards()).toMatchObject([{ name: 'Site' }])
  const place = `${trello}/members/me/boards`
  vendors.script = { ...workingTrello, [place]: [{ ...workingTrello[place][0], name: 'Loja' }] }
  expect(await boards()).toMatchObject([{ name: 'Site' }])
  await ana.call('/task/connect', { provider: 'trello', apiKey: 'outra', token: 'outra' })
  expect(await boards()).toMatchObject([{ name: 'Loja' }])
  outside.close()
})

test('a disconnected account can’t be used any more', async () => {
  await ana.call('/task/disconnect', { provider: 'trello' })
  expect((await ana.call('/task/status')).body.connected).toBe(false)
  expect((await ana.call('/task/create', card)).status).toBe(409)
})

test('Wrike: connecting finds the data centre that has the account', async () => {
  const me = { data: [{ id: 'W', firstName: 'Ana', lastName: 'Prado' }] }
  vendors.script = {
    'www.wrike.com/api/v4/contacts': responseWith(401, {
      error: 'not_authorized',
      errorDescription: 'Access token is unknown',
    }),
    'app-eu.wrike.com/api/v4/contacts': me,
    'app-eu.wrike.com/api/v4/spaces': { data: [] },
  }
  expect((await ana.call('/task/connect', { provider: 'wrike', token: 'T' })).body).toEqual({ username: 'Ana Prado' })
  expect((await ana.call('/task/meta', { provider: 'wrike' })).body.boards).toEqual([])
})

test('people whose /task is switched off can’t create tasks, and the organisation is shown by its name', async () => {
  vendors.script = workingTrello
  const { access } = service.backend
  const orgId = await access.organisations.create('Padaria Sol')
  const rui = await newPerson('member', orgId)
  await rui.call('/task/connect', { provider: 'trello', apiKey: 'chave', token: 'senha' })
  expect((await rui.call('/task/meta', { provider: 'trello' })).body.orgName).toBe('Padaria Sol')
  await access.setPersonal(rui.uid, { features: { task: false } })
  expect((await rui.call('/me/features')).body.features).toMatchObject({ busca: true, task: false })
  expect((await rui.call('/task/status')).body.feature).toBe(false)
  expect((await rui.call('/task/create', card)).status).toBe(403)
})
