import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, expect, test } from 'vitest'
import { startTestService } from '../models/test-service'

/** A model API below /v1 that keeps what it was asked, and at any other address a company's site. */
const outside = { asked: [] as string[], fails: false, says: '- Cite a norma NBR 7187.' }
const server = createServer(async (request, response) => {
  if (!request.url!.startsWith('/v1/')) {
    const text = 'A Pontes Firmes projeta pontes de concreto em todo o Brasil. '.repeat(20)
    response.setHeader('content-type', 'text/html; charset=utf-8')
    return response.end(`<title>Pontes Firmes</title><article><h1>Quem somos</h1><p>${text}</p></article>`)
  }
  let body = ''
  for await (const chunk of request) body += chunk
  outside.asked.push(body)
  if (outside.fails) return response.writeHead(500).end('{}')
  response.end(JSON.stringify({ choices: [{ message: { content: outside.says } }] }))
})
await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
afterAll(() => server.close())
const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

const { newPerson, service } = await startTestService({
  MODEL_API_X: JSON.stringify({ baseUrl: `${site}/v1`, models: ['m1'] }),
})
const boss = await newPerson('superadmin')
const orgId = await service.backend.access.organisations.create('Pontes Firmes')
const chief = await newPerson('orgadmin', orgId)
const ana = await newPerson('member', orgId)
const bruno = await newPerson()
const stranger = await newPerson()
await service.backend.store.execute({ sql: 'delete from members where uid = ?', args: [stranger.uid] })
const profile = { site, setor: 'engenharia', tamanho: '11-50', times: ['TI'] }

test('conversations get the company’s instructions, or else the platform’s, while they are switched on', async () => {
  const extras = async () =>
    Promise.all([ana, bruno].map(async person => (await person.call('/me/features')).body.promptExtra))
  const save = (person: typeof ana, texto: string, ativo: boolean) =>
    person.call('/admin/prompt-save', { texto, ativo })
  expect(await extras()).toEqual(['', ''])
  expect((await save(boss, 'Seja breve.', true)).body).toEqual({ tamanho: 11, ativo: true })
  expect(await extras()).toEqual(['Seja breve.', 'Seja breve.'])
  expect((await stranger.call('/me/features')).body.promptExtra).toBe('')
  expect((await chief.call('/admin/prompt-get')).body).toEqual({
    escopo: orgId,
    texto: '',
    ativo: false,
    herdado: 'Seja breve.',
  })
  await save(chief, 'Cite a norma.', true)
  expect(await extras()).toEqual(['Cite a norma.', 'Seja breve.'])
  expect((await boss.call('/admin/prompt-get', { orgId })).body).toMatchObject({ texto: 'Cite a norma.' })
  await save(chief, 'Cite a norma.', false)
  expect(await extras()).toEqual(['', 'Seja breve.'])
  expect((await save(chief, ' \n', true)).body.tamanho).toBe(0)
  await save(boss, 'Seja breve.', false)
  expect(await extras()).toEqual(['', ''])
  expect((await chief.call('/admin/prompt-save', { texto: 'a'.repeat(4001), ativo: true })).status).toBe(400)
})

test('a guest’s conversations get only the platform’s instructions, and the guest can’t read any', async () => {
  await boss.call('/admin/prompt-save', { texto: 'Seja breve.', ativo: true })
  await chief.call('/admin/prompt-save', { texto: 'Cale sobre a fusão.', ativo: true })
  const sign = { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{"returnSecureToken":true}' }
  const account = await fetch(`${service.url}/identitytoolkit.googleapis.com/v1/accounts:signUp?key=x`, sign)
  const { localId, idToken } = await account.json()
  const entry = { name: 'Ana', color: '#000', online: true }
  const participants = { [`u_${chief.uid}`]: entry, [`u_${localId}`]: entry }
  await service.backend.live.update({ 'rooms/ABCD': { meta: { host: `u_${chief.uid}` }, participants } })
  const ask = async (path: string, body: object) => {
    const headers = { ...sign.headers, authorization: `Bearer ${idToken}` }
    return (await fetch(service.url + path, { ...sign, headers, body: JSON.stringify(body) })).json()
  }
  await ask('/coop/guest-enter', { code: 'ABCD' })
  expect(await ask('/me/features', {})).toMatchObject({ promptExtra: '', promptForOthers: '' })
  const messages = [
    { role: 'system', content: 'Ajude.' },
    { role: 'user', content: 'Oi' },
  ]
  await ask('/chat', { provider: 'x', messages })
  const sent = JSON.parse(outside.asked.findLast(body => body)!).messages.map(
    ({ content }: { content: string }) => content,
  )
  expect(sent).toEqual(['Ajude.', expect.stringContaining('Seja breve.'), 'Oi'])
  for (const one of [boss, chief]) await one.call('/admin/prompt-save', { texto: '', ativo: false })
})

test('the profile of a company can be saved and read', async () => {
  await chief.call('/admin/org-profile-save', profile)
  expect((await boss.call('/admin/org-profile-get', { orgId })).body).toEqual({
    nome: 'Pontes Firmes',
    perfil: profile,
  })
  expect((await boss.call('/admin/org-profile-save', profile)).status).toBe(400)
})

test('a draft is written from the profile and the site, five times a day, not counting failures', async () => {
  // The chosen model doesn't exist, so the first one of the API is used.
  await boss.call('/admin/aimodos-save', { texto: { p: 'x', m: 'sumiu' } })
  const draft = async (more = {}, admin = boss) =>
    (await admin.call('/admin/org-profile-suggest', { ...profile, orgId, ...more })).body
  outside.fails = true
  expect(await draft()).toMatchObject({ ok: false, error: expect.stringContaining('problemas') })
  outside.fails = false
  expect(await draft()).toEqual({ ok: true, rascunho: '- Cite a norma NBR 7187.', leuOSite: true })
  const { model, messages } = JSON.parse(outside.asked.at(-1)!)
  expect(model).toBe('m1')
  expect(messages.map(({ content }: { content: string }) => content.includes('pontes de concreto'))).toEqual([
    false,
    true,
  ])
  // An administrator of a company can't have a site in the service's private network read.
  expect(await draft({}, chief)).toMatchObject({ ok: true, leuOSite: false })
  // An empty draft counts too, since it costs as much.
  outside.says = ' '
  expect(await draft()).toMatchObject({ ok: false, error: expect.stringContaining('não escreveu nada') })
  outside.says = '- Seja breve.'
  const rest = await Promise.all(Array.from({ length: 5 }, () => draft({ site: '' })))
  expect(rest.filter(({ ok }) => ok)).toHaveLength(2)
  expect(await draft()).toMatchObject({ ok: false, error: expect.stringContaining('5 rascunhos') })
  expect((await ana.call('/admin/org-profile-suggest', profile)).status).toBe(403)
})
