import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startTestService } from '../models/test-service'

const { newPerson, folder, service } = await startTestService()
const boss = await newPerson('superadmin')
const { organisations } = service.backend.access
const ownOrg = await organisations.create('Nós')
const otherOrg = await organisations.create('Eles')
const admin = await newPerson('orgadmin', ownOrg)
const ana = await newPerson('member', ownOrg)
const bruno = await newPerson()

const cloud = { nome: 'notas', url: 'https://mcp.exemplo.com/mcp' }
const local = { nome: 'arquivos', command: 'npx.CMD', args: ['-y', 'arquivos'], env: { API_KEY: 'chave-secreta' } }
const namesFor = async (person: typeof ana) =>
  (await person.call('/me/mcp-list')).body.servers.map(({ nome }: { nome: string }) => nome)

test('people get the servers of the platform and of their own organisation', async () => {
  expect((await boss.call('/admin/mcp-set', { scope: 'global', servers: [cloud] })).body).toEqual({
    servers: [{ ...cloud, descricao: '', command: '', args: [], env: {} }],
  })
  await admin.call('/admin/mcp-set', { scope: 'org', servers: [local] })
  await boss.call('/admin/mcp-set', { scope: 'org', orgId: otherOrg, servers: [{ ...cloud, nome: 'deles' }] })
  expect(await namesFor(ana)).toEqual(['notas', 'arquivos'])
  expect(await namesFor(bruno)).toEqual(['notas'])
  expect((await admin.call('/admin/mcp-get')).body).toMatchObject({ org: [local], orgId: ownOrg })
  expect((await boss.call('/admin/mcp-get')).body).toMatchObject({ org: [], orgId: null })
  expect((await boss.call('/admin/mcp-get', { orgId: ownOrg })).body).toMatchObject({ org: [local], orgId: ownOrg })
})

test('only allowed commands and https addresses are distributed, and only within one’s own organisation', async () => {
  for (const [server, error] of [
    [{ nome: 'x', command: 'bash' }, /^x: o comando bash não pode/],
    [{ nome: 'x', command: '/tmp/npx' }, /\/tmp\/npx não pode/],
    [{ nome: 'x', url: 'http://exemplo.com' }, /precisa ser https/],
    [{ nome: 'x', url: 'https://exemplo.com', command: 'npx' }, /não os dois/],
    [{ nome: 'x' }, /falta um comando/],
  ] as const) {
    const answer = await admin.call('/admin/mcp-set', { scope: 'org', servers: [cloud, server] })
    expect(answer).toMatchObject({ status: 400, body: { error: expect.stringMatching(error) } })
  }
  expect((await boss.call('/admin/mcp-set', { scope: 'org', servers: [] })).status).toBe(400)
  expect((await admin.call('/admin/mcp-set', { scope: 'global', servers: [] })).status).toBe(403)
  expect((await admin.call('/admin/mcp-set', { scope: 'org', orgId: otherOrg, servers: [] })).status).toBe(403)
  expect((await ana.call('/admin/mcp-get')).status).toBe(403)
  expect(await namesFor(ana)).toEqual(['notas', 'arquivos'])
})

test('a server that was removed or replaced counts as new when it comes back', async () => {
  const stranger = { ...cloud, url: 'https://mcp.outro.exemplo/mcp' }
  const distribute = async (...servers: object[]) => {
    await boss.call('/admin/mcp-set', { scope: 'global', servers })
    const list: { nome: string; addedAt: number }[] = (await bruno.call('/me/mcp-list')).body.servers
    return list.find(({ nome }) => nome === cloud.nome)?.addedAt
  }
  await distribute()
  const first = await distribute(cloud)
  expect(first).toBeGreaterThan(0)
  // The `addedAt` that a page sends is ignored.
  expect(await distribute({ ...cloud, nome: 'outro' }, { ...cloud, descricao: 'Notas', addedAt: 1 })).toBe(first)
  for (const between of [[], [stranger]]) {
    const before = await distribute(cloud)
    await distribute(...between)
    expect(await distribute(cloud)).toBeGreaterThan(before!)
  }
})

test('a person’s own list reaches all their devices, and its tokens are stored encrypted', async () => {
  expect((await ana.call('/me/mcp-nuvem-get')).body).toEqual({})
  const lista = [
    { ...cloud, descricao: '', enabled: false, token: 'ficha-secreta' },
    { nome: 'velho', url: 'https://velho.exemplo.com/', descricao: '', enabled: true, removedAt: 7 },
  ]
  await ana.call('/me/mcp-nuvem-set', { lista })
  expect((await ana.call('/me/mcp-nuvem-get')).body).toEqual({ lista })
  expect((await bruno.call('/me/mcp-nuvem-get')).body).toEqual({})
  const stored = ['velmora.db', 'velmora.db-wal'].map(name => readFileSync(join(folder, name), 'latin1')).join('')
  expect(stored).toContain('mcp_lists')
  expect(stored).not.toContain('secreta')
})
