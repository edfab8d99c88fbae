import { expect, test } from 'vitest'
import type { ChatMessage } from '../../threads/message'
import { completedCallsText } from './completed-calls'

const card = (tool: string, fields = {}) =>
  ({
    role: 'mcp',
    servidor: 'agenda',
    tool,
    args: {},
    status: 'aprovado',
    resultado: `feito: ${tool}`,
    ...fields,
  }) as never
const broken = { role: 'ai', content: 'Falha de conexão.', failure: 'Falha de conexão.' } as ChatMessage
const whole = { role: 'ai', content: 'Marquei.' } as ChatMessage
const prompt = { role: 'user', content: 'Marque' } as ChatMessage
const file = { role: 'user', isWorkspaceContext: true, content: 'Arquivo lido' } as ChatMessage
const other = { role: 'user', content: 'E aí?' } as ChatMessage

test.each<[string, ChatMessage[], string[]]>([
  ['the same prompt is answered again', [prompt, card('marcar'), broken], ['marcar']],
  ['another prompt follows an answer that broke off', [other, card('marcar'), broken, prompt], ['marcar']],
  ['the answer before was whole', [other, card('ler'), whole, prompt, card('marcar'), broken], ['marcar']],
  ['a later prompt has calls of its own', [prompt, card('marcar'), whole, other, card('ler')], ['marcar']],
  [
    'the model has read a file meanwhile',
    [prompt, card('marcar'), whole, file, card('ler'), broken],
    ['marcar', 'ler'],
  ],
  [
    'only what ran counts',
    [
      prompt,
      card('a', { status: 'recusado' }),
      card('b', { status: 'expirado' }),
      card('c', { inactive: true }),
      broken,
    ],
    [],
  ],
])('a model learns which tools have already run: %s', (_, messages, tools) => {
  const told = completedCallsText(messages, prompt) ?? ''
  expect([...told.matchAll(/"tool":"(\w+)"/g)].map(([, tool]) => tool)).toEqual(tools)
})

test('a call without a result is described as one that may have done its work', () => {
  const cut = card('apagar', { resultado: undefined })
  expect(completedCallsText([prompt, cut, broken], prompt)).toContain('não se sabe se a ação foi feita')
})

test('a model that is asked again days later learns how old the results are', () => {
  const agenda = card('ler', { ts: new Date(2027, 0, 3, 14, 5, 9).getTime(), resultado: 'Hoje: dentista' })
  expect(completedCallsText([prompt, agenda, whole], prompt)).toContain('"quando":"2027-01-03 14:05:09"')
})
