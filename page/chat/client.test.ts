import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { state } from '../kernel/state'
import { localChannel } from '../models/settings'
import { newMessage } from '../threads/message'
import { type Thread, wholeThread } from '../threads/thread'
import { callLocalLLM, callLocalLLMStream, runSideJob, stopRequests } from './client'
import type { ModelRequest } from './request'

const { edition, settings } = vi.hoisted(() => ({ edition: { backend: '' }, settings: {} }))
vi.mock('../account/settings', () => ({ settings, edition }))

/** All requests to the server, which is both the service and the local model server. */
let received: { path?: string; body: Record<string, unknown> }[] = []
const server = createServer(async (request, response) => {
  if (request.method === 'GET') return response.end('{"models":[{"name":"modelo-a"},{"name":"teimoso"}]}')
  const chunks: Buffer[] = []
  for await (const chunk of request) chunks.push(chunk)
  const body = JSON.parse(Buffer.concat(chunks).toString())
  received.push({ path: request.url, body })
  if (body.model === 'mudo') return
  if (body.model === 'teimoso' && 'temperature' in body) {
    return response.writeHead(400).end('{"error":{"message":"Unsupported parameter: temperature","type":"x"}}')
  }
  if (!body.stream || body.model === 'teimoso') return response.end('{"choices":[{"message":{"content":"inteira"}}]}')
  response.write('data: {"choices":[{"delta":{"content":"aos poucos"}}]}\n')
  if (body.model !== 'lento') response.end('data: [DONE]\n')
})
beforeAll(async () => {
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  edition.backend = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const LOCAL_LLM_URL = edition.backend
  Object.assign(state, { orgPromptExtra: '', currentUser: null, featuresEpoch: 1, LOCAL_LLM_URL })
})
beforeEach(() => {
  received = []
})
afterAll(() => void server.close())

const request = (thread: Partial<Thread>, fields: Partial<ModelRequest> = {}): ModelRequest => ({
  thread: wholeThread({ id: 7, messages: [newMessage({ role: 'user', content: 'Oi' })], ...thread }),
  channel: 'cloud',
  provider: 'nuvem',
  model: 'modelo-a',
  mode: 'codigo',
  temperature: 0.2,
  effort: 'low',
  tracker: true,
  search: true,
  localUrl: edition.backend,
  epoch: 1,
  ...fields,
})
const question = [{ role: 'user' as const, content: 'Oi' }]
const newListener = (signal = new AbortController().signal) => ({ signal, onChunk: vi.fn(), onReasoning: vi.fn() })
const local = { channel: 'local', provider: 'local' } as const

test('without a connection to the service, the person reads that, and not that their account has no AI', async () => {
  const ask = () => callLocalLLM(question, request({ kind: 'sync' }, { ...local, localUrl: '' }))
  Object.assign(settings, { hosted: { apiKey: 'a', databaseURL: 'b' } })
  state.providersRegistroCarregado = false
  await expect(ask()).rejects.toThrow('Falha de conexão. Verifique sua internet.')
  state.providersRegistroCarregado = true
  await expect(ask()).rejects.toThrow('Sua conta não tem nenhuma IA para usar agora.')
  Object.assign(settings, { hosted: undefined })
})

test('the service and a local server each get the fields that they know', async () => {
  await callLocalLLMStream(question, request({ bornId: 3 }), newListener())
  await callLocalLLM(question, request({ bornId: 3 }, { temperature: undefined }))
  await callLocalLLMStream(question, request({ kind: 'cofre' }, local), newListener())
  expect(await callLocalLLM(question, request({}, { ...local, tracker: false }))).toBe('inteira')
  const sent = received.map(({ path, body: { messages, ...fields } }) => [path, fields])
  expect(sent).toEqual([
    [
      '/chat',
      {
        stream: true,
        provider: 'nuvem',
        model: 'modelo-a',
        temperature: 0.2,
        effort: 'low',
        tracker: true,
        search: true,
        threadId: 3,
      },
    ],
    ['/chat', { stream: false, provider: 'nuvem', model: 'modelo-a', effort: 'low' }],
    ['/v1/chat/completions', { model: 'modelo-a', stream: true, enable_thinking: true, temperature: 0.2 }],
    ['/v1/chat/completions', { model: 'modelo-a', stream: false, temperature: 0.2 }],
  ])
})

test('a local server whose address was saved without a test is asked for a model that it has', async () => {
  await callLocalLLM(question, request({ kind: 'cofre' }, { ...local, model: localChannel().model }))
  expect(received[0].body.model).toBe('modelo-a')
})

