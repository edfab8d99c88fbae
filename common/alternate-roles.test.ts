import { expect, test } from 'vitest'
import { alternateRoles, withoutSystemMessages } from './alternate-roles'
import type { ModelMessage } from './chat'
import type { CompletionMessage } from './completions'

test('rearranges a conversation for models that want turns in strict order', () => {
  const picture = { type: 'image_url' as const, image_url: { url: 'data:' } }
  const messages: ModelMessage[] = [
    { role: 'system', content: 'Seja breve.' },
    { role: 'assistant', content: 'Oi!' },
    { role: 'user', content: 'Um' },
    { role: 'user', content: 'Dois' },
    { role: 'assistant', content: 'Sim.' },
    { role: 'user', content: [{ type: 'text', text: 'E isto?' }, picture] },
    { role: 'system', content: 'Hoje é quinta.' },
  ]
  const systemText = 'Seja breve.\n\nVocê já disse nesta conversa:\n\nOi!'
  const lastTurns = [
    { role: 'assistant', content: 'Sim.' },
    { role: 'user', content: [{ type: 'text', text: 'E isto?' }, picture, { type: 'text', text: 'Hoje é quinta.' }] },
  ]
  expect(alternateRoles(messages)).toEqual([
    { role: 'system', content: systemText },
    { role: 'user', content: 'Um\n\nDois' },
    ...lastTurns,
  ])
  expect(withoutSystemMessages(messages)).toEqual([
    { role: 'user', content: `${systemText}\n\nUm\n\nDois` },
    ...lastTurns,
  ])
  expect(alternateRoles(alternateRoles(messages))).toEqual(alternateRoles(messages))
})

test('puts no message between the results of tools and the answer', () => {
  const call = { role: 'assistant' as const, content: '', tool_calls: [{ id: 'a' }] }
  const result = { role: 'tool' as const, content: '42', tool_call_id: 'a' }
  const messages: CompletionMessage[] = [
    { role: 'user', name: 'ana', content: 'Some' },
    call,
    result,
    { role: 'system', content: 'Responda agora.' },
  ]
  expect(alternateRoles(messages)).toEqual([
    { role: 'user', name: 'ana', content: 'Some\n\nResponda agora.' },
    call,
    result,
  ])
})
