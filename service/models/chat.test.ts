import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, expect, test, vi } from 'vitest'
import { type ScriptedRequest, says, startScriptedApi } from '../../journeys/scripted-api'
import { startTestService } from './test-service'

const KEY = 'sk-chave-do-teste-0123456789'
const api = await startScriptedApi()
const setup = (more: object = {}) =>
  JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: KEY, models: api.models, ...more })
/** An API that ends its stream without a last record. */
const hasty = createServer((_, response) => {
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  response.write('data: {"choices":[{"delta":{"content":"Metade da "}}]}\n\n')
  setTimeout(() => response.end(), 30)
})
await new Promise<void>(done => hasty.listen(0, '127.0.0.1', done))
afterAll(() => hasty.close())

const { newPerson } = await startTestService({
  MODEL_SILENCE_SECONDS: '1.5',
  MODEL_API_COMUM: setup(),
  MODEL_API_SEEK: setup({ thinking: 'deepseek' }),
  MODEL_API_QWEN: setup({ thinking: 'qwen', nativeSearch: true }),
  MODEL_API_APRESSADA: setup({ baseUrl: `http://127.0.0.1:${(hasty.address() as AddressInfo).port}/v1` }),
  MODEL_API_AUSENTE: setup({ baseUrl: 'http://127.0.0.1:1/v1' }),
})
const ana = await newPerson()

const ask = {
  stream: true,
  provider: 'comum',
  model: 'modelo-a',
  temperature: 0.7,
  effort: 'low',
  tracker: true,
  search: true,
  threadId: 1,
  messages: [
    { role: 'system', content: 'Seja breve.' },
    { role: 'user', content: 'Olá' },
    { role: 'system', content: 'Responda em português.' },
  ],
}

const deltas = (text: string) =>
  text
    .split('\n')
    .filter(line => line.startsWith('data: {'))
    .map(line => JSON.parse(line.slice(6)).choices[0].delta)

test('a stream arrives piece by piece in the form that the page reads', async () => {
  let request!: ScriptedRequest
  api.answer = asked => {
    request = asked
    asked.think('Penso… ')
    asked.raw(': keep-alive\n\ndata:{"choices":[{"delta":{"reasoning":"mais"}}]}\r\n\r\ndata: {"choices":[{"del')
    setTimeout(() => asked.raw('ta":{"content":"Olá, "}}]}\n\n'), 20)
  }
  const answer = await ana.post('/chat', ask)
  expect(answer.status).toBe(200)
  const reader = answer.body!.pipeThrough(new TextDecoderStream()).getReader()
  let text = ''
  const readMore = async () => {
    const { value, done } = await reader.read()
    text += value ?? ''
    return !done
  }
  while (!text.includes('Olá')) await readMore()
  request.say('Ana 👋')
  while (!text.includes('👋')) await readMore()
  request.end()
  while (await readMore());
  expect(deltas(text)).toEqual([
    { reasoning_content: 'Penso… ' },
    { reasoning_content: 'mais' },
    { content: 'Olá, ' },
    { content: 'Ana 👋' },
  ])
  expect(text.endsWith('\ndata: [DONE]\n')).toBe(true)
  expect(request.headers.authorization).toBe(`Bearer ${KEY}`)
})

