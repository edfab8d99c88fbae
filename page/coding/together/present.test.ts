import { expect, test, vi } from 'vitest'
import type { EnginePermissionRequest } from '../../../common/coding'
import type { CodeMessage, PermissionCard, Speech, ToolLine } from '../message'
import { newProject } from '../project'
import { presentIn, showPresent } from './present'

vi.mock('../../kernel/markup', () => ({ redraw() {} }))

/** Shows a colleague what the room has of these messages, and answers what they see then. */
const newColleague = () => {
  const watched = newProject('')
  const see = (...mensagens: CodeMessage[]) => {
    showPresent(watched, JSON.parse(JSON.stringify(presentIn({ ...newProject('/loja'), mensagens }))))
    return watched.mensagens.map(one => {
      if (one.tipo === 'permissao') return one.pedido.id
      return 'texto' in one ? one.texto : 'content' in one ? one.content : one.tipo === 'ferramenta' && one.estado
    })
  }
  return { watched, see }
}

const speech = (content: string): Speech => ({ tipo: 'fala', textID: content, content, isStreaming: false })
const line = (callId: string, estado: ToolLine['estado'] = 'rodando') =>
  ({ tipo: 'ferramenta', callId, estado }) as ToolLine
const failure = (id: string): CodeMessage => ({ tipo: 'erro', id, texto: 'Falhou' })

test('colleagues see all that waits at the same time in its order, and each until it was answered', () => {
  const card = (id: string): PermissionCard => ({ tipo: 'permissao', pedido: { id } as EnginePermissionRequest })
  const cards = ['a', 'b', 'c'].map(card)
  const { see } = newColleague()
  expect(see(...cards)).toEqual(['a', 'b', 'c'])
  cards[1].respondida = 'once'
  expect(see(...cards)).toEqual(['a', 'c'])
  cards[0].expirou = true
  cards[2].respondida = 'reject'
  expect(see(...cards)).toEqual([])
})

test('what colleagues missed comes to its place, once, and what they wrote stays where it was', () => {
  const { watched, see } = newColleague()
  see(speech('a'), failure('1'))
  // The turn is over, and the next one begins.
  expect(see()).toEqual(['a', 'Falhou'])
  expect(see(failure('2'))).toEqual(['a', 'Falhou', 'Falhou'])
  see(speech('b'))
  watched.mensagens.push({ tipo: 'pedido', texto: 'minha' })
  see(speech('b'), speech('e'))
  const whole = [speech('b'), speech('c'), speech('e'), failure('3')]
  const seen = ['a', 'Falhou', 'Falhou', 'b', 'minha', 'c', 'e', 'Falhou']
  for (const _ of [1, 2]) expect(see(...whole)).toEqual(seen)
})

test('a tool ends for colleagues as it did, and one whose end they missed works no longer there', () => {
  const { see } = newColleague()
  expect(see(line('a'), line('b'))).toEqual(['rodando', 'rodando'])
  expect(see(line('a', 'feito'), line('b'))).toEqual(['feito', 'rodando'])
  expect(see(speech('c'))).toEqual(['feito', 'c'])
})
