import { expect, test } from 'vitest'
import type { EngineEvent, EngineMessage, EngineSession, TrajectoryEntry } from '../../common/coding'
import { saidIn } from './error'
import { addMissed } from './history'
import type { CodeMessage } from './message'
import { newToolLine } from './tool-line'

/** A turn as its engine has it: texts, and commands in front of which stands a "$". */
const engineHas = (turn: string[], error?: string) => {
  const texts = turn.filter(text => !text.startsWith('$'))
  const content = (text: string) => [{ type: 'text' as const, text }]
  const messages: EngineMessage[] = ['Antes', ...texts].map(text => ({ type: 'assistant', content: content(text) }))
  messages.splice(1, 0, { type: 'user', content: content('Faça') })
  if (error) messages.at(-1)!.error = { message: error }
  const steps = turn.map((text, n): TrajectoryEntry => {
    if (!text.startsWith('$')) return { turno: 2, n, tipo: 'assistant', ts: 0, texto: text.slice(0, 4000) }
    const args = { command: text.slice(1) }
    return { turno: 2, n, tipo: 'tool', nome: 'bash', args, inicio: 0, fim: 0, status: 'ok', resumo: '' }
  })
  return { messages, steps: [{ turno: 1, n: 0, tipo: 'assistant', ts: 0, texto: 'Antes' } as const, ...steps] }
}

/** The same as the page has it: "…" ends a text that still grows, and "?" stands before a thought. */
const pageHas = (turn: string[]): CodeMessage[] =>
  ['Antes', '>Faça', ...turn].map((text, at) => {
    if (text.startsWith('>')) return { tipo: 'pedido', texto: text.slice(1) }
    const input = { command: text.slice(1) }
    if (text.startsWith('$'))
      return newToolLine({ callID: `${at}`, tool: 'bash', title: '', input, args: input }, '/loja')
    const tipo = text.startsWith('?') ? 'pensamento' : 'fala'
    return { tipo, textID: `m:${at}`, content: text.replace(/…$/, ''), isStreaming: text.endsWith('…') }
  })
const shown = (one: CodeMessage) => {
  if (one.tipo === 'ferramenta') return `$${one.alvo} ${one.estado}`
  if (one.tipo === 'erro') return saidIn(one)
  return 'content' in one ? one.content : one.tipo
}

const session: EngineSession = {
  id: 's',
  dir: '/loja',
  modelo: 'm',
  running: false,
  turno: 2,
  waiting: [],
  always: [],
  saying: [],
}
const long = 'x'.repeat(4000)

test.each([
  ['nothing', ['?Hm', 'Vou ver.', '$ls'], ['Vou ver.', '$ls'], ['?Hm', 'Vou ver.', '$ls feito']],
  ['the middle of a text', ['Pinto a porta…'], ['Pinto de azul a porta'], ['Pinto de azul a porta']],
  [
    'steps between others',
    ['?Hm', '$a', 'Fim.'],
    ['$a', 'E b.', '$b', 'Fim.'],
    ['?Hm', '$a feito', 'E b.', '$b feito', 'Fim.'],
  ],
  [
    'the end of one that is as long as another',
    [`${long}um`],
    [`${long}um`, `${long}dois`],
    [`${long}um`, `${long}dois`],
  ],
  ['a step that came twice', ['$a'], ['$a', '$a'], ['$a feito', '$a feito']],
  ['everything', [], ['$a', 'Feito.'], ['$a feito', 'Feito.']],
])('a page that missed %s has it once, at its place', (_, heard, done, whole) => {
  const mensagens = pageHas(heard)
  for (const _ of [1, 2]) {
    const { messages, steps } = engineHas(done)
    addMissed(mensagens, session, messages, steps)
    expect(mensagens.slice(2).map(shown)).toEqual(whole)
  }
})

test('what is still being said comes by itself, with and without steps', () => {
  const piece = { sessionID: 's', turno: 2, assistantMessageID: 'm', textID: '2', delta: 'Vou e' }
  const saying: EngineEvent[] = [{ type: 'session.next.text.delta', data: piece }]
  const mensagens = pageHas(['Vou e…'])
  const { messages, steps } = engineHas(['Vou ver.'])
  addMissed(mensagens, { ...session, saying }, messages, steps)
  // The outside engine tells of what it says among its messages, and has no steps.
  messages.push({ type: 'assistant', content: [{ type: 'text', text: 'Vou' }] })
  addMissed(mensagens, { ...session, saying }, messages, [])
  expect(mensagens.slice(2).map(shown)).toEqual(['Vou ver.', 'Vou e'])
})

test('a turn that failed says why, once', () => {
  const mensagens = pageHas(['$a'])
  const { messages, steps } = engineHas(['$a'], '402')
  for (const known of [steps, []]) addMissed(mensagens, session, messages, known)
  expect(mensagens.slice(2).map(shown)).toEqual(['$a feito', expect.stringContaining('sem crédito')])
})