test('the stream is kept alive while a model thinks, and a late error still arrives', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  let request: ScriptedRequest | undefined
  api.answer = asked => {
    request = asked
  }
  const asking = ana.post('/chat', ask)
  await vi.waitUntil(() => request)
  vi.advanceTimersByTime(10_000)
  const answer = await asking
  vi.useRealTimers()
  expect(answer.status).toBe(200)
  request!.refuse(429, {})
  expect(await answer.text()).toMatch(/^\n+data: \{"error":"Esta API recebeu pedidos demais/)
})

test('whoever replaces the key of an API at its rate limit doesn’t wait for the old key’s limit to pass', async () => {
  const save = (apiKey: string) => ana.call('/me/llm-save', { ...JSON.parse(setup()), id: 'minha', apiKey })
  const answerWith = async (signal?: AbortSignal) =>
    (await ana.post('/chat', { ...ask, provider: 'minha' }, { signal })).text()
  const stop = new AbortController()
  await save('sk-gratis')
  api.answer = asked => {
    asked.refuse(429, {}, { 'retry-after': '3' })
    setTimeout(() => stop.abort(), 100)
  }
  await expect(answerWith(stop.signal)).rejects.toThrow()
  await save('sk-paga')
  api.answer = says('Olá')
  expect(await answerWith()).not.toContain('velmora_rest')
})

test('the depth of thinking is sent in the fields of each vendor', async () => {
  api.answer = says('ok')
  const sent = async (changes: object) => {
    await (await ana.post('/chat', { ...ask, ...changes })).text()
    const { messages, stream, stream_options, model, temperature, ...fields } = api.requests.at(-1)!.body
    expect({ messages, stream, stream_options, model, temperature }).toEqual({
      messages: ask.messages,
      stream: true,
      stream_options: { include_usage: true },
      model: 'modelo-a',
      temperature: 0.7,
    })
    return fields
  }
  expect(await sent({})).toEqual({ reasoning_effort: 'low' })
  expect(await sent({ tracker: false })).toEqual({})
  expect(await sent({ provider: 'seek' })).toEqual({ thinking: { type: 'enabled' }, reasoning_effort: 'low' })
  expect(await sent({ provider: 'seek', tracker: false })).toEqual({ thinking: { type: 'disabled' } })
  expect(await sent({ provider: 'qwen' })).toEqual({
    enable_thinking: true,
    thinking_budget: 2000,
    enable_search: true,
  })
  expect(await sent({ provider: 'qwen', tracker: false, search: false })).toEqual({ enable_thinking: false })
})

test('what a model refuses in a request is left out on a second try, and in later requests', async () => {
  api.answer = asked => {
    const { messages, temperature } = asked.body
    if (temperature) return asked.refuse(400, { error: { message: "Unsupported value: 'temperature'" } })
    if (messages.at(-1)!.role === 'system') return asked.refuse(400, { message: 'Expected last role User' })
    return says('Pronto')(asked)
  }
  const before = api.requests.length
  for (let time = 0; time < 2; time++) {
    const text = await (await ana.post('/chat', { ...ask, model: 'modelo-b' })).text()
    expect(deltas(text)).toEqual([{ content: 'Pronto' }])
  }
  expect(api.requests.length - before).toBe(4)
  expect(api.requests.at(-1)!.body.messages).toEqual([
    { role: 'system', content: 'Seja breve.' },
    { role: 'user', content: 'Olá\n\nResponda em português.' },
  ])
})

test.each([
  ['modelo-a', 400, 'System role not supported', 'user,assistant,user'],
  [
    'modelo-b',
    500,
    'Conversation roles must alternate user/assistant/user/assistant/...',
    'system,user,assistant,user',
  ],
])('%s gets the messages in the order of roles that it takes', async (model, status, complaint, order) => {
  api.answer = asked =>
    asked.body.messages.map(({ role }) => role).join() === order
      ? says('Pronto')(asked)
      : asked.refuse(status, { object: 'error', message: complaint })
  const messages = ['system', 'assistant', 'user', 'user', 'assistant', 'user', 'system'].map(role => ({
    role,
    content: role,
  }))
  // A new temperature: what the service learnt in other tests counts only for requests with the same settings.
  const text = await (await ana.post('/chat', { ...ask, model, temperature: 0.3, messages })).text()
  expect(deltas(text)).toEqual([{ content: 'Pronto' }])
})

test('half an emoji, left where a long text was cut, is replaced before it reaches an API', async () => {
  api.answer = says('ok')
  const content = 'Fim \ud83d\ud83d 👋 \\ud83d \\\\ud83d \\\ud83d'
  await (await ana.post('/chat', { ...ask, messages: [{ role: 'user', content }] })).text()
  expect(api.requests.at(-1)!.question).toBe('Fim \ufffd\ufffd 👋 \\ud83d \\\\ud83d \\\ufffd')
})

test('a model that can’t search the web answers without a search', async () => {
  api.answer = asked =>
    asked.body.enable_search
      ? asked.refuse(400, { error: { message: 'This model does not support enable_search.' } })
      : says('Pronto')(asked)
  const text = await (await ana.post('/chat', { ...ask, provider: 'qwen', model: 'modelo-b' })).text()
  expect(deltas(text)).toEqual([{ content: 'Pronto' }])
})

test('a question with a picture is answered in one piece if no stream is asked for', async () => {
  api.answer = says('Um gato.')
  const content = [
    { type: 'text', text: 'O que é isto?' },
    { type: 'image_url', image_url: { url: `data:image/png;base64,${'A'.repeat(3_000_000)}` } },
  ]
  const { body } = await ana.call('/chat', { provider: 'comum', messages: [{ role: 'user', content }] })
  expect(body.choices[0].message.content).toBe('Um gato.')
  expect(api.requests.at(-1)!.body).toMatchObject({ model: 'modelo-a', stream: false, messages: [{ content }] })
})

test('when the page disconnects, the request to the API is aborted', async () => {
  for (const speaksFirst of [true, false]) {
    const page = new AbortController()
    const asked = new Promise<ScriptedRequest>(done => {
      api.answer = one => {
        if (speaksFirst) one.say('Era uma vez')
        done(one)
      }
    })
    const answer = ana.post('/chat', ask, { signal: page.signal }).catch(() => {})
    const { hungUp } = await asked
    if (speaksFirst) await answer
    page.abort()
    await hungUp
  }
})

const DONE = 'data: [DONE]\n'
const ending = (reason: string) => `data: {"choices":[{"delta":{},"finish_reason":"${reason}"}]}\n${DONE}`

test.each<[string, string, string | RegExp, (asked: ScriptedRequest) => void]>([
  [
    'the connection breaks',
    'comum',
    /{"error":"A resposta da API parou no meio.","after":0}/,
    asked => asked.breakOff(),
  ],
  [
    'the API reports a fault in the stream',
    'comum',
    /{"error":"A API recusou o pedido: {texto}","values":{"texto":"overloaded"}}/,
    asked => asked.raw('data: {"error":{"message":"overloaded"}}\n\n'),
  ],
  [
    'its last words come together with the fault',
    'comum',
    /^data: {"choices":\[{"delta":{"content":"resposta"}}\]}\ndata: {"error":.*"overloaded"}}\n$/,
    asked => {
      asked.raw('data: {"choices":[{"delta":{"content":"resposta"}}]}\n\ndata: {"error":"overloaded"}\n\n')
      asked.end()
    },
  ],
  ['the API falls silent', 'comum', /{"error":"A API demorou demais/, () => {}],
  ['the API just ends', 'apressada', DONE, () => {}],
  [
    'the model reached its longest answer',
    'comum',
    ending('length'),
    asked => {
      asked.raw('data: {"choices":[{"delta":{"content":""},"finish_reason":"model_length"}]}\n\n')
      asked.breakOff()
    },
  ],
  [
    'a filter of the API ended it',
    'comum',
    ending('content_filter'),
    asked => {
      asked.raw('data: {"choices":[{"delta":{},"finish_reason":"content_filter"}]}\n\n')
      asked.end()
    },
  ],
])('the page keeps a partial answer, and learns how it ended, when %s', async (_, provider, end, finish) => {
  api.answer = asked => {
    asked.say('Metade da ')
    setTimeout(() => finish(asked), 30)
  }
  const text = await (await ana.post('/chat', { ...ask, provider })).text()
  const first = 'data: {"choices":[{"delta":{"content":"Metade da "}}]}\n'
  expect(text.slice(0, first.length)).toBe(first)
  expect(text.slice(first.length)).toEqual(typeof end === 'string' ? end : expect.stringMatching(end))
})

test('works with a vendor that has one depth of thinking, thoughts within the content, and errors as objects', async () => {
  api.answer = asked => {
    const { reasoning_effort, temperature } = asked.body as unknown as Record<string, unknown>
    const refuse = (loc: string, msg: string) =>
      asked.refuse(422, {
        object: 'error',
        message: { detail: [{ type: 'enum', loc: ['body', loc], msg, input: 'x' }] },
      })
    if (temperature === 2) return refuse('seed', 'Extra inputs are not permitted')
    if (reasoning_effort !== 'high') return refuse('reasoning_effort', "Input should be 'high' or 'none'")
    const content = [
      { type: 'thinking', thinking: [{ type: 'text', text: 'Penso.' }] },
      { type: 'text', text: 'Logo.' },
    ]
    asked.raw(`data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`)
    asked.end()
  }
  const text = await (await ana.post('/chat', { ...ask, effort: 'medium' })).text()
  expect(deltas(text)).toEqual([{ reasoning_content: 'Penso.' }, { content: 'Logo.' }])
  expect(await ana.call('/chat', { ...ask, temperature: 2 })).toMatchObject({
    status: 400,
    body: { error: 'A API recusou o pedido: body.seed: Extra inputs are not permitted' },
  })
})

test.each<[string, number, RegExp, (asked: ScriptedRequest) => void]>([
  ['a refused key', 424, /recusou a chave/, asked => asked.refuse(401, { error: { message: `Bad key ${KEY}` } })],
  [
    'a forbidden question',
    400,
    /flagged/,
    asked => asked.refuse(403, { error: { message: 'Your input was flagged' } }),
  ],
  ['no money left', 429, /saldo/, asked => asked.refuse(402, { error: { message: 'Insufficient Balance' } })],
  ['a used up quota', 429, /saldo/, asked => asked.refuse(429, { error: { message: 'You exceeded your quota' } })],
  ['too many requests', 429, /Espere/, asked => asked.refuse(429, { error: { message: 'Slow down' } })],
  ['too many requests for 95 seconds', 429, /em 95 segundos/, asked => asked.refuse(429, {}, { 'retry-after': '95' })],
  [
    'too many requests until a given time',
    429,
    /em 5 minutos/,
    asked => asked.refuse(429, {}, { 'retry-after': new Date(Date.now() + 290_000).toUTCString() }),
  ],
  [
    'too many requests in one minute, with an offer of more',
    429,
    /em 98 segundos/,
    asked => asked.refuse(429, { error: { message: 'Please try again in 97.5s. Need more? https://x.com/billing' } }),
  ],
  [
    'an unknown model',
    424,
    /não conhece este modelo/,
    asked => asked.refuse(404, { error: { message: 'The model does not exist' } }),
  ],
  ['a request too long', 400, /32000 tokens/, asked => asked.refuse(400, `{"error":"Max 32000 tokens ${KEY}"}`)],
  [
    'a request too large for one minute',
    400,
    /too large/,
    asked => asked.refuse(429, { error: { message: 'Request too large: Limit 1, Requested 2' } }),
  ],
  ['a fault of the API', 424, /problemas agora \(503\)/, asked => asked.refuse(503, '<html>Busy</html>')],
  [
    'an error in an answer with status 200',
    400,
    /overloaded/,
    asked =>
      asked.body.stream
        ? asked.raw('data: {"error":{"message":"overloaded"}}\n\n')
        : asked.refuse(200, { error: { message: 'overloaded' } }),
  ],
  ['a web page', 424, /não é uma conversa/, asked => asked.refuse(200, '<html>Welcome</html>')],
  [
    'an answer with too many values',
    424,
    /não é uma conversa/,
    asked => asked.refuse(200, { choices: [{ message: { content: 'Olá' } }], x: Array(200_000).fill(0) }),
  ],
  ['silence', 424, /demorou demais/, () => {}],
  ['a cut connection', 424, /conectar|parou/, asked => asked.breakOff()],
])('%s leads to an error that helps people', async (_, status, words, answer) => {
  api.answer = answer
  for (const stream of [true, false]) {
    const refusal = await ana.call('/chat', { ...ask, stream })
    expect(refusal).toMatchObject({ status, body: { error: expect.stringMatching(words) } })
    expect(refusal.body.error).not.toContain(KEY)
  }
})

test('a request to an API that is unreachable, missing or removed is refused', async () => {
  expect(await ana.call('/chat', { ...ask, provider: 'ausente' })).toMatchObject({
    status: 424,
    body: { error: expect.stringContaining('ECONNREFUSED') },
  })
  expect(await ana.call('/chat', { ...ask, provider: '' })).toMatchObject({ status: 400 })
  const stale = { status: 409, body: { error: 'MODEL_CATALOG_STALE' } }
  expect(await ana.call('/chat', { ...ask, provider: 'removida' })).toEqual(stale)
  // The demonstration model is only there while there is no real API.
  expect(await ana.call('/chat', { ...ask, provider: 'demonstration' })).toEqual(stale)
})
