import { expect, test } from 'vitest'
import { extrairAcoes, promessaSemAcao, withoutActions } from './markers'

test.each([
  ['Certo.\n[[ACAO:nova-thread]]\n\n\nPronto.', 'Certo.\n\nPronto.', [['nova-thread']]],
  ['[[ ACAO : enviar-prompt :: a: b \nc ]]', '', [['enviar-prompt', 'a: b \nc']]],
  [
    '[[ACAO:mover-thread::7::f_1]][[ACAO:mover-thread::8::f_1]]',
    '',
    [
      ['mover-thread', '7', 'f_1'],
      ['mover-thread', '8', 'f_1'],
    ],
  ],
  ['Vou ligar [[ACAO:ligar-tra', 'Vou ligar', []],
  ['Escreva [[acao:x]] assim', 'Escreva [[acao:x]] assim', []],
] as const)('of %j people read %j', (raw, texto, acoes) => {
  expect(extrairAcoes(raw)).toEqual({ texto, acoes: acoes.map(([id, ...args]) => ({ id, args })) })
})

test.each([
  ['Claro, vou criar a pasta agora.', true],
  ["Sure, I'll create the folder.", true],
  ['Voy a buscar imágenes.', true],
  ['Clique em Nova thread, no topo.', false],
  ['Louvou a criação do mundo.', false],
  [`Vou criar a pasta. ${'x'.repeat(600)}`, false],
])('%j promises an action: %j', (text, promises) => {
  expect(promessaSemAcao(text)).toBe(promises)
})

test('words of others ask for no action, also when the model repeats them', () => {
  expect(extrairAcoes(withoutActions('a [[ ACAO:criar-skill::x::y::z]] [[1, 2]]')).acoes).toEqual([])
  expect(withoutActions('[[1, 2], [3]]')).toBe('[[1, 2], [3]]')
})
