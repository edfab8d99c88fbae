import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, expect, test } from 'vitest'
import { says, startScriptedApi } from '../../journeys/scripted-api'
import { startTestService } from '../models/test-service'
import { openStore } from '../store'
import { openAccess, type RequestKind } from '.'
import { type AccessLayers, effectiveRights } from './rights'

const full = { enabled: true, dailyMessages: 0, dailyTokens: 0, dailyImages: 0 }
const off = { grants: { a: { ...full, enabled: false } }, features: { busca: false } }
const on = { grants: { a: full }, features: { busca: true } }
const messages = (dailyMessages: number) => ({ grants: { a: { ...full, dailyMessages } }, features: {} })
const open = { own: { grants: {}, features: {} }, standard: {} }

test.each<[string, Partial<AccessLayers>, { busca: boolean; messages: number | null }]>([
  ['nothing set', {}, { busca: true, messages: 0 }],
  ['the platform’s standard says no', { standard: { busca: false } }, { busca: false, messages: 0 }],
  [
    'the role says yes where the standard says no',
    { standard: { busca: false }, role: on },
    { busca: true, messages: 0 },
  ],
  ['the role says no', { role: off }, { busca: false, messages: null }],
  ['the person says yes where the role says no', { role: off, own: on }, { busca: true, messages: 0 }],
  ['the person says no', { role: on, own: off }, { busca: false, messages: null }],
  ['the organisation says no to everybody', { own: on, role: on, ceiling: off }, { busca: false, messages: null }],
  ['the organisation’s yes opens nothing', { own: off, ceiling: on }, { busca: false, messages: null }],
  ['the person’s quota goes before the role’s', { own: messages(9), role: messages(3) }, { busca: true, messages: 9 }],
  ['the ceiling is lower', { own: messages(90), ceiling: messages(50) }, { busca: true, messages: 50 }],
  ['unlimited under a ceiling', { own: messages(0), ceiling: messages(50) }, { busca: true, messages: 50 }],
  ['an unlimited ceiling', { own: messages(9), ceiling: messages(0) }, { busca: true, messages: 9 }],
])('what somebody may use: %s', (_, layers, expected) => {
  const { features, quota, mayUse } = effectiveRights({ ...open, ...layers })
  const { dailyMessages } = quota('a')
  const rights = { busca: features.busca, messages: mayUse({ id: 'a', kind: 'chat' }) ? dailyMessages : null }
  expect(rights).toEqual(expected)
  expect(features.task && mayUse({ id: 'b', kind: 'chat' })).toBe(true)
})

test('somebody without the right to pictures can use no image API', () => {
  const { mayUse } = effectiveRights({
    ...open,
    role: { grants: { image: { ...full, enabled: false } }, features: {} },
  })
  expect([mayUse({ id: 'a', kind: 'image' }), mayUse({ id: 'a', kind: 'chat' })]).toEqual([false, true])
})

const api = await startScriptedApi()
const { service, newPerson } = await startTestService({
  MODEL_API_NOSSA: JSON.stringify({ baseUrl: `${api.url}/v1`, models: api.models, label: 'Nossa' }),
})
const { access } = service.backend
const question = { provider: 'nossa', stream: true, messages: [{ role: 'user', content: 'Oi, tudo bem?' }] }
const usedBy = async (uid: string) => {
  await access.usage.flush()
  const sql = 'select api, messages, tokens, images from usage where uid = ?'
  const { rows } = await service.backend.store.execute({ sql, args: [uid] })
  return Object.fromEntries(rows.map(({ api, ...used }) => [api, used]))
}

test('200 streams at once are counted one by one, with the tokens that the API reports', async () => {
  api.answer = asked => {
    asked.say('Olá')
    setTimeout(() => {
      asked.raw('data: {"choices":[],"usage":{"prompt_tokens":30,"completion_tokens":7,"total_tokens":37}}\n\n')
      asked.end()
    }, 100)
  }
  const people = await Promise.all([newPerson(), newPerson()])
  const ask = async (_: unknown, at: number) => (await people[at % 2].post('/chat', question)).text()
  await Promise.all(Array.from({ length: 200 }, ask))
  for (const { uid } of people) {
    expect(await usedBy(uid)).toEqual({ nossa: { messages: 100, tokens: 3700, images: 0 } })
  }
})

test('simultaneous requests get no more messages than the day has left, and a failed answer costs nothing', async () => {
  const person = await newPerson()
  await access.setPersonal(person.uid, { grants: { nossa: { ...full, dailyMessages: 3 } } })
  api.answer = asked => asked.refuse(503, {})
  expect((await person.call('/chat', question)).status).toBe(424)
  api.answer = says('Olá')
  const answers = await Promise.all(Array.from({ length: 4 }, () => person.post('/chat', question)))
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 200, 200, 429])
  const refused = await answers.find(({ status }) => status === 429)!.json()
  expect(refused).toMatchObject({
    error: 'Você chegou ao limite diário de mensagens com {api} ({n}). Ele recomeça em {horas} h.',
    values: { n: 3, api: 'Nossa' },
  })
  // A plan, which isn't streamed, counts as a message too.
  expect((await person.call('/chat', { ...question, stream: false })).status).toBe(429)
  expect((await usedBy(person.uid)).nossa.messages).toBe(3)
})

test('ten requests at once get no more tokens than the same ones in a row', async () => {
  const person = await newPerson()
  await access.setPersonal(person.uid, { grants: { nossa: { ...full, dailyTokens: 2000 } } })
  api.answer = asked => setTimeout(() => says('Olá')(asked), 500)
  const answered = async () => {
    const answers = await Promise.all(Array.from({ length: 10 }, () => person.post('/chat', question)))
    await Promise.all(answers.map(answer => answer.text()))
    return answers.filter(({ ok }) => ok).length
  }
  expect([await answered(), await answered()]).toEqual([2, 2])
})

