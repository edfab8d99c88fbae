import { expect, test } from 'vitest'
import { state } from '../kernel/state'
import { acharParDe, corDoPar, hexParaRgba, privateCopy } from './branch'
import { beginWriting, type ChatMessage, endWriting } from './message'
import { wholeThread } from './thread'

test('a private branch starts with a copy of the conversation, and shares no objects with it', () => {
  const plan: ChatMessage = { mid: 'a', role: 'ai', content: 'Plano', estrutura: { steps: ['um'] } }
  const origin = wholeThread({
    id: 1,
    title: 'Viagem',
    kind: 'sync',
    folder: 'lazer',
    code: 'ABC123',
    messages: [plan],
    autoResumo: { texto: 'Vamos em julho.', ate: 1, ultima: 'a', em: 1 },
  })
  const branch = privateCopy(origin)
  expect(branch).toMatchObject({ kind: 'cofre', folder: 'lazer', branchOf: { code: 'ABC123', title: 'Viagem' } })
  expect(branch.autoResumo).toEqual(origin.autoResumo)
  expect(branch.messages).toEqual([plan])
  ;(plan.estrutura as { steps: string[] }).steps.push('dois')
  expect(branch.messages[0].estrutura).toEqual({ steps: ['um'] })
})

test('an unfinished reply is copied to the branch as an interrupted message with its own id', () => {
  const reply: ChatMessage = { mid: 'a', role: 'ai', content: 'Metade' }
  beginWriting(reply, () => ({ ...reply, failure: 'Interrompida' }))
  const [copy] = privateCopy(wholeThread({ id: 1, messages: [reply] })).messages
  expect(copy).toMatchObject({ content: 'Metade', failure: 'Interrompida' })
  expect(copy.mid).not.toBe('a')
  endWriting(reply)
})

test('an origin and its private branch find each other by code and share a colour', () => {
  const origin = wholeThread({ id: 1, code: 'ABC123', privateBranch: { code: 'DEF456', criadoEm: 1 } })
  const branch = wholeThread({ id: 2, code: 'DEF456', branchOf: { code: 'ABC123', title: '' } })
  state.threads = [branch, origin]
  expect(acharParDe(origin)).toBe(branch)
  expect(acharParDe(branch)).toBe(origin)
  expect(corDoPar(branch)).toBe(hexParaRgba(corDoPar(origin)!, 0.42))
})

test.each([
  ['#7c6ff7', 'rgba(124, 111, 247, 0.42)'],
  ['fa0', 'rgba(255, 170, 0, 0.42)'],
])('the colour %s becomes %s', (hex, text) => {
  expect(hexParaRgba(hex, 0.42)).toBe(text)
})
