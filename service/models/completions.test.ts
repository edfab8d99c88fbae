import { expect, test } from 'vitest'
import { delay } from '../../common/delay'
import { startScriptedApi } from '../../journeys/scripted-api'
import { readStreamedTurn, startTestService } from './test-service'

const api = await startScriptedApi()
const { newPerson } = await startTestService({
  MODEL_SILENCE_SECONDS: '1',
  MODEL_API_AGENTE: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: api.models }),
})
const ana = await newPerson()

const called = {
  role: 'assistant',
  content: null,
  reasoning_content: 'Preciso da agenda.',
  tool_calls: [{ id: 'c1', type: 'function', function: { name: 'agenda', arguments: '{"dia":3}' } }],
}
const ask = {
  provider: 'agente',
  tools: [{ type: 'function', function: { name: 'agenda', parameters: { type: 'object' } } }],
  messages: [
    { role: 'user', content: 'O que tenho hoje?' },
    called,
    { role: 'tool', tool_call_id: 'c1', content: '[]' },
  ],
}

test('tool calls arrive complete, and go back to the model unchanged', async () => {
  api.answer = asked => {
    // Some models call tools only without reasoning, and say so.
    if (asked.body.reasoning_effort !== 'none') {
      return asked.refuse(400, { error: { message: "Function tools need reasoning_effort 'none'" } })
    }
    asked.refuse(200, { choices: [{ message: called, finish_reason: 'tool_calls' }], usage: { total_tokens: 9 } })
  }
  expect(await readStreamedTurn(await ana.post('/v1/chat/agent-completions', ask))).toEqual({
    choices: [{ message: { ...called, content: '' }, finish_reason: 'tool_calls' }],
    usage: { total_tokens: 9 },
  })
  expect(api.requests.at(-1)!.body).toMatchObject({ stream: true, tools: ask.tools, messages: ask.messages })
})

test('a model may write for longer than it may be silent, and a silent one times out', async () => {
  api.answer = async asked => {
    for (const word of ['Um, ', 'dois, ', 'três.']) {
      asked.say(word)
      await delay(500)
    }
    asked.end()
  }
  const turn = await readStreamedTurn(await ana.post('/v1/chat/agent-completions', ask))
  expect(turn!.choices![0].message!.content).toBe('Um, dois, três.')
  api.answer = () => {}
  expect(await ana.call('/v1/chat/agent-completions', ask)).toMatchObject({
    status: 424,
    body: { error: expect.stringContaining('demorou demais') },
  })
})

test('an API that reports no tokens works too', async () => {
  api.answer = asked => asked.refuse(200, { choices: [{ message: called, finish_reason: 'tool_calls' }] })
  expect((await readStreamedTurn(await ana.post('/v1/chat/agent-completions', ask)))?.choices).toHaveLength(1)
})

test.each([
  [404, 'No endpoints found that support tool use', 400],
  [400, 'modelo-b does not support tools', 400],
  [400, 'Function calling is not enabled for this model', 400],
  [400, "Unsupported parameter: 'tools' is not supported with this model.", 400],
  [404, 'No endpoints found that support tool use. Try disabling "agenda".', 400],
  [400, "Invalid tool 'agenda': keyword 'oneOf' is not supported", 424],
  [400, "tools[0].function.parameters: 'oneOf' is not supported", 424],
  [400, "Invalid schema for function 'tools__ler': 'allOf' is not supported.", 424],
  [400, "Messages with role 'tool' must follow a message with 'tool_calls'", 424],
])('a model that can’t call tools is told apart from other errors (%i: %s)', async (status, message, answered) => {
  api.answer = asked => asked.refuse(status, { error: { message } })
  expect(await ana.call('/v1/chat/agent-completions', { ...ask, model: 'modelo-b' })).toMatchObject({
    status: answered,
    body: { error: expect.stringContaining('tool') },
  })
})

test('a request with too many values is refused before it is parsed', async () => {
  const turns = (many: number) => ({ ...ask, messages: Array.from({ length: many }, () => 0) })
  expect((await ana.call('/v1/chat/agent-completions', turns(100))).status).toBe(400)
  expect((await ana.call('/v1/chat/agent-completions', turns(300_000))).status).toBe(413)
})
