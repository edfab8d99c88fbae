import { expect, test } from 'vitest'
import { calls, type ScriptedRequest, says, startScriptedApi } from '../../journeys/scripted-api'
import { type Person, startTestService } from './test-service'

const api = await startScriptedApi()
const { service, newPerson, signIn } = await startTestService({
  MODEL_API_NOSSA: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave-da-api', models: api.models }),
})

/** Makes a device token for a person, and asks with it as a program on their machine does. */
const programOf = async (person: Pick<Person, 'call'>) => {
  const { token } = (await person.call('/me/device-token-create', { name: 'Velmora Desktop (Linux)' })).body
  const post = (path: string, body: object, bearer = token) =>
    fetch(service.url + path, {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization: `Bearer ${bearer}` },
      body: JSON.stringify(body),
    })
  return { token, post, complete: (body: object) => post('/v1/chat/completions', body) }
}

const messages = [{ role: 'user', content: 'Olá' }]
const tools = [{ type: 'function', function: { name: 'read_file', parameters: { type: 'object' } } }]

test('a device token opens the programs’ routes only, until it is revoked', async () => {
  const ana = await newPerson()
  const program = await programOf(ana)
  expect(program.token).toMatch(/^vel_.{40,}$/)
  api.answer = says('Olá, programa')
  const answer = await program.complete({ messages })
  expect((await answer.json()).choices[0].message.content).toBe('Olá, programa')
  expect((await program.post('/me/features', {})).status).toBe(401)
  expect((await program.post('/v1/chat/agent-completions', { provider: 'nossa', messages })).status).toBe(401)
  expect((await ana.post('/v1/chat/completions', { messages })).status).toBe(401)

  const { tokens } = (await ana.call('/me/device-tokens')).body
  expect(tokens).toEqual([
    { id: tokens[0].id, name: 'Velmora Desktop (Linux)', createdAt: expect.any(Number), usedAt: expect.any(Number) },
  ])
  const rui = await newPerson()
  await rui.call('/me/device-token-revoke', { id: tokens[0].id })
  expect((await program.complete({ messages })).status).toBe(200)
  await ana.call('/me/device-token-revoke', { id: tokens[0].id })
  const refused = await program.complete({ messages })
  expect([refused.status, await refused.json()]).toEqual([
    401,
    { error: { message: expect.any(String), status: 401, words: { text: expect.any(String) } } },
  ])
})

test('device tokens end when the password is changed or the account disabled', async () => {
  const [admin, rui] = [await newPerson('superadmin'), await newPerson()]
  const stolen = await programOf(rui)
  expect((await stolen.complete({ messages })).status).toBe(200)
  await (await signIn(rui)).setPassword('uma senha nova')
  expect((await stolen.complete({ messages })).status).toBe(401)

  const own = await programOf(await signIn(rui, 'uma senha nova'))
  expect((await own.complete({ messages })).status).toBe(200)
  for (const disabled of [true, false]) await admin.call('/admin/user-disable', { uid: rui.uid, disabled })
  expect((await own.complete({ messages })).status).toBe(401)
  const { call } = await signIn(rui, 'uma senha nova')
  expect((await call('/me/device-tokens')).body.tokens).toEqual([])
})

test('programs get a stream as the API sends it, with tool calls and usage', async () => {
  const program = await programOf(await newPerson())
  const usage = { prompt_tokens: 90, completion_tokens: 9, prompt_tokens_details: { cached_tokens: 64 } }
  let request!: ScriptedRequest
  api.answer = asked => {
    request = asked
    const call = { index: 0, id: 'c1', type: 'function', function: { name: 'read_file', arguments: '{"filePath":' } }
    const rest = { index: 0, function: { arguments: '"a.ts"}' } }
    for (const record of [
      { choices: [{ index: 0, delta: { role: 'assistant', reasoning_content: 'Leio.' } }] },
      { choices: [{ index: 0, delta: { tool_calls: [{ ...call, extra_content: { sign: 'x' } }] } }] },
      { choices: [{ index: 0, delta: { tool_calls: [rest] } }] },
      { choices: [], usage },
    ])
      asked.raw(`data: ${JSON.stringify(record)}\n\n`)
    asked.end('tool_calls')
  }
  const asked = {
    model: 'modelo-b',
    messages,
    tools,
    tool_choice: 'auto',
    reasoning_effort: 'medium',
    max_tokens: 8192,
  }
  const text = await (await program.complete({ ...asked, stream: true })).text()
  const records = text.split('\n\n').filter(line => line.startsWith('data: {'))
  expect(records.map(line => JSON.parse(line.slice(6)))).toEqual([
    { choices: [{ index: 0, delta: { role: 'assistant', reasoning_content: 'Leio.' } }] },
    { choices: [{ index: 0, delta: { tool_calls: [expect.objectContaining({ extra_content: { sign: 'x' } })] } }] },
    { choices: [{ index: 0, delta: { tool_calls: [{ index: 0, function: { arguments: '"a.ts"}' } }] } }] },
    { choices: [], usage },
    { choices: [{ index: 0, delta: {}, finish_reason: 'tool_calls' }] },
  ])
  expect(text.endsWith('data: [DONE]\n\n')).toBe(true)
  expect(request.body).toEqual({ ...asked, stream: true, stream_options: { include_usage: true } })
  expect(request.headers.authorization).toBe('Bearer chave-da-api')
})

