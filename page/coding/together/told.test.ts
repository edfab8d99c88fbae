import { expect, test } from 'vitest'
import type { CodeMessage } from '../message'
import { newToolLine } from '../tool-line'
import { forColleagues } from './told'

const secret = 'SECRET'
const line = (tool: string, input: object) => {
  const call = { callID: 'c', tool, title: '', input: input as Record<string, unknown>, args: {} }
  return newToolLine(call, '/loja')
}

test.each<[string, unknown, unknown]>([
  ['a file that changes', line('edit', { filePath: '/loja/a.ts', oldText: secret }), { alvo: 'a.ts' }],
  ['a tool that failed', { ...line('read', { path: 'a.ts' }), estado: 'falhou', erro: { message: secret } }, {}],
  ['a long command', line('run_command', { command: `cat >a <<E\n${'x'.repeat(300)}${secret}` }), {}],
  [
    'a question',
    { tipo: 'permissao', pedido: { id: 'p', change: secret, given: secret, pattern: secret, title: 'Escrever' } },
    { pedido: { id: 'p', title: 'Escrever' } },
  ],
])('colleagues learn of %s what is done to what, and no file’s text', (_, message, seen) => {
  const told = forColleagues(message as CodeMessage)
  expect(told).toMatchObject(seen as object)
  expect(JSON.stringify(told)).not.toContain(secret)
})

test.each<[string, unknown]>([
  ['the host’s own words', { tipo: 'pedido', texto: secret }],
  ['what still grows', { tipo: 'fala', textID: 'a', content: secret, isStreaming: true }],
  ['what the host has done beside the agent', { tipo: 'erro', texto: secret }],
  ['what a stranger writes there', secret],
])('colleagues get nothing of %s', (_, message) => expect(forColleagues(message as CodeMessage)).toBe(null))

test('what a room or a stranger makes of a message is read without a failure', () => {
  const read = (message: unknown) => forColleagues(message as CodeMessage)
  expect(read({ tipo: 'pergunta', pedido: { id: 'q', questions: [{ question: 'Qual?' }, null] } })).toMatchObject({
    pedido: { questions: [{ question: 'Qual?', options: [] }] },
    escolhas: [[]],
  })
  expect(read({ tipo: 'permissao' })).toMatchObject({ pedido: { id: '', resources: [] } })
  expect(read({ tipo: 'ferramenta', estado: 'x', alvo: 1 })).toMatchObject({ estado: 'falhou', alvo: '' })
})
