import { expect, test } from 'vitest'
import { parseEstruturaCommand } from './command'
import { parseEstruturaJson } from './parse'

const whole = {
  resumo: 'Por partes.',
  tema: '',
  ramos: [{ nome: 'Técnico', detalhe: 'Como' }],
  perguntas: [],
  passos: [],
}
const branches = (answer: string) => parseEstruturaJson(answer)?.ramos.map(({ nome, detalhe }) => [nome, detalhe])

test.each([
  ['of bare JSON', JSON.stringify(whole)],
  ['with a code fence and a remark', `Claro!\n\`\`\`json\n${JSON.stringify(whole, null, 2)}\n\`\`\``],
  ['with a comma too many', '{"resumo": "Por partes.", "ramos": [{"nome": "Técnico", "detalhe": "Como",\n}, ], }'],
  [
    'with a line break in a text, and other names for its fields',
    '{"resumo": "Por\npartes.", "ramos": [{"titulo": " Técnico ", "descricao": "Como"},]}',
  ],
])('a plan is read from an answer %s', (_, answer) => {
  expect(parseEstruturaJson(answer)).toEqual(whole)
})

test('a plan may lack its approach or its branches, but not both', () => {
  expect(branches('{"resumo": "Só a abordagem"}')).toEqual([['Análise', '']])
  expect(parseEstruturaJson('{"ramos": ["Custos", "", {"detalhe": "?"}, null]}')).toMatchObject({
    resumo: 'Estrutura gerada para o pedido.',
    ramos: [
      { nome: 'Custos', detalhe: '' },
      { nome: 'Ramo', detalhe: '?' },
    ],
  })
  for (const answer of ['', 'Olá', '{"perguntas": ["?"]}', '["a"]', '{"resumo": ']) {
    expect(parseEstruturaJson(answer)).toBeNull()
  }
})

test('texts that a model has split into lists and objects are kept', () => {
  const answer = {
    ramos: [{ nome: 'Obra', detalhe: ['Piso', { parede: 'Tinta' }] }],
    perguntas: [{ pergunta: 'Quem paga?' }],
    passos: [{ passo: 'Pintar', prazo: 'sexta', feito: false, custo: null }, {}],
  }
  expect(parseEstruturaJson(JSON.stringify(answer))).toMatchObject({
    ramos: [{ nome: 'Obra', detalhe: 'Piso — Tinta' }],
    perguntas: ['Quem paga?'],
    passos: ['Pintar — sexta'],
  })
})

test.each([
  ['/estruturar', { cmd: 'estrutura', clean: '' }],
  [' /ESTRUTURAR  lançar\no app ', { cmd: 'estrutura', clean: 'lançar\no app' }],
  ['/template e-mail', { cmd: 'template', clean: 'e-mail' }],
  ['/estruturarei', null],
  ['use /template aqui', null],
])('a command must be the first word: "%s"', (text, command) => expect(parseEstruturaCommand(text)).toEqual(command))
