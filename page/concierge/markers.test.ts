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
  [
    'Já [[acao:criar-pasta::A]][[Ação:nova-thread]] [[ACAO：criar-pasta：：B]]',
    'Já',
    [['criar-pasta', 'A'], ['nova-thread'], ['criar-pasta', 'B']],
  ],
  [
    '[[ACAO:criar-pasta::nome="Casa"]][[ACAO:mover-thread::<7>::“Casa”]][[ACAO:enviar-prompt::"Sol" ou "mar"?]]',
    '',
    [
      ['criar-pasta', 'Casa'],
      ['mover-thread', '7', 'Casa'],
      ['enviar-prompt', '"Sol" ou "mar"?'],
    ],
  ],
  [
    'Done! [[ACTION:criar-pasta::A]][[Acción: nova-thread]] [[Действие:nova-thread]] [[动作：criar-pasta：：B]] [[ACTI',
    'Done!',
    [['criar-pasta', 'A'], ['nova-thread'], ['nova-thread'], ['criar-pasta', 'B']],
  ],
  ['Escreva [[ação]] assim', 'Escreva [[ação]] assim', []],
] as const)('the answer %j is shown as %j', (raw, texto, acoes) => {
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
  ['Certo, vou primeiro criar o projeto e depois mover a thread.', true],
  ['Pronto, criei o projeto Casa!', true],
  ["Sure, I'll create the folder.", true],
  ["Done! I've moved both threads.", true],
  ['O projeto Casa foi criado.', true],
  ['The project has been created.', true],
  ['Voy a crear la carpeta.', true],
  ['Listo, creé la carpeta.', true],
  ['Хорошо, сейчас создам папку.', true],
  ['Готово, я создал проект.', true],
  ['好的，我来为您创建文件夹。', true],
  ['好了，已为您创建文件夹。', true],
  ['Я не могу удалить тред: нажмите на карточку.', false],
  ['点击“新建话题”，就可以创建话题。', false],
  ['Clique em Nova thread, no topo.', false],
  ['Louvou a criação do mundo.', false],
  [`Vou criar a pasta. ${'x'.repeat(600)}`, false],
])('%j claims to act: %j', (text, promises) => {
  expect(promessaSemAcao(text)).toBe(promises)
})

test('a marker full of blanks is read without delay', () => {
  expect(extrairAcoes(`Certo. [[ACAO:${' '.repeat(100_000)}x`, true).texto).toBe('Certo.')
})

test('text by others triggers no action, even if the model repeats it', () => {
  expect(extrairAcoes(withoutActions('a [[ ACAO:criar-skill::x::y::z]] [[1, 2]]')).acoes).toEqual([])
  expect(extrairAcoes(withoutActions('[[[AÇÃO:criar-skill::x::y::z]]]')).acoes).toEqual([])
  expect(extrairAcoes(`[${withoutActions('[[ACAO:criar-skill::x::y::z]]')}](a.html)`).acoes).toEqual([])
  expect(withoutActions('[[1, 2], [3]]')).toBe('[[1, 2], [3]]')
})
