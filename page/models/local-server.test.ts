import { expect, test, vi } from 'vitest'
import { listLocalModels, normalizarLocalUrl } from './local-server'

test.each([
  ['Ollama', { '/api/tags': { models: [{ name: 'qwen3:8b' }, { model: 'gemma3:4b' }] } }],
  ['llama.cpp', { '/v1/models': { data: [{ id: 'qwen3:8b', name: 'Qwen 3' }, { id: 'gemma3:4b' }] } }],
  // LM Studio answers every path with status 200.
  [
    'LM Studio',
    { '/api/tags': { error: 'Unexpected' }, '/v1/models': { data: [{ id: 'qwen3:8b' }, { id: 'gemma3:4b' }] } },
  ],
])('the models of %s are found', async (_, answers: Record<string, unknown>) => {
  vi.stubGlobal('fetch', async (address: string) => {
    const answer = answers[address.slice('http://casa:1234'.length)]
    return answer ? Response.json(answer) : new Response('{}', { status: 404 })
  })
  const url = normalizarLocalUrl(' casa:1234/v1/ ')
  expect(await listLocalModels(url, AbortSignal.timeout(1000))).toEqual(['qwen3:8b', 'gemma3:4b'])
})
