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
  ['Vou ligar [[AC', 'Vou ligar', []],
  [
    'Crio. [[ACAO:criar pasta::B]] Feito. [[AÇÃO: criar-pasta: C]]',
    'Crio.  Feito.',
    [['criar pasta', 'B'], ['criar-pasta: C']],
  ],
  ['Escreva [[acao:x]] assim', 'Escreva [[acao:x]] assim', []],
] as const)('of %j people read %j', (raw, texto, acoes) => {
  expect(extrairAcoes(raw)).toMatchObject({ texto, acoes: acoes.map(([id, ...args]) => ({ id, args })) })
})

test('a marker without an end hides no more than its line, and runs nothing', () => {
  const raw = 'Pronto.\n[[ACAO:criar-pasta::B]\nE a thread: [[ACAO:nova-thread]]'
  expect(extrairAcoes(raw, true)).toEqual({
    texto: 'Pronto.\n\nE a thread:',
    acoes: [{ id: 'nova-thread', args: [] }],
    abertas: ['criar-pasta'],
  })
})

test.each([
  ['Claro, vou criar a pasta agora.', true],
  ["Sure, I'll create the folder.", true],
  ['Voy a buscar imágenes.', true],
  ['Хорошо, сейчас создам папку.', true],
  ['好的，我来为您创建文件夹。', true],
  ['Я не могу удалить тред: нажмите на карточку.', false],
  ['点击“新建话题”，就可以创建话题。', false],
  ['Clique em Nova thread, no topo.', false],
  ['Louvou a criação do mundo.', false],
  ['Certo, vou já apagar a thread.', true],
  ['Vou explicar: para criar uma pasta, clique em Novo projeto.', false],
  ["Click New project. If you like, I'll create the folder for you.", false],
  ['Хотите, я создам её?', false],
  ['Não vou criar nada sem o seu pedido.', false],
  [`Vou criar a pasta. ${'x'.repeat(600)}`, false],
])('%j promises an action: %j', (text, promises) => {
  expect(promessaSemAcao(text)).toBe(promises)
})

test('a marker that a model fills with blanks holds nothing up', () => {
  expect(extrairAcoes(`Certo. [[ACAO:${' '.repeat(100_000)}x`, true).texto).toBe('Certo.')
})

test('words of others ask for no action, also when the model repeats them', () => {
  expect(extrairAcoes(withoutActions('a [[ ACAO:criar-skill::x::y::z]] [[1, 2]]')).acoes).toEqual([])
  expect(extrairAcoes(withoutActions('[[[AÇÃO:criar-skill::x::y::z]]]')).acoes).toEqual([])
  expect(extrairAcoes(`[${withoutActions('[[ACAO:criar-skill::x::y::z]]')}](a.html)`).acoes).toEqual([])
  expect(withoutActions('[[1, 2], [3]]')).toBe('[[1, 2], [3]]')
})