test('a stopped answer still counts', async () => {
  const person = await newPerson()
  const page = new AbortController()
  api.answer = ({ say }) => say('Era uma vez')
  const answer = await person.post('/chat', question, { signal: page.signal })
  await answer.body!.getReader().read()
  page.abort()
  await expect.poll(async () => (await usedBy(person.uid)).nossa).toMatchObject({ messages: 1, tokens: 7 })
})

test.each<[string, object, string, string]>([
  ['the day’s messages', { most: 1 }, 'prompt', 'Você chegou ao limite diário de mensagens (1). Ele recomeça em 6 h.'],
  [
    'an API’s tokens',
    { dailyTokens: 5 },
    'step',
    'Você chegou ao limite diário de tokens com A (5). Ele recomeça em 6 h.',
  ],
  ['pictures', { dailyImages: 1 }, 'picture', 'Você chegou ao limite diário de imagens (1). Ele recomeça em 6 h.'],
])(
  'a refusal names the limit and when it ends, and the next day requests are allowed again: %s',
  async (_, { most, ...grant }: { most?: number }, kind, text) => {
    const store = await openStore(newFolder())
    let now = Date.UTC(2030, 0, 1, 18, 30)
    const { countRequest, setPersonal, setDailyMessages, close } = await openAccess(store, () => now)
    const ana = { uid: 'ana', role: 'member' as const, orgId: null }
    const ask = () => countRequest(ana, { id: 'a', label: 'A' }, kind as 'prompt')
    await setPersonal('ana', { grants: { a: { ...full, ...grant }, image: { ...full, ...grant } } })
    if (most) await setDailyMessages(most)
    const expense = await ask()
    expense.setTokens(5)
    await expect(ask()).rejects.toThrow(text)
    now += 6 * 3_600_000
    expense.setTokens(5)
    await ask()
    await close()
    store.close()
  },
)

test.each([
  ['step', 24],
  ['aside', 8],
  ['summary', 2],
] as const)('a limited number of further requests is free with each prompt: %s', async (kind, free) => {
  const person = { uid: kind, role: 'member' as const, orgId: null }
  const ask = (kind: RequestKind) => access.countRequest(person, { id: 'a', label: 'A' }, kind)
  await ask('prompt')
  for (let n = 0; n < 50; n++) (await ask(kind)).refund()
  for (let n = 0; n < free; n++) await ask(kind)
  expect((await usedBy(kind)).a.messages).toBe(1)
  const oneMore = await ask(kind)
  expect((await usedBy(kind)).a.messages).toBe(2)
  oneMore.refund()
})

test('prompts to one API make no steps free at another, and asides use up no limited messages', async () => {
  const person = { uid: 'poucas', role: 'member' as const, orgId: null }
  await access.setPersonal('poucas', { grants: { pouca: { ...full, dailyMessages: 5 } } })
  const ask = (kind: RequestKind, id = 'pouca') => access.countRequest(person, { id, label: id }, kind)
  for (let n = 0; n < 30; n++) await ask('prompt', 'propria')
  for (let n = 0; n < 12; n++) await ask('step')
  expect((await usedBy('poucas')).pouca.messages).toBe(0)
  await ask('step')
  expect((await usedBy('poucas')).pouca.messages).toBe(1)
  await ask('summary')
  await ask('summary')
  const later = 'Os próximos vêm com a próxima mensagem.'
  await expect(ask('summary')).rejects.toThrow(later)
  expect((await usedBy('poucas')).pouca.messages).toBe(1)
  // Each prompt still gets its title, however many summaries came before.
  await ask('prompt')
  await ask('aside')
  // A summary doesn't use up limited tokens either.
  await access.setPersonal('poucas', { grants: { outra: { ...full, dailyTokens: 1_000_000 } } })
  await ask('summary', 'outra')
  await expect(ask('summary', 'outra')).rejects.toThrow(later)
})

test('several agents with the same question each have free steps until they have answered', async () => {
  const person = { uid: 'tres', role: 'member' as const, orgId: null }
  const ask = (kind: RequestKind) => access.countRequest(person, { id: 'a', label: 'A' }, kind, 0, 'Continue')
  const messages = async () => (await usedBy('tres')).a.messages
  for (let n = 0; n < 2; n++) await ask('prompt')
  const failed = await ask('prompt')
  failed.refund()
  await access.endQuestion(person, 'Continue')
  await ask('step')
  expect(await messages()).toBe(2)
  await access.endQuestion(person, 'Continue')
  await ask('step')
  expect(await messages()).toBe(3)
})

const newFolder = () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-'))
  afterAll(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

test('after a kill, every request that was let through is still counted', async () => {
  const folder = newFolder()
  const program = `
    const { runnerImport } = await import('vite')
    const load = async file => (await runnerImport('${import.meta.dirname}/' + file, { configFile: false })).module
    const [{ openAccess }, { openStore }] = [await load('index.ts'), await load('../store.ts')]
    const { countRequest } = await openAccess(await openStore('${folder}'))
    for (let n = 1; ; n++) {
      await countRequest({ uid: 'ana', role: 'member', orgId: null }, { id: 'a', label: '' }, 'prompt')
      console.log(n)
    }`
  const child = spawn(process.execPath, ['--input-type=module', '-e', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let output = ''
  child.stdout.on('data', lines => {
    output += lines
  })
  while (output.split('\n').length < 20) await wait(20)
  child.kill('SIGKILL')
  await once(child, 'close')
  const store = await openStore(folder)
  const [{ messages }] = (await store.execute('select messages from usage')).rows
  store.close()
  expect(messages).toBeGreaterThanOrEqual(output.split('\n').length - 1)
})
