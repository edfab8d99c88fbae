import { randomBytes } from 'node:crypto'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeEach, expect, test } from 'vitest'
import { paint } from './image-demonstration'
import { startTestService } from './test-service'

interface ApiRequest {
  path: string
  key?: string
  // biome-ignore lint/suspicious/noExplicitAny: what the service sends is what the tests are about
  body: any
}
/** What the outside APIs say to each request: a status with a record, or the bytes of a picture. */
type Answer = [status: number, body: object] | Buffer

let answer: (asked: ApiRequest) => Answer | Promise<Answer>
let requests: ApiRequest[] = []
beforeEach(() => {
  requests = []
})

const server = createServer(async (request, response) => {
  const chunks: Buffer[] = []
  for await (const chunk of request) chunks.push(chunk)
  const text = Buffer.concat(chunks).toString()
  const received = { path: request.url!, key: request.headers.authorization, body: text ? JSON.parse(text) : null }
  if (received.path === '/v1/models') return response.end('{}')
  requests.push(received)
  const result = await answer(received)
  if (result instanceof Buffer) return response.end(result)
  response.writeHead(result[0]).end(JSON.stringify(result[1]))
})
await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
afterAll(() => server.close())

const api = (fields: object) => JSON.stringify({ kind: 'image', apiKey: 'chave-1', models: ['pintor-1'], ...fields })
const { service, newPerson } = await startTestService({
  MODEL_API_ABERTA: api({ baseUrl: `${url}/v1` }),
  MODEL_API_WAN: api({ baseUrl: url, protocol: 'wan-dashscope' }),
  MODEL_API_TEXTO: api({ baseUrl: `${url}/v1`, kind: 'chat' }),
})
const ana = await newPerson()
const picture = await paint('gato', [64, 64])

const fetchPicture = async (address: string) => {
  const response = await fetch(service.url + address)
  return {
    status: response.status,
    type: response.headers.get('content-type'),
    bytes: Buffer.from(await response.arrayBuffer()),
  }
}

test('a picture that comes as base64 is shown to anybody with its address, for a day', async () => {
  const large = Buffer.concat([picture, randomBytes(2_500_000)])
  const lines = large.toString('base64').replace(/.{76}/g, '$&\r\n')
  answer = () => [200, { data: [{ b64_json: lines }] }]
  const { status, body } = await ana.call('/image', { prompt: ' Um gato ', size: '1920*1080' })
  expect(status).toBe(200)
  expect(requests).toEqual([
    {
      path: '/v1/images/generations',
      key: 'Bearer chave-1',
      body: { model: 'pintor-1', prompt: 'Um gato', size: '1920x1088' },
    },
  ])
  const { status: shown, type, bytes } = await fetchPicture(body.imageUrl)
  expect([shown, type, bytes.equals(large)]).toEqual([200, 'image/png', true])
  expect(await fetchPicture(`${body.imageUrl}x`)).toMatchObject({ status: 404 })

  // A day later.
  await service.backend.store.execute('update pictures set made_at = made_at - 24 * 3600 * 1000')
  expect(await fetchPicture(body.imageUrl)).toMatchObject({ status: 404 })
  answer = () => [200, { data: [{ b64_json: picture.toString('base64') }] }]
  expect(await fetchPicture((await ana.call('/image', { prompt: 'Um gato' })).body.imageUrl)).toMatchObject({
    bytes: picture,
  })
  const { rows } = await service.backend.store.execute('select count(*) as left from picture_parts')
  expect(rows).toEqual([{ left: 0 }])
})

test.each([
  ['1024x1536', "Invalid value: '960x1696'. Supported values are: '1024x1024', '1024x1536', '1536x1024', and 'auto'."],
  ['1024x1792', "Invalid value: '960x1696'. Supported values are: '1024x1024', '1024x1792', and '1792x1024'."],
  ['1024x1536', 'Not one of the allowed values.'],
])('an API that knows few sizes gets the one of the closest shape: %s', async (known, message) => {
  answer = ({ body }) => {
    if (!body) return picture
    if (body.size === known) return [200, { data: [{ url: `${url}/quadro` }] }]
    return [400, { error: { message, type: 'invalid_request_error', param: 'size', code: 'invalid_value' } }]
  }
  const { body } = await ana.call('/image', { prompt: 'Um gato', size: '960*1696', provider: 'aberta' })
  expect(await fetchPicture(body.imageUrl)).toMatchObject({ bytes: picture })
})

test('an API that works with tasks is asked until the picture is there, which is copied at once', async () => {
  const states = ['PENDING', 'RUNNING', 'SUCCEEDED', 'CANCELED', 'UNKNOWN']
  answer = ({ path, body }) => {
    if (path === '/quadro?assinatura=1') return picture
    if (body) return [200, { output: { task_id: 'abc-1', task_status: 'PENDING' } }]
    const content = [{ type: 'image', image: `${url}/quadro?assinatura=1` }]
    return [200, { output: { task_status: states.shift(), choices: [{ message: { content } }] } }]
  }
  const { body: task } = await ana.call('/image', { prompt: 'Um gato', size: '1280*1280', provider: 'wan' })
  expect(task).toEqual({ task_id: 'abc-1', provider: 'wan' })
  expect(requests[0]).toMatchObject({
    path: '/api/v1/services/aigc/image-generation/generation',
    body: {
      input: { messages: [{ role: 'user', content: [{ text: 'Um gato' }] }] },
      parameters: { size: '1280*1280' },
    },
  })
  const answers = []
  while (states.length) answers.push((await ana.call('/image-status', task)).body)
  expect(answers.map(({ status }) => status)).toEqual(['RUNNING', 'RUNNING', 'SUCCEEDED', 'FAILED', 'FAILED'])
  expect(await fetchPicture(answers[2].imageUrl)).toMatchObject({ bytes: picture })
  expect(requests[1]).toMatchObject({ path: '/api/v1/tasks/abc-1', key: 'Bearer chave-1' })
  // The picture is fetched without the key, since its address is public.
  expect(requests.find(({ path }) => path.startsWith('/quadro'))!.key).toBeUndefined()
})

