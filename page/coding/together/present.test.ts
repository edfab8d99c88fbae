import { expect, test, vi } from 'vitest'
import type { EnginePermissionRequest } from '../../../common/coding'
import type { PermissionCard, ToolLine } from '../message'
import { newProject } from '../project'
import { presentIn, showPresent } from './present'

vi.mock('../../kernel/markup', () => ({ redraw() {} }))

test('colleagues see all that waits at the same time in its order, and each until it was answered', () => {
  const host = newProject('/loja')
  const card = (id: string): PermissionCard => ({
    tipo: 'permissao',
    pedido: { id, sessionID: 's', turno: 1, change: '+segredo' } as EnginePermissionRequest,
  })
  const cards = ['a', 'b', 'c'].map(card)
  host.mensagens = cards
  const watched = newProject('')
  const seen = () => {
    showPresent(watched, JSON.parse(JSON.stringify(presentIn([host]))))
    return watched.mensagens.map(one => one.tipo === 'permissao' && one.pedido.id)
  }
  expect(seen()).toEqual(['a', 'b', 'c'])
  expect(JSON.stringify(watched.mensagens)).not.toContain('segredo')
  cards[1].respondida = 'once'
  expect(seen()).toEqual(['a', 'c'])
  cards[0].expirou = true
  cards[2].respondida = 'reject'
  expect(seen()).toEqual([])
})

test('a tool whose end the colleagues never heard of works no longer there', () => {
  const line = (callId: string) => ({ tipo: 'ferramenta', callId, estado: 'rodando' }) as ToolLine
  const host = newProject('/loja')
  host.mensagens = [{ ...line('a'), estado: 'feito' }, line('b')]
  const watched = newProject('')
  watched.mensagens = [line('a'), line('b')]
  showPresent(watched, presentIn([host]))
  expect(watched.mensagens).toEqual([line('b')])
})
