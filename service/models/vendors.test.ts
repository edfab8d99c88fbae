import { expect, test } from 'vitest'
import { calls, type ScriptedRequest, says, startScriptedApi } from '../../journeys/scripted-api'
import { readStreamedTurn, startTestService } from './test-service'

const api = await startScriptedApi(['modelo-a', 'modelo-b', 'modelo-c'])
const apiSetup = { baseUrl: `${api.url}/v1`, models: api.models, apiKey: 'chave' }
const { newPerson } = await startTestService({
  MODEL_API_COMUM: JSON.stringify(apiSetup),
  MODEL_API_QWEN: JSON.stringify({ ...apiSetup, thinking: 'qwen' }),
  MODEL_API_GRATUITA: JSON.stringify(apiSetup),
})
const ana = await newPerson()

const messages = [
  { role: 'system', content: 'Seja breve.' },
  { role: 'user', content: 'Oi' },
]
const read = async (answer: Response) => {
  const records = (await answer.text()).split('\n').filter(line => line.startsWith('data: {'))
  return records.map(line => JSON.parse(line.slice(6)))
}
const words = (records: { choices?: { delta: { content?: string } }[] }[]) =>
  records.map(({ choices }) => choices?.[0].delta.content ?? '').join('')
const refuse = (asked: ScriptedRequest, message: string, status = 400) => asked.refuse(status, { error: { message } })

test.each<[why: string, model: string, complaint: (asked: ScriptedRequest) => string | false]>([
  [
    'streams only for verified accounts',
    'modelo-a',
    ({ body }) => !!body.stream && 'Your organization must be verified to stream this model.',
  ],
  [
    'takes no system messages',
    'modelo-b',
    ({ body }) =>
      body.messages.some(({ role }) => role === 'system') &&
      'Developer instruction is not enabled for models/gemma-3-27b-it',
  ],
  [
    'has no setting for the depth of thinking',
    'modelo-c',
    ({ body }) => !!body.reasoning_effort && `think value "${body.reasoning_effort}" is not supported for this model`,
  ],
])('a thread is answered even by a model that %s', async (_, model, complaint) => {
  api.answer = asked => {
    const why = complaint(asked)
    // Google puts its errors into a list.
    if (why) asked.refuse(400, [{ error: { code: 400, message: why, status: 'INVALID_ARGUMENT' } }])
    else says('Olá!')(asked)
  }
  const prompt = { provider: 'comum', model, stream: true, tracker: true, effort: 'low', messages }
  expect(words(await read(await ana.post('/chat', prompt)))).toBe('Olá!')
})

test('a field whose removal didn’t solve an error is still sent in later requests', async () => {
  api.answer = asked => {
    const isOdd = asked.body.messages.some(({ role }, at, all) => role === all[at + 1]?.role)
    if (isOdd) refuse(asked, 'Invalid request: conversation roles must alternate')
    else says('Olá!')(asked)
  }
  const question = { role: 'user', content: 'Oi' }
  for (const messages of [[question, question], [question]]) {
    await read(await ana.post('/chat', { provider: 'qwen', stream: true, tracker: true, messages }))
    expect(api.requests.at(-1)!.body.enable_thinking).toBe(true)
  }
})