test('a picture that failed doesn’t count towards the daily limit, and is refunded only once', async () => {
  const person = await newPerson()
  const image = { enabled: true, dailyMessages: 0, dailyTokens: 0, dailyImages: 1 }
  await service.backend.access.setPersonal(person.uid, { grants: { image } })
  const ask = async () => (await person.call('/image', { prompt: 'Um gato', provider: 'wan' })).status
  answer = ({ body }) => [200, { output: { task_id: 'abc-2', task_status: body ? 'PENDING' : 'FAILED' } }]
  expect(await ask()).toBe(200)
  expect(await ask()).toBe(429)
  // A person's own API can't have the picture of another one refunded.
  const own = { id: 'minha', baseUrl: url, protocol: 'wan-dashscope', kind: 'image', models: ['pintor-1'] }
  expect((await person.call('/me/llm-save', own)).status).toBe(200)
  expect((await person.call('/image-status', { task_id: 'abc-2', provider: 'minha' })).body.status).toBe('FAILED')
  expect(await ask()).toBe(429)
  await person.call('/image-status', { task_id: 'abc-2', provider: 'wan' })
  answer = () => [500, {}]
  expect(await ask()).toBe(424)
  answer = () => [200, { output: { task_id: 'abc-3', task_status: 'PENDING' } }]
  expect([await ask(), await ask()]).toEqual([200, 429])
})

test('a picture that takes long is finished without its request, unless that is stopped before', async () => {
  const person = await newPerson()
  const image = { enabled: true, dailyMessages: 0, dailyTokens: 0, dailyImages: 2 }
  await service.backend.access.setPersonal(person.uid, { grants: { image } })
  const order = { prompt: 'Um gato', provider: 'aberta' }
  let finish = (_: Answer) => {}
  answer = () => new Promise(done => (finish = done))
  const { body: task } = await person.call('/image', order)
  expect(task).toEqual({ task_id: expect.any(String), provider: 'aberta' })
  const state = person.call('/image-status', task)
  finish([200, { data: [{ b64_json: picture.toString('base64') }] }])
  const { body } = await state
  expect(await fetchPicture(body.imageUrl)).toMatchObject({ bytes: picture })
  expect((await ana.call('/image-status', task)).body).toEqual(body)
  expect(requests).toHaveLength(1)

  // A failed one is refunded, and says why.
  const { body: refused } = await person.call('/image', order)
  expect((await person.call('/image', order)).status).toBe(429)
  finish([400, { error: { message: 'Rejected by the safety system' } }])
  const { body: end } = await person.call('/image-status', refused)
  expect(end).toMatchObject({ status: 'FAILED', refused: { values: { texto: 'Rejected by the safety system' } } })

  const stop = new AbortController()
  const hungUp = new Promise(done => server.once('request', request => request.socket.once('close', done)))
  const stopped = person.post('/image', order, { signal: stop.signal }).catch(() => 'stopped')
  await expect.poll(() => requests).toHaveLength(3)
  stop.abort()
  expect(await stopped).toBe('stopped')
  await hungUp
})

test.each<[string, RegExp, Answer, object]>([
  ['a refused key', /recusou a chave/, [401, {}], {}],
  ['a forbidden prompt', /safety/, [400, { error: { message: 'Rejected by the safety system' } }], {}],
  ['a page in place of a picture', /não é uma imagem/, [200, { data: [{ b64_json: btoa('<html>') }] }], {}],
  ['an error that is far too long', /dados demais/, [400, { error: 'size 640x480 '.repeat(30_000) }], {}],
  ['a picture address outside of the web', /não é uma imagem/, [200, { data: [{ url: 'file:///etc/passwd' }] }], {}],
  ['an API for conversations', /MODEL_CATALOG_STALE/, [200, {}], { provider: 'texto' }],
  ['a size beyond the limit', /não entendeu/, [200, {}], { size: '99999*99999' }],
])('%s leads to an error', async (_, words, apiAnswer, fields) => {
  answer = () => apiAnswer
  const { status, body } = await ana.call('/image', { prompt: 'Um gato', provider: 'aberta', ...fields })
  expect(status).toBeGreaterThanOrEqual(400)
  expect(body.error).toMatch(words)
})

test('without any API, the demonstration model paints a picture made from the prompt', async () => {
  const { service, newPerson } = await startTestService()
  const person = await newPerson()
  const look = async (prompt: string) => {
    const { body } = await person.call('/image', { prompt, size: '960*1696' })
    return Buffer.from(await (await fetch(service.url + body.imageUrl)).arrayBuffer())
  }
  const cat = await look('Um gato na lua')
  expect([cat.readUInt32BE(16), cat.readUInt32BE(20)]).toEqual([960, 1696])
  expect(await look('Um gato na lua')).toEqual(cat)
  expect(await look('Um carro no mar')).not.toEqual(cat)
})