test('a local server that refuses a field is asked again without it, and may answer without streaming', async () => {
  const onChunk = vi.fn()
  const rejecting = request({ kind: 'cofre' }, { ...local, model: 'teimoso' })
  expect(await callLocalLLMStream(question, rejecting, { ...newListener(), onChunk })).toMatchObject({
    text: 'inteira',
  })
  expect(received.map(({ body }) => body.temperature)).toEqual([0.2, undefined])
  expect(onChunk).toHaveBeenCalledWith('inteira')
})

test('for background work, the service writes the prompt, or the page for a local server', async () => {
  const aside = { job: 'sentence', asked: 'Oi', reply: 'Olá' } as const
  await runSideJob(aside, request({}))
  expect(await runSideJob(aside, request({ kind: 'cofre' }, local))).toBe('inteira')
  await expect(runSideJob(aside, request({ kind: 'cofre' }))).rejects.toThrow('Modo Cofre')
  expect(received.map(({ path }) => path)).toEqual(['/chat/aside', '/v1/chat/completions'])
  expect(received[0].body).toMatchObject({ aside, language: 'pt', today: expect.stringMatching(/^\d{4}-\d\d-\d\d$/) })
  expect(JSON.stringify(received[1].body.messages)).toContain('Pedido do usuário: Oi')

  // With pictures in the thread, background work uses the API with vision, as the thread's prompts do.
  const seeing = { id: 'v', provider: 'olhos', name: 'V', model: 've', models: ['ve'], vision: true }
  state.localSettings.providers = [seeing as (typeof state.localSettings.providers)[0]]
  await runSideJob(aside, request({ messages: [newMessage({ role: 'user', imageRefs: ['foto'] })] }))
  expect(received.at(-1)!.body).toMatchObject({ provider: 'olhos', model: 've' })
})

test('a thread that became private after the request was fixed is not sent to the cloud', async () => {
  const fixed = request({ kind: 'sync' })
  const [whole, streamed] = [callLocalLLM(question, fixed), callLocalLLMStream(question, fixed, newListener())]
  fixed.thread!.kind = 'cofre'
  await expect(whole).rejects.toThrow('Modo Cofre')
  await expect(streamed).rejects.toThrow('Modo Cofre')
  expect(received).toEqual([])
})

test('a request is not sent after another account has signed in', async () => {
  await expect(callLocalLLM(question, request({}, { epoch: 0 }))).rejects.toThrow('Another account')
  expect(received).toEqual([])
})

test('without a local server the person is told where to set it up, or what to check', async () => {
  for (const kind of ['cofre', 'sync'] as const) {
    await expect(callLocalLLM(question, request({ kind }, { ...local, localUrl: '' }))).rejects.toThrow(
      'Servidor local não configurado. Defina o endereço em Configurações → Servidor local.',
    )
  }
  const off = 'http://127.0.0.1:1'
  for (const [protocol, vendor, message] of [
    ['http:', 'Apple Computer, Inc.', `Não foi possível conectar ao servidor local (${off}).`],
    ['https:', 'Google Inc.', `Não foi possível conectar ao servidor local (${off}).`],
    ['https:', 'Apple Computer, Inc.', 'só no Chrome, no Edge e no Firefox'],
  ]) {
    vi.stubGlobal('location', { protocol })
    vi.stubGlobal('navigator', { vendor })
    await expect(callLocalLLM(question, request({}, { ...local, localUrl: off }))).rejects.toThrow(message)
  }
  vi.unstubAllGlobals()
})

test('a stopped reply keeps the text that has arrived, and signing out ends it with an error', async () => {
  const slow = request({}, { model: 'lento' })
  const stop = new AbortController()
  const stopped = callLocalLLMStream(question, slow, { signal: stop.signal, onChunk: () => stop.abort() })
  expect(await stopped).toMatchObject({ text: 'aos poucos' })
  const loggedOut = callLocalLLMStream(question, slow, { ...newListener(), onChunk: () => stopRequests() })
  await expect(loggedOut).rejects.toMatchObject({ name: 'AbortError' })
})

test('a dead connection ends a reply after a timeout, with an error that depends on whether any text came', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const before = received.length
  const mute = callLocalLLMStream(question, request({}, { model: 'mudo' }), newListener())
  const offline = expect(mute).rejects.toThrow('Falha de conexão. Verifique sua internet.')
  await vi.waitUntil(() => received.length > before)
  vi.advanceTimersByTime(45_000)
  await offline

  const listener = newListener()
  const lost = callLocalLLMStream(question, request({}, { model: 'lento' }), listener)
  const cutOff = expect(lost).rejects.toThrow('A resposta foi cortada no meio')
  await vi.waitUntil(() => listener.onChunk.mock.calls.length)
  vi.advanceTimersByTime(45_000)
  await cutOff
  vi.useRealTimers()
})
