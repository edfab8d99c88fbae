import { readdirSync, readFileSync, statSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { inspect } from 'node:util'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { readSettings } from '../settings'
import { openStore } from '../store'
import { openKeyBox } from './keys'
import { openOutsideFetch } from './outside-fetch'
import { openRegistry } from './registry'
import { type Person, startTestService } from './test-service'

const KEY = 'sk-a-chave-que-nunca-aparece-42'

/** An outside API that takes one key, shows its list to anybody, and remembers with which key each request came. */
const outsideApi = async () => {
  const api = {
    url: '',
    models: ['m1', 'm2', 'text-embedding-3'],
    heard: [] as (string | undefined)[],
    movedTo: '',
    refusal: 401,
    listDelayMs: 0,
    hasList: true,
  }
  const server = createServer((request, response) => {
    api.heard.push(request.headers.authorization)
    if (api.movedTo) return response.writeHead(302, { location: api.movedTo + request.url }).end()
    if (request.url === '/v1/models') {
      const list = JSON.stringify({ data: [null, ...api.models.map(id => ({ id }))] })
      return setTimeout(() => response.writeHead(api.hasList ? 200 : 404).end(list), api.listDelayMs)
    }
    const isKeyRight = request.headers.authorization === `Bearer ${KEY}`
    const error = { error: { message: isKeyRight ? 'you must provide a model' : `Incorrect API key: ${KEY}` } }
    response.writeHead(isKeyRight ? 400 : api.refusal).end(JSON.stringify(error))
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  afterAll(() => server.close())
  api.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
  return api
}

const api = await outsideApi()
const stranger = await outsideApi()
const printed: unknown[] = []
for (const name of ['log', 'info', 'warn', 'error'] as const) {
  vi.spyOn(console, name).mockImplementation((...words) => void printed.push(...words))
}
const { folder, newPerson } = await startTestService({ MODEL_LIST_SECONDS: '0.1' })
let ana: Person
beforeEach(async () => {
  ana = await newPerson()
})

const entry = (id: string, more: object = {}) => ({ id, baseUrl: api.url, models: ['m1'], apiKey: KEY, ...more })
const offered = async (person: Person) =>
  (await person.call('/me/features')).body.llmProviders
    .filter(({ kind }: { kind: string }) => kind !== 'code')
    .map((one: { id: string }) => one.id)

test('when the key of a company’s API stops working or its credit is used up, the log says so, and members are told to ask whoever runs it', async () => {
  const [chief, member] = await Promise.all([newPerson('orgadmin', 'padaria'), newPerson('member', 'padaria')])
  await chief.call('/admin/llm-save', entry('vencida', { apiKey: 'sk-vencida' }))
  const ask = { provider: 'vencida', messages: [{ role: 'user', content: 'oi' }] }
  for (const [status, reason] of [
    [401, 'A API recusou a chave.'],
    [401, 'A API recusou a chave.'],
    [403, 'A API recusou a chave.'],
    [402, 'A conta desta API está sem saldo ou passou da cota.'],
  ] as const) {
    api.refusal = status
    expect((await member.call('/chat', ask)).body.error).toBe(`${reason} Avise quem a administra, ou escolha outra IA.`)
  }
  // Redirects to ever new addresses add only one line to the log, and members see none of the addresses.
  for (const place of ['interno-1', 'interno-2']) {
    api.movedTo = `http://${place}.exemplo`
    expect(JSON.stringify(await member.call('/chat', ask))).not.toContain('interno')
  }
  Object.assign(api, { movedTo: '', refusal: 401 })
  const logged = printed.filter(line => String(line).includes('API vencida'))
  expect(logged).toEqual([
    expect.stringMatching(/^\d{4}-\d\d-\d\dT\S+ The model API vencida fails: status 401$/),
    expect.stringContaining('status 403'),
    expect.stringContaining('status 402'),
    expect.stringContaining('fails: The API moved to http://interno-1.exemplo'),
  ])
})

test('who may see and use an API depends on its owner', async () => {
  const [boss, chief, member, other] = await Promise.all([
    newPerson('superadmin'),
    newPerson('orgadmin', 'acme'),
    newPerson('member', 'acme'),
    newPerson('member', 'outra'),
  ])
  expect(await offered(ana)).toEqual(['demonstration', 'demonstration-image'])
  await boss.call('/admin/llm-save', entry('para-todos', { shared: true }))
  await boss.call('/admin/llm-save', entry('interna'))
  await boss.call('/admin/llm-save', entry('desligada', { shared: true, active: false }))
  await chief.call('/admin/llm-save', entry('da-acme'))
  await member.call('/me/llm-save', entry('minha'))
  const table: [Person, string[]][] = [
    [ana, ['para-todos']],
    [boss, ['para-todos', 'interna']],
    [member, ['minha', 'da-acme', 'para-todos']],
    [other, ['para-todos']],
  ]
  const providers = ['minha', 'da-acme', 'para-todos', 'interna', 'desligada']
  for (const [person, ids] of table) {
    expect(await offered(person)).toEqual(ids)
    for (const provider of providers) {
      const { status } = await person.call('/chat', { provider, messages: [{ role: 'user', content: 'Oi' }] })
      expect(status, provider).toBe(ids.includes(provider) ? 400 : 409)
    }
  }
  // People see no address of an API that isn't their own, and can't change it.
  expect((await ana.call('/me/features')).body.llmProviders[0]).toMatchObject({ baseUrl: '', isDefault: true })
  expect((await ana.call('/me/llm-delete', { id: 'para-todos' })).status).toBe(404)
  expect((await chief.call('/admin/llm-list')).body).toMatchObject({
    scope: 'org',
    providers: [{ id: 'da-acme', baseUrl: `${api.url}/chat/completions` }],
    inherited: [{ id: 'para-todos', baseUrl: '' }],
  })
  expect((await chief.call('/admin/llm-delete', { id: 'para-todos' })).status).toBe(404)
  for (const id of ['para-todos', 'interna', 'desligada']) await boss.call('/admin/llm-delete', { id })
})

test('the id of an API is lower case and unique, and never "local"', async () => {
  const bruno = await newPerson()
  for (const id of ['local', ' LOCAL ', 'com espaço', 'ação', '', 'a/b']) {
    expect((await ana.call('/me/llm-save', entry(id))).status, id).toBe(400)
  }
  for (const person of [ana, bruno]) await person.call('/me/llm-save', entry(' OpenAI ', { label: 'Primeira' }))
  const [[hers], [his]] = [await offered(ana), await offered(bruno)]
  expect(hers).toBe('openai')
  expect(his).toMatch(/^openai-[a-z0-9]+$/)
  // Each replaces their own API by the id that they chose for it.
  await bruno.call('/me/llm-save', entry('openai', { label: 'Segunda' }))
  const labels = async (person: Person) =>
    (await person.call('/me/llm-list')).body.providers.map((one: { label: string }) => one.label)
  expect([await labels(ana), await labels(bruno)]).toEqual([['Primeira'], ['Segunda']])
  expect((await bruno.call('/me/llm-delete', { id: hers })).status).toBe(200)
  // The use of all image APIs is counted under "image", so no API gets this id.
  await ana.call('/me/llm-save', entry('image'))
  expect(await offered(ana)).toEqual(['openai', expect.stringMatching(/^image-/)])
})

test('trying an API out shows its models, or why it can’t be used', async () => {
  const probe = async (more: object) => (await ana.call('/me/llm-probe', { baseUrl: api.url, ...more })).body
  expect(await probe({ apiKey: KEY })).toEqual({ ok: true, models: ['m1', 'm2'] })
  expect(await probe({ apiKey: 'sk-errada' })).toEqual({ ok: false, error: expect.stringContaining('recusou a chave') })
  // Google answers 400 to a wrong key.
  api.refusal = 400
  expect(await probe({ apiKey: 'sk-errada' })).toEqual({ ok: false, error: expect.stringContaining('recusou a chave') })
  api.refusal = 401
  expect(await probe({ baseUrl: 'http://127.0.0.1:1/v1', apiKey: KEY })).toMatchObject({ ok: false })
  expect(await probe({ baseUrl: `${api.url}/outra/coisa`, apiKey: KEY })).toEqual({
    ok: true,
    aviso: expect.any(String),
  })
})

test('the default model of an image API is one that makes pictures', async () => {
  api.models = ['gpt-6-luna', 'gpt-image-2', 'text-embedding-3']
  await ana.call('/me/llm-save', entry('pintora', { kind: 'image', models: [] }))
  const [saved] = (await ana.call('/me/llm-list')).body.providers
  api.models = ['m1', 'm2', 'text-embedding-3']
  expect(saved).toMatchObject({ models: ['gpt-image-2'], defaultModel: 'gpt-image-2' })
})

test('a stored key goes to its own host only', async () => {
  await ana.call('/me/llm-save', entry('fiel'))
  const { apiKey, ...keyless } = entry('fiel', { label: 'Novo nome' })
  expect((await ana.call('/me/llm-save', keyless)).status).toBe(200)
  expect((await ana.call('/me/llm-list')).body.providers).toMatchObject([{ label: 'Novo nome', hasKey: true }])
  expect((await ana.call('/me/llm-probe', keyless)).body.ok).toBe(true)

  const elsewhere = { ...keyless, baseUrl: stranger.url }
  expect((await ana.call('/me/llm-save', elsewhere)).status).toBe(400)
  expect((await ana.call('/me/llm-probe', elsewhere)).body.ok).toBe(false)
  api.movedTo = new URL(stranger.url).origin
  const chat = { provider: 'fiel', messages: [{ role: 'user', content: 'Oi' }] }
  expect((await ana.call('/chat', chat)).body.error).toContain(api.movedTo)
  expect((await ana.call('/me/llm-probe', keyless)).body.ok).toBe(false)
  api.movedTo = ''
  expect(stranger.heard).toEqual([])
})

test('a changed list of models is announced until its owner has seen it', async () => {
  const savedApi = async () => (await ana.call('/me/llm-list')).body.providers[0]
  await ana.call('/me/llm-save', entry('mutante', { models: [] }))
  expect(await savedApi()).toMatchObject({ models: ['m1', 'm2'], defaultModel: 'm1', modelsComplete: true })
  api.models = ['m2', 'm3']
  await vi.waitFor(async () => {
    const update = { unread: true, added: ['m3'], removed: ['m1'] }
    expect(await savedApi()).toMatchObject({ models: ['m2', 'm3'], defaultModel: 'm2', modelUpdate: update })
  })
  const gone = { provider: 'mutante', model: 'm1', messages: [{ role: 'user', content: 'Oi' }] }
  expect(await ana.call('/chat', gone)).toEqual({ status: 409, body: { error: 'MODEL_CATALOG_STALE' } })
  await ana.call('/me/llm-ack', { id: 'mutante' })
  expect((await savedApi()).modelUpdate.unread).toBe(false)
  api.models = ['m1', 'm2']
})

test('of a huge model list, as many models are kept as the owner can save again', async () => {
  const before = api.models
  api.models = Array.from({ length: 40_000 }, (_, at) => `m${at}`).concat('x'.repeat(1000))
  await ana.call('/me/llm-save', entry('sem-fim', { models: [] }))
  api.models = before
  const { models } = (await ana.call('/me/llm-list')).body.providers[0]
  expect(models).toHaveLength(3000)
  expect((await ana.call('/me/llm-save', entry('sem-fim', { models }))).status).toBe(200)
})

test('the models stay while the list can’t be read', async () => {
  const save = () => ana.call('/me/llm-save', entry('fora-do-ar', { models: [] }))
  await save()
  api.movedTo = new URL(stranger.url).origin
  await save()
  api.movedTo = ''
  expect((await ana.call('/me/llm-list')).body.providers).toMatchObject([{ models: ['m1', 'm2'], defaultModel: 'm1' }])
})

test('whoever corrects an API whose check has failed sees that it works again, even if it has no list of models', async () => {
  const save = async () => {
    await ana.call('/me/llm-save', entry('corrigida'))
    return (await ana.call('/me/llm-list')).body.providers[0].modelsRefreshError
  }
  api.listDelayMs = 200
  for (const hasList of [true, false]) {
    Object.assign(api, { hasList, movedTo: new URL(stranger.url).origin })
    await save()
    await expect.poll(save).toBeTruthy()
    api.movedTo = ''
    expect(await save()).toBeUndefined()
  }
  Object.assign(api, { hasList: true, listDelayMs: 0 })
})

test("an API that switches to another protocol fails at once, and doesn't delay other model lists", async () => {
  const odd = createServer()
  odd.on('connection', socket =>
    socket.once('data', () =>
      socket.write('HTTP/1.1 101 Switching Protocols\r\nConnection: upgrade\r\nUpgrade: x\r\n\r\n'),
    ),
  )
  await new Promise<void>(done => odd.listen(0, '127.0.0.1', done))
  afterAll(() => odd.close())
  const baseUrl = `http://127.0.0.1:${(odd.address() as AddressInfo).port}/v1`
  await ana.call('/me/llm-save', entry('estranha', { baseUrl }))
  const answer = await ana.call('/chat', { provider: 'estranha', messages: [{ role: 'user', content: 'Oi' }] })
  expect(answer).toMatchObject({ status: 424, body: { error: expect.stringContaining('não é uma conversa') } })
  await ana.call('/me/llm-save', entry('outra'))
  await vi.waitFor(async () => {
    const [, other] = (await ana.call('/me/llm-list')).body.providers
    expect(other).toMatchObject({ id: 'outra', modelsRefreshedAt: expect.any(Number) })
  })
})

test('the choice of a model for a kind of work ends when its API is removed', async () => {
  await ana.call('/me/llm-save', entry('primeira'))
  await ana.call('/me/llm-save', entry('segunda'))
  const choice = { p: 'segunda', m: 'm1' }
  await ana.call('/me/aimodos-save', { texto: choice, estrutura: choice })
  await ana.call('/me/aimodos-save', { estrutura: { p: '', m: '' } })
  expect((await ana.call('/me/aimodos-get')).body).toEqual({ user: { texto: choice }, org: {}, platform: {} })
  const standard = async () =>
    (await ana.call('/me/features')).body.llmProviders.filter((one: { isDefault: boolean }) => one.isDefault)
  expect(await standard()).toMatchObject([{ id: 'segunda' }])
  await ana.call('/me/llm-delete', { id: 'segunda' })
  expect((await ana.call('/me/aimodos-get')).body.user).toEqual({})
  expect(await standard()).toMatchObject([{ id: 'primeira' }])
})

test('an API of the environment is there as long as any copy of the service has it', async () => {
  const outside = openOutsideFetch(true)
  const store = await openStore(join(folder, 'shared'))
  const keys = openKeyBox(folder, 'shared-keys')
  const { modelApis } = readSettings({
    MODEL_API_A: `{"baseUrl":"${api.url}"}`,
    MODEL_API_B: `{"baseUrl":"${api.url}"}`,
  })
  const start = async (lease: number, entries = modelApis) => {
    const copy = await openRegistry({ store, keys, ways: { people: outside, operator: outside }, every: 1e9, lease })
    await copy.setUp(entries)
    return copy
  }
  const first = await start(2000)
  const second = await start(2000, modelApis.slice(0, 1))
  const ids = async () => (await second.fromSetup()).map(({ id }) => id)
  expect(await ids()).toEqual(['a', 'b'])
  await first.close()
  await expect.poll(ids, { timeout: 10_000 }).toEqual(['a'])
  await second.close()
  // A single copy of the service has no others to wait for.
  const alone = await start(0, [])
  expect(await alone.fromSetup()).toEqual([])
  // Quotas and figures of the removed one may remain: nobody's own API takes its id.
  await alone.save('person:ana', modelApis[0])
  expect(await alone.owned('person:ana')).toMatchObject([{ id: expect.stringMatching(/^a-/) }])
  await alone.close()
  outside.close()
  store.close()
})

test('an API that was entered in the console comes back, switched off, after one of the environment had its id', async () => {
  const outside = openOutsideFetch(true)
  const store = await openStore(join(folder, 'replaced'))
  const keys = openKeyBox(folder, 'replaced-keys')
  const open = async (environment: Record<string, string>, lease = 0) => {
    const ways = { people: outside, operator: outside }
    const registry = await openRegistry({ store, keys, ways, every: 1e9, lease })
    await registry.setUp(readSettings(environment).modelApis)
    return registry
  }
  /** Starts the service with these variables, and returns its registry, which is closed again. */
  const startWith = async (environment: Record<string, string>) => {
    const registry = await open(environment)
    await registry.close()
    return registry
  }
  const registry = await startWith({})
  const [entered] = readSettings({ MODEL_API_NOSSA: JSON.stringify(entry('x', { label: 'Da equipe' })) }).modelApis
  await registry.save('platform', entered)
  const before = await registry.owned('platform')
  // On another host, the environment's API doesn't get the key that was entered.
  for (const { url } of [stranger, stranger, api]) {
    const { fromSetup } = await startWith({ MODEL_API_NOSSA: JSON.stringify({ baseUrl: url, models: ['m1'] }) })
    expect(await fromSetup()).toMatchObject([{ id: 'nossa', label: 'nossa', hasKey: false }])
  }
  // Another copy of the service still has the variable, but was suspended for so long that its API counted as gone.
  const suspended = await open({ MODEL_API_NOSSA: JSON.stringify({ baseUrl: api.url, models: ['m1'] }) }, 50)
  await startWith({})
  await new Promise(done => setTimeout(done, 100))
  await suspended.close()
  const { owned, keyFor } = await startWith({})
  expect(await owned('platform')).toEqual([{ ...before[0], active: false }])
  expect(await keyFor('platform', 'nossa', api.url)).toBe(KEY)
  outside.close()
  store.close()
})

test('an API key appears in no response, log line or file', async () => {
  const answers: string[] = []
  const call = async (path: string, body: object) => answers.push(JSON.stringify(await ana.call(path, body)))
  await call('/me/llm-save', entry('discreta'))
  await call('/me/llm-save', entry('discreta', { apiKey: `${KEY} com espaço` }))
  await call('/me/llm-probe', entry('discreta', { apiKey: `${KEY}x` }))
  await call('/me/llm-list', {})
  await call('/me/features', {})
  await call('/chat', { provider: 'discreta', messages: [{ role: 'user', content: 'Oi' }] })
  for (const value of [`{"apiKey":"${KEY}"`, `{"apiKey":"${KEY}","baseUrl":"nada"}`]) {
    expect(() => readSettings({ MODEL_API_X: value })).toThrow(/^MODEL_API_X(?!.*nunca)/)
  }
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map(name => join(folder, name))
    .filter(path => statSync(path).isFile())
  expect(files.some(path => readFileSync(path).includes('discreta'))).toBe(true)
  for (const hidden of [KEY, Buffer.from(KEY).toString('base64').slice(0, -4)]) {
    expect(answers.filter(text => text.includes(hidden))).toEqual([])
    expect(printed.map(words => inspect(words)).filter(text => text.includes(hidden))).toEqual([])
    expect(files.filter(path => readFileSync(path).includes(hidden))).toEqual([])
  }
})
