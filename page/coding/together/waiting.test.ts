import { expect, test, vi } from 'vitest'
import type { EnginePermissionRequest } from '../../../common/coding'
import type { PermissionCard } from '../message'
import { newProject } from '../project'
import { showWaiting, waitingIn } from './waiting'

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
    showWaiting(watched, JSON.parse(JSON.stringify(waitingIn([host]))))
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
