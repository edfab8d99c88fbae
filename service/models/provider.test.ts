import * as v from 'valibot'
import { expect, test } from 'vitest'
import { ApiEntry } from './provider'

test.each([
  ['https://api.openai.com', 'chat', 'https://api.openai.com/v1/chat/completions'],
  ['https://api.mistral.ai/v1/', 'chat', 'https://api.mistral.ai/v1/chat/completions'],
  ['https://api.groq.com', 'chat', 'https://api.groq.com/openai/v1/chat/completions'],
  [
    'https://ws1.ap-southeast-1.maas.aliyuncs.com',
    'chat',
    'https://ws1.ap-southeast-1.maas.aliyuncs.com/compatible-mode/v1/chat/completions',
  ],
  [
    'https://ws1.ap-southeast-1.maas.aliyuncs.com',
    'image',
    'https://ws1.ap-southeast-1.maas.aliyuncs.com/api/v1/services/aigc/image-generation/generation',
  ],
  ['https://models.exemplo.com/inference', 'chat', 'https://models.exemplo.com/inference/chat/completions'],
  ['https://exemplo.com/minha/api', 'chat', 'https://exemplo.com/minha/api'],
])('%s is completed to the address for %s', (baseUrl, kind, full) => {
  const protocol = kind === 'image' ? 'wan-dashscope' : undefined
  expect(v.parse(ApiEntry, { id: 'x', baseUrl, kind, protocol }).baseUrl).toBe(full)
})