test('a field that an API refuses for its odd value is still sent with other values', async () => {
  const program = await programOf(await newPerson())
  const efforts: unknown[] = []
  api.answer = asked => {
    const { reasoning_effort } = asked.body as { reasoning_effort?: string }
    if (reasoning_effort === 'xyz') return asked.refuse(400, { error: { message: 'Invalid reasoning_effort' } })
    efforts.push(reasoning_effort)
    says('Olá')(asked)
  }
  for (const reasoning_effort of ['xyz', 'low', 'xyz', 'medium']) {
    expect((await program.complete({ messages, reasoning_effort })).status).toBe(200)
  }
  expect(efforts).toEqual([undefined, 'low', undefined, 'medium'])
})

test('no error of an API looks like a revoked token, and only those that may soon pass make programs retry', async () => {
  const ana = await newPerson()
  const program = await programOf(ana)
  const refusal = async (body: object = {}) => {
    const answer = await program.complete({ messages, ...body })
    return [answer.status, (await answer.json()).error.message]
  }
  api.answer = asked => asked.refuse(401, { error: { message: 'Incorrect API key' } })
  expect(await refusal()).toEqual([424, expect.stringContaining('recusou a chave')])
  // Programs retry after a 503, but not after a 402.
  for (const [apiStatus, status, message, words] of [
    [429, 503, 'Slow down', 'Espere um pouco'],
    [529, 503, 'Overloaded', 'problemas agora'],
    [429, 402, 'Try again in 12m0s.', 'em 12 minutos'],
    [429, 402, 'You exceeded your quota', 'sem saldo'],
  ] as const) {
    api.answer = asked => asked.refuse(apiStatus, { error: { message } })
    expect(await refusal()).toEqual([status, expect.stringContaining(words)])
  }
  await service.backend.access.setPersonal(ana.uid, {
    grants: { nossa: { enabled: true, dailyMessages: 1, dailyTokens: 0, dailyImages: 0 } },
  })
  const stream = async (messages: object[]) => {
    const answer = await program.complete({ messages, stream: true })
    await answer.text()
    return answer.status
  }
  api.answer = calls(['read_file', {}])
  expect(await stream(messages)).toBe(200)
  expect(await refusal()).toEqual([402, expect.stringContaining('limite diário')])
  // A request with a tool's result is a step of the same prompt, until the model calls no more tools.
  const step = [...messages, { role: 'assistant', content: '' }, { role: 'tool', tool_call_id: 'c', content: '1' }]
  expect(await stream(step)).toBe(200)
  // A step of a question that was never asked counts as a prompt.
  const fresh = step.map(one => (one.role === 'user' ? { ...one, content: 'Outra pergunta' } : one))
  expect(await stream(fresh)).toBe(402)
  api.answer = says('Olá')
  expect([await stream(step), await stream(step)]).toEqual([200, 402])
  // Searches are steps too, and so limited.
  const searches: number[] = []
  while (searches.at(-1) !== 402 && searches.length < 50)
    searches.push((await program.post('/v1/search', { query: 'preço do café' })).status)
  expect(searches.slice(-2)).toEqual([200, 402])
  await service.backend.access.setPersonal(ana.uid, { features: { code: false, busca: false } })
  expect(await refusal()).toEqual([403, expect.stringContaining('agentes de código')])
  expect((await program.post('/v1/search', { query: 'preço do café' })).status).toBe(403)
})

test('tools and other fields of a request count as tokens, even if the API reports none', async () => {
  const ana = await newPerson()
  const program = await programOf(ana)
  await service.backend.access.setPersonal(ana.uid, {
    grants: { nossa: { enabled: true, dailyMessages: 0, dailyTokens: 5000, dailyImages: 0 } },
  })
  api.answer = says('Olá')
  const long = 'palavra '.repeat(1000)
  const called = { role: 'assistant', content: '', tool_calls: [{ id: 'c', function: { arguments: long } }] }
  for (const body of [
    { messages, tools: [{ type: 'function', function: { name: 'a', description: long } }] },
    { messages, response_format: { description: long } },
    { messages: [called, ...messages] },
  ])
    expect((await program.complete(body)).status).toBe(200)
  expect((await program.complete({ messages })).status).toBe(402)
})

test('coding agents use the standard API if there is none for them, and the demonstration model makes the calls that a prompt lists', async () => {
  const codersOf = async (person: Person) =>
    (await person.call('/me/features')).body.llmProviders.filter(({ kind }: { kind: string }) => kind === 'code')
  const ana = await newPerson()
  expect(await codersOf(ana)).toMatchObject([{ id: 'standard-code', label: 'nossa', models: api.models }])
  await service.backend.access.setPersonal(ana.uid, { features: { code: false } })
  expect(await codersOf(ana)).toEqual([])

  const fresh = await startTestService()
  const rui = await fresh.newPerson()
  expect(await codersOf(rui)).toMatchObject([{ models: ['velmora-demo'] }])
  const { token } = (await rui.call('/me/device-token-create', { name: '' })).body
  const script = 'Faça isto:\n1. read_file {"filePath":"a.ts"}\n2. `read_file` {"filePath":"b.ts"}'
  const history: object[] = [{ role: 'user', content: script }]
  const next = async () => {
    const answer = await fetch(`${fresh.service.url}/v1/chat/completions`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
      body: JSON.stringify({ model: 'velmora-demo', messages: history, tools }),
    })
    const { message } = (await answer.json()).choices[0]
    const call = message.tool_calls?.[0]
    history.push(message, { role: 'tool', tool_call_id: call?.id, content: 'O texto do arquivo' })
    return call?.function.arguments ?? message.content
  }
  expect([await next(), await next(), await next()]).toEqual([
    '{"filePath":"a.ts"}',
    '{"filePath":"b.ts"}',
    expect.stringContaining('O texto do arquivo'),
  ])
})