test.each([
  [400, 'This model does not support image input'],
  [404, 'No endpoints found that support image input'],
  [400, 'Invalid content type. image_url is only supported by certain models.'],
  [422, 'Failed to deserialize the JSON body: messages[1]: unknown variant `image_url`, expected `text`'],
  [
    400,
    "'messages.1' : for 'role:user' the following must be satisfied[('messages.1.content' : value must be a string)]",
  ],
  [500, 'image input is not supported - hint: you may need to provide the mmproj'],
  [500, 'messages[1].content must be a string'],
])('a question whose picture is refused (%i: %s) is answered without it', async (status, complaint) => {
  api.answer = asked => {
    const isSeen = JSON.stringify(asked.body.messages).includes('data:image/png;base64,BAD')
    // Some APIs number their errors, so that no two are the same.
    if (isSeen) refuse(asked, `${complaint} (request ${api.requests.length})`, status)
    else says('Olá!')(asked)
  }
  const partsWith = (picture: string) => [
    { type: 'text', text: 'Que cor?' },
    { type: 'image_url', image_url: { url: `data:image/png;base64,${picture}` } },
  ]
  const ask = async (picture: string) => {
    const question = { role: 'user', content: partsWith(picture) }
    const prompt = { provider: 'qwen', stream: true, tracker: true, messages: [messages[0], question] }
    return read(await ana.post('/chat', prompt))
  }
  const records = await ask('BAD=')
  expect(records[0]).toEqual({ velmora_unseen: true })
  expect(words(records)).toBe('Olá!')
  expect(api.requests.at(-1)!.body).toMatchObject({
    enable_thinking: true,
    messages: [messages[0], { role: 'user', content: expect.stringMatching(/^Que cor\?\n\n\[Você não vê/) }],
  })
  // An agent's answer says so too.
  const turn = { provider: 'qwen', messages: [{ role: 'user', content: partsWith('BAD=') }] }
  expect((await read(await ana.post('/v1/chat/agent-completions', turn)))[0]).toEqual({ velmora_unseen: true })
  // The next picture may be one that the API takes.
  const before = api.requests.length
  expect(words(await ask('GOOD'))).toBe('Olá!')
  expect(api.requests.length - before).toBe(1)
})

test('a model that only answers as a stream can call tools too', async () => {
  api.answer = asked =>
    asked.body.stream
      ? calls(['agenda', { dia: 3 }])(asked)
      : refuse(asked, 'parameter.enable_thinking must be set to false for non-streaming calls')
  const tools = [{ type: 'function', function: { name: 'agenda' } }]
  const turn = await readStreamedTurn(
    await ana.post('/v1/chat/agent-completions', { provider: 'qwen', tools, messages }),
  )
  expect(turn!.choices![0]).toMatchObject({
    finish_reason: 'tool_calls',
    message: { role: 'assistant', tool_calls: [{ function: { name: 'agenda', arguments: '{"dia":3}' } }] },
  })
})

test('max_tokens is left out for an API that counts it as a part of the request', async () => {
  api.answer = asked =>
    asked.body.max_tokens ? refuse(asked, 'Request too large: Limit 8000, Requested 8100', 413) : says('Olá!')(asked)
  const turn = await readStreamedTurn(
    await ana.post('/v1/chat/agent-completions', { provider: 'comum', max_tokens: 8000, messages }),
  )
  expect(turn!.choices![0].message!.content).toBe('Olá!')
})

test('a conversation can go on with a model that requires the thoughts of earlier answers', async () => {
  api.answer = asked =>
    asked.body.messages.some(one => one.role === 'assistant' && !('reasoning_content' in one))
      ? refuse(asked, 'The `reasoning_content` in the thinking mode must be passed back to the API.')
      : says('Às dez.')(asked)
  const before = api.requests.length
  const conversation = [...messages, { role: 'assistant', content: 'Olá!' }, { role: 'user', content: 'Quando?' }]
  for (let time = 0; time < 2; time++) {
    const turn = await readStreamedTurn(
      await ana.post('/v1/chat/agent-completions', { provider: 'comum', messages: conversation }),
    )
    expect(turn!.choices![0].message!.content).toBe('Às dez.')
  }
  expect(api.requests.length - before).toBe(3)
})

test('a refusal by the model itself is its answer, which ends even if the API keeps the connection open', async () => {
  api.answer = asked =>
    asked.raw('data: {"choices":[{"delta":{"content":null,"refusal":"Não posso."}}]}\n\ndata: [DONE]\n\n')
  const began = Date.now()
  const answer = await ana.post('/chat', { provider: 'comum', stream: true, messages })
  expect(words(await read(answer))).toBe('Não posso.')
  expect(Date.now() - began).toBeLessThan(10_000)
  await api.requests.at(-1)!.hungUp
})

test('a prompt waits until the API’s limit per minute allows it, while background requests are refused', async () => {
  const quota =
    'You exceeded your current quota, please check your plan and billing details. For more information on this error, head to: https://ai.google.dev/gemini-api/docs/rate-limits. * Quota exceeded for metric: generativelanguage.googleapis.com/generate_content_free_tier_requests, limit: 5, model: gemini-2.5-pro. Please retry in 0.352s.'
  let refusals = 2
  api.answer = asked => {
    if (refusals-- > 0) refuse(asked, quota, 429)
    else says('Olá!')(asked)
  }
  const prompt = { provider: 'gratuita', stream: true, messages }
  const records = await read(await ana.post('/chat', prompt))
  // Each wait is longer, although the API announces a short one.
  expect(records.slice(0, 2)).toEqual([{ velmora_rest: 1 }, { velmora_rest: 2 }])
  expect(words(records)).toBe('Olá!')

  const before = api.requests.length
  const aside = { job: 'sentence', asked: 'Oi', reply: 'Olá!' }
  const refusal = await ana.call('/chat/aside', { provider: 'gratuita', language: 'pt', today: '2026-12-31', aside })
  expect(refusal).toMatchObject({ status: 429, body: { after: expect.any(Number) } })
  expect(refusal.body.after).toBeGreaterThan(30)
  expect(api.requests.length).toBe(before)
  expect(words(await read(await ana.post('/chat', prompt)))).toBe('Olá!')
})

test('an API that starts after the service is found once somebody wants a model', async () => {
  const late = await startScriptedApi()
  await late.close()
  const { newPerson } = await startTestService({ MODEL_API_TARDIA: JSON.stringify({ baseUrl: `${late.url}/v1` }) })
  const rui = await newPerson()
  await late.open()
  const models = async () => (await rui.call('/me/features')).body.llmProviders[0]?.models
  await expect.poll(models, { timeout: 10_000 }).toEqual(late.models)
  expect((await rui.call('/chat', { provider: 'tardia', messages })).status).toBe(200)
})
