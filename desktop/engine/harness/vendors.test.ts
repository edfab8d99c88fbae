import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import type { CodeProvider, EngineEvent } from '../../../common/coding'
import { type ScriptedRequest, startScriptedApi } from '../../../journeys/scripted-api'
import { startTestService } from '../../../service/models/test-service'
import { NO_SERVERS } from '../fixture'
import { newHarness } from '.'

const api = await startScriptedApi()
const { service, newPerson } = await startTestService({
  MODEL_API_NOSSA: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: api.models }),
})
const { token } = (await (await newPerson()).call('/me/device-token-create', { name: '' })).body
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'velmora-agente-')))
afterAll(() => rmSync(folder, { recursive: true, force: true }))
const files = ['um.txt', 'dois.txt', 'três.txt']
for (const name of files) writeFileSync(join(folder, name), `Aqui está ${name}`)

interface Vendor {
  thinking: CodeProvider['thinking']
  /** The streamed pieces of a reply that calls a tool to read a file, and of one with a text. */
  reads(filePath: string, id: string): object[]
  says(text: string): object[]
  /** The error if one of the model's own answers comes back incomplete; false if it is complete. */
  refuses(said: Record<string, unknown>): string | false
}

const argumentsFor = (filePath: string) => JSON.stringify({ filePath })
const name = 'read_file'
const details = (filePath: string) => [
  { type: 'reasoning.encrypted', id: filePath, index: 0, data: `assinado ${filePath}` },
]

const vendors: Record<string, Vendor> = {
  'DeepSeek with thinking': {
    thinking: 'deepseek',
    reads: (filePath, id) => [
      { role: 'assistant', content: null, reasoning_content: '' },
      // Some calls have no thoughts before them.
      ...(filePath === files[1] ? [] : [{ reasoning_content: `Leio ${filePath}.` }]),
      { tool_calls: [{ index: 0, id, type: 'function', function: { name, arguments: '' } }] },
      { tool_calls: [{ index: 0, function: { arguments: argumentsFor(filePath) } }] },
    ],
    says: text => [{ reasoning_content: 'Já li.' }, { content: text }],
    refuses: ({ reasoning_content }) =>
      reasoning_content === undefined && 'The `reasoning_content` in the thinking mode must be passed back to the API.',
  },
  'Gemini 3 in the form of OpenRouter': {
    thinking: 'none',
    reads: (filePath, id) => [
      {
        role: 'assistant',
        content: '',
        reasoning: 'Leio.',
        reasoning_details: [{ type: 'reasoning.text', index: 0, text: 'Leio.' }],
      },
      { tool_calls: [{ index: 0, id, type: 'function', function: { name, arguments: argumentsFor(filePath) } }] },
      { content: '', reasoning_details: details(filePath) },
    ],
    says: content => [{ content }],
    refuses({ tool_calls, reasoning_details }) {
      if (!tool_calls) return false
      const [call] = tool_calls as { function: { arguments: string } }[]
      const signed = JSON.stringify(details(JSON.parse(call.function.arguments).filePath)[0])
      return (
        !JSON.stringify(reasoning_details ?? '').includes(signed) &&
        'Function call is missing a thought_signature in functionCall parts.'
      )
    },
  },
  'Gemini 3 behind a gateway': {
    thinking: 'none',
    reads(filePath, id) {
      const called = { name, arguments: argumentsFor(filePath) }
      return [
        { role: 'assistant', content: '', content_blocks: [{ index: 0, delta: { thinking: 'Leio.' } }] },
        // Of two calls in one reply, only the first is signed, and both have the same index.
        { tool_calls: [{ index: 0, id, type: 'function', function: { ...called, thought_signature: filePath } }] },
        { tool_calls: [{ index: 0, id: `${id}b`, type: 'function', function: called }] },
      ]
    },
    says: content => [{ role: 'assistant', content, content_blocks: [{ index: 0, delta: { text: content } }] }],
    refuses({ tool_calls }) {
      if (!tool_calls) return false
      const [{ function: called }, ...others] = tool_calls as { function: Record<string, string> }[]
      return (
        (others.length !== 1 || JSON.parse(called.arguments).filePath !== called.thought_signature) &&
        'Function call is missing a thought_signature in functionCall parts.'
      )
    },
  },
  SGLang: {
    thinking: 'none',
    reads: (filePath, id) => [
      { role: 'assistant', content: null, reasoning_content: null, tool_calls: null },
      { tool_calls: [{ id, index: 0, type: 'function', function: { name, arguments: '' } }] },
      ...argumentsFor(filePath)
        .match(/.{1,5}/gu)!
        .map(piece => ({
          tool_calls: [{ id: null, index: 0, type: 'function', function: { name: null, arguments: piece } }],
        })),
    ],
    says: content => [{ content, reasoning_content: null }],
    refuses: () => false,
  },
}

/** Simulates a vendor's API: the model reads the file in the prompt, and answers with its text. */
const answerAs =
  ({ reads, says, refuses }: Vendor) =>
  (request: ScriptedRequest) => {
    const messages = request.body.messages as unknown as Record<string, unknown>[]
    const own = messages.filter(({ role }) => role === 'assistant')
    const complaint = own.map(refuses).find(Boolean)
    if (complaint) return request.refuse(400, { error: { message: complaint, type: 'invalid_request_error' } })
    const last = messages.at(-1)!
    const isRead = last.role === 'tool'
    const deltas = isRead ? says(`${last.content}.`) : reads(request.question, `call_${own.length}`)
    for (const delta of deltas)
      request.raw(`data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason: null }] })}\n\n`)
    request.end(isRead ? 'stop' : 'tool_calls')
  }

/** Sends one prompt for each file, and resolves to the answers and errors that the person reads. */
const runAgent = async (thinking: CodeProvider['thinking'], localUrl: string) => {
  const engine = newHarness(NO_SERVERS)
  const texts: string[] = []
  let idle = () => {}
  await engine.start({
    cwd: folder,
    localUrl,
    backendUrl: service.url,
    provedor: { id: 'nossa', label: '', models: api.models, thinking },
    deviceToken: async () => token,
    isPicked: () => true,
  })
  await engine.subscribeEvents((event: EngineEvent) => {
    if (event.type === 'session.next.text.ended') texts.push(event.data.text)
    if (event.type === 'session.error') texts.push(event.data.error.message)
    if (event.type === 'session.idle') idle()
  }, expect.unreachable)
  const { id } = (await engine.request('POST', '/api/session', {})) as { id: string }
  for (const text of files) {
    const ended = new Promise<void>(done => {
      idle = done
    })
    await engine.request('POST', `/api/session/${id}/prompt`, { prompt: { text } })
    await ended
  }
  await engine.stop()
  return texts
}

test.each(Object.entries(vendors))('the agent answers three prompts with %s', async (_, vendor) => {
  api.answer = answerAs(vendor)
  const before = api.requests.length
  const read = files.map(file => `Aqui está ${file}.`)
  expect(await runAgent(vendor.thinking, '')).toEqual(read)
  expect(await runAgent(vendor.thinking, api.url)).toEqual(read)
  // No request had to be repeated.
  expect(api.requests.length - before).toBe(12)
})
