import { expect, test, vi } from 'vitest'
import { listLocalModels, normalizarLocalUrl } from './local-server'

test.each([
  ['Ollama', { '/api/tags': { models: [{ name: 'qwen3:8b' }, { model: 'gemma3:4b' }] } }],
  [
    'Ollama, among others that can’t answer,',
    {
      '/api/tags': {
        models: [
          { name: 'embeddinggemma', details: { family: 'gemma3' }, capabilities: ['embedding'] },
          { name: 'nomic-embed-text', details: { family: 'nomic-bert' } },
          { name: 'qwen3:8b', details: { family: 'qwen3' }, capabilities: ['completion', 'tools'] },
          { name: 'gemma3:4b', details: { family: 'gemma3' } },
        ],
      },
    },
  ],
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
