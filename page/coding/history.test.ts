import { expect, test } from 'vitest'
import type { EngineMessage, TrajectoryEntry } from '../../common/coding'
import { saidIn } from './error'
import { historyOf } from './history'
import type { CodeMessage } from './message'

const message = (type: EngineMessage['type'], text: string, more = {}): EngineMessage => ({
  type,
  content: [{ type: 'text', text }],
  ...more,
})
const shown = (one: CodeMessage) => {
  if (one.tipo === 'pedido') return one.texto
  return one.tipo === 'erro' ? saidIn(one) : 'content' in one && one.content
}

/** A long answer that begins as another one does. */
const long = (end: string) => 'x'.repeat(4000) + end
const messages = [
  message('user', 'Corrija os testes do carrinho'),
  message('assistant', long('um')),
  message('user', 'Corrija'),
  message('assistant', 'Feito. Mudei dois arquivos.'),
  message('assistant', long('dois')),
  message('user', 'Feito'),
  message('assistant', 'Feito.'),
  message('user', 'E agora?', { error: { message: '402' } }),
]
const texts = [
  'Corrija os testes do carrinho',
  long('um'),
  'Corrija',
  'Feito. Mudei dois arquivos.',
  long('dois'),
  'Feito',
  'Feito.',
  'E agora?',
  expect.stringContaining('sem crédito'),
]

test('every message comes back with its own text, and a turn that failed with its reason', () => {
  let turno = 0
  const steps = messages.map(({ type, content: [{ text }] }, at): TrajectoryEntry => {
    if (type === 'user') turno++
    return { tipo: type === 'user' ? 'input' : 'assistant', ts: 0, texto: text.slice(0, 4000), turno, n: at + 1 }
  })
  expect(historyOf(messages, steps, '/loja').map(shown)).toEqual(texts)
  // The outside engine has no steps.
  expect(historyOf(messages, [], '/loja').map(shown)).toEqual(texts)
})
