import { expect, test, vi } from 'vitest'
import type { CompletionMessage, Tool } from '../../common/completions'
import { type ScriptedRequest, says, startScriptedApi } from '../../journeys/scripted-api'
import { llmCompletionsOnce } from './completions'
import type { ModelRequest } from './request'

const api = await startScriptedApi()
const request = { channel: 'local', provider: 'local', model: 'qwen', localUrl: api.url, thread: null } as ModelRequest
const tools: Tool[] = [{ type: 'function', function: { name: 'agenda' } }]
const messages: CompletionMessage[] = [{ role: 'user', content: 'Oi' }]
const signal = new AbortController().signal

test('a model’s turn is returned unchanged, and a response without a message as an empty turn', async () => {
  const message = {
    role: 'assistant',
    content: '',
    tool_calls: [{ id: 'c1', type: 'function', function: { name: 'agenda', arguments: '{}' } }],
  }
  api.answer = asked => asked.refuse(200, { choices: [{ message, finish_reason: 'tool_calls' }] })
  expect(await llmCompletionsOnce(messages, tools, request, { signal, maxTokens: 50 })).toEqual({
    message,
    finishReason: 'tool_calls',
    usage: null,
  })
  expect(api.requests.at(-1)!.body).toMatchObject({ stream: true, model: 'qwen', messages, max_tokens: 50, tools })
  api.answer = asked => asked.refuse(200, { usage: { total_tokens: 3 } })
  expect(await llmCompletionsOnce(messages, [], request, { signal })).toEqual({
    message: { role: 'assistant', content: '' },
    finishReason: '',
    usage: { total_tokens: 3 },
  })
})

test('a model without support for tools gives an error of its own, but only if it was given tools', async () => {
  const words = 'This model has no Tool support'
  const late = { status: 400, error: 'A API recusou o pedido: {texto}', values: { texto: words } }
  for (const refuse of [
    (asked: ScriptedRequest) => asked.raw(`\ndata: ${JSON.stringify(late)}\n\n`),
    (asked: ScriptedRequest) => asked.refuse(400, { error: { message: words } }),
  ]) {
    api.answer = refuse
    await expect(llmCompletionsOnce(messages, tools, request, { signal })).rejects.toMatchObject({
      code: 'AGENT_SEM_SUPORTE_TOOLS',
      message: 'Este modelo não suporta chamada de ferramentas.',
    })
  }
  await expect(llmCompletionsOnce(messages, [], request, { signal })).rejects.toThrow('This model has no Tool support')
  const ofOne = "Invalid tool 'agenda': keyword 'oneOf' is not supported"
  api.answer = asked => asked.refuse(400, { error: { message: ofOne } })
  const refusal = await llmCompletionsOnce(messages, tools, request, { signal }).catch(error => error)
  expect(refusal).toMatchObject({ status: 400, message: expect.stringContaining(ofOne) })
  expect(refusal.code).toBeUndefined()
})

test('a server that cannot stream tool calls is asked without streaming, but only for turns with tools', async () => {
  api.answer = asked =>
    asked.body.stream && asked.body.tools
      ? asked.refuse(500, { error: { code: 500, message: 'Cannot use tools with stream' } })
      : says('Olá!')(asked)
  const own = { ...request, model: 'llama' }
  for (const given of [tools, []]) {
    const { message } = await llmCompletionsOnce(messages, given, own, { signal })
    expect(message.content).toBe('Olá!')
    expect(api.requests.at(-1)!.body.stream).toBe(!given.length)
  }
})

test('the caller learns before the answer that the API refused the pictures', async () => {
  api.answer = asked => {
    asked.raw('data: {"velmora_unseen":true}\n')
    says('Não vejo nada.')(asked)
  }
  const onPicturesRefused = vi.fn()
  const { message } = await llmCompletionsOnce(messages, [], request, { signal, onPicturesRefused })
  expect([message.content, onPicturesRefused.mock.calls.length]).toEqual(['Não vejo nada.', 1])
})
