import { expect, test } from 'vitest'
import { searchFor } from './question'

test('questions about the world go to the web, in the language that they are asked in', () => {
  for (const [question, lang, keywords] of [
    ['Quem ganhou a Copa do Mundo de 2022?', 'pt', 'ganhou Copa Mundo 2022'],
    ['qual a capital da austrália', 'pt', 'capital austrália'],
    ['Oi! Me traga as notícias sobre a Petrobras', 'pt'],
    ['Você sabe me dizer quando começa o Carnaval?', 'pt'],
    ['Hello, can you please tell me who won the election?', 'en'],
    [
      'Vou escrever um artigo. Pesquise na internet sobre as pontes de Recife.',
      'pt',
      'Vou escrever artigo pontes Recife',
    ],
    ['How tall is the Eiffel Tower?', 'en', 'tall Eiffel Tower'],
    ['Quando foi fundada a cidade de São Paulo?', 'pt', 'fundada cidade São Paulo'],
    ['Bom dia!\n\nQual é a cotação do dólar hoje?', 'pt'],
    ['¿Cuántos habitantes tiene Lima?', 'es', 'habitantes tiene Lima'],
    ['Кто написал «Мастера и Маргариту»?', 'ru', 'написал Мастера Маргариту'],
    ['法国的首都是什么？', 'zh', '法国的首都是什么？'],
    ['圣经什么时候翻译成中文？', 'zh'],
  ] as const) {
    expect(searchFor([question])?.lang ?? null, question).toBe(lang)
    if (keywords) expect(searchFor([question])?.keywords, question).toBe(keywords)
  }
})

const email = 'Bom dia, quando chega o pedido 88213?\n\nCarla Souza\ncarla@exemplo.com\n+55 11 98877-6655'

test('a message that a model answers better alone leads to no search', () => {
  for (const question of [
    'Oi!',
    'Obrigado, ficou ótimo',
    'Escreva um poema sobre o mar',
    'Qual é o seu nome?',
    'Quando eu era criança, minha avó fazia bolo.',
    'Traduza o texto:\nQuem descobriu o Brasil?',
    'Traduza para o português:\nКогда подписан договор?',
    'Translate into English: 合同金额是多少？',
    '把“合同金额是多少？”翻译成英文',
    'Quanto é 2 + 2?',
    'Who are you?',
    'Fix this sentence: who is he?',
    'Кто ты?',
    '你是谁？',
    `Quem assina este contrato? ${'cláusula '.repeat(60)}`,
    'O que é isto?\n```js\nconst a = 1\n```',
    email,
    '',
  ]) {
    expect(searchFor([question]), question).toBeNull()
  }
})

test('a follow-up question is searched for together with the one before', () => {
  const before = 'Quem foi o presidente do Brasil em 1960?'
  expect(searchFor([before, 'E em 1961?'])?.text).toBe(`${before} E em 1961?`)
  for (const [first, next] of [
    ['Quantas pessoas moram em Lisboa?', 'E quantas moravam em 1900?'],
    ['Who won the World Cup in 2022?', 'And how many goals were scored?'],
    ['¿Cuántos habitantes tiene Lima?', '¿Y cuántos tenía en 1900?'],
    ['Сколько людей живёт в Риме?', 'А сколько жило в 1900 году?'],
  ])
    expect(searchFor([first, next])?.text).toBe(`${first} ${next}`)
  expect(searchFor([before, 'Quando ele nasceu?'])?.text).toBe(`${before} Quando ele nasceu?`)
  for (const alone of ['Qual a capital do Peru?', 'Onde fica o Louvre e quanto custa o ingresso?'])
    expect(searchFor([before, alone])?.text).toBe(alone)
  const next = 'E quantas calorias tem uma banana?'
  for (const first of ['Minha mãe tem diabetes.', 'O que é isto?\n```\nsenha=abc\n```'])
    expect(searchFor([first, next])?.text).toBe(next)
  expect(searchFor([before, 'Obrigado!'])).toBeNull()
  expect(searchFor([email, 'E quando é o feriado?'])?.text).toBe('E quando é o feriado?')
  expect(searchFor([email, 'E o frete?'])).toBeNull()
  expect(searchFor(['Escreva um poema', 'E o título?'])).toBeNull()
})
