import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as pause } from 'node:timers/promises'
import { afterAll, expect, test } from 'vitest'
import { openStore } from '../store'
import { fold } from '../words'
import { knowledgeFor } from './context'
import {
  addDocument,
  type BaseOwner,
  baseIdOf,
  copyDocuments,
  deleteBase,
  findDocument,
  readDocument,
  removeDocument,
  reviseDocument,
} from './documents'
import { findPassages } from './find-passages'
import { cleanText, cutPassages } from './passages'
import { openTables } from './tables'

const folder = mkdtempSync(join(tmpdir(), 'velmora-'))
const store = await openStore(folder)
await openTables(store)
afterAll(() => {
  store.close()
  rmSync(folder, { recursive: true, force: true })
})

let date = 0
const add = (owner: BaseOwner, name: string, text: string, resumo = '') =>
  addDocument(store, owner, {
    key: name,
    name,
    size: 1,
    addedBy: 'ana',
    date: ++date,
    md: '',
    resumo,
    graph: { nodes: [], edges: [] },
    passages: cutPassages(cleanText(text)).map(one => ({ ...one, words: '', revised: false })),
  })

await add('project:a', 'piscina', 'A piscina custa dez reais no verão. No inverno a piscina só abre aos sábados.')
await add('project:a', 'quadra', 'A quadra de tênis é reservada na portaria.')
await add('project:a', 'inverno', 'No inverno a biblioteca fecha às quatro.')
await add('project:a', '图书馆', '图书馆每天早上九点开门，周日休息。')
await add('project:a', 'nota', 'A nota fiscal 4711023 foi paga; a 4711024 está em aberto.')
await add('project:a', 'книги', 'Книги выдают на месяц, журналы на неделю. Их учёт ведёт Семён.')
await add('project:a', 'forno', 'Cada fornada fica uma hora a 180ºC.')
await add('project:b', 'segredo', 'A piscina dos outros é aquecida com lenha.')

test.each([
  ['words without their accents', ['QUANDO ABRE A QUADRA DE TENIS?'], 'quadra'],
  ['other forms of a word', ['como reservo uma quadra?'], 'quadra'],
  ['a follow-up question', ['quanto custa a piscina?', 'e no inverno?'], 'piscina'],
  ['a follow-up question with words of its own', ['quanto custa a piscina?', 'abrem todo dia no inverno?'], 'piscina'],
  ['a change of subject', ['quanto custa a piscina?', 'e a biblioteca?'], 'inverno'],
  ['a typing error', ['horário da bibiloteca'], 'inverno'],
  ['Chinese', ['图书馆几点开门'], '图书馆'],
  ['another ending in Russian', ['где взять книгу?'], 'книги'],
  ['"е" in the place of "ё"', ['а где Семен?'], 'книги'],
  ['an ordinal sign in the place of the one for degrees', ['o que fica a 180ºC?'], 'forno'],
  ['text that only looks like a query of the index', ['"quadra" OR (tênis* NEAR'], 'quadra'],
])('%s finds its passage', async (_, questions, name) => {
  const found = await findPassages(store, [(await baseIdOf(store, 'project:a'))!], questions)
  expect(found[0]?.name).toBe(name)
})

test('a search finds nothing from other bases, and nothing for common words', async () => {
  const [a, b] = [(await baseIdOf(store, 'project:a'))!, (await baseIdOf(store, 'project:b'))!]
  expect((await findPassages(store, [a], ['piscina aquecida com lenha'])).map(({ name }) => name)).not.toContain(
    'segredo',
  )
  expect((await findPassages(store, [a, b], ['lenha'])).map(({ name }) => name)).toEqual(['segredo'])
  expect(await findPassages(store, [a, b], ['e o que é isso?'])).toEqual([])
})

test.each([
  ['wants a text about something that a passage mentions', 'escreva uma história de verão na praia'],
  ['shares characters with a Chinese passage, but no word', '开心的早餐吃什么'],
])('a message that %s finds nothing', async (_, message) => {
  expect(await findPassages(store, [(await baseIdOf(store, 'project:a'))!], [message])).toEqual([])
})

test('of a large base, only what a message asks for goes with it', async () => {
  const filler = 'Cada morador cuida do que é de todos e avisa a portaria. '.repeat(20)
  for (let at = 0; at < 30; at++) await add('project:large', `Regra ${at}`, `${filler} Noite ${at}.`, `Resumo ${at}.`)
  await add('project:large', 'Mudanças', `Mudanças entram pela garagem. ${filler}`)
  await add('project:large', 'Elevador', `O elevador leva seis pessoas. Sem pressa! ${filler}`, 'Como subir.')
  const ask = async (...asked: string[]) => {
    const { text, sources } = await knowledgeFor(store, ['project:large'], asked)
    return { text, names: sources.map(({ name }) => name) }
  }
  const before = 'por onde entram as mudanças?'
  for (const idle of [['Bom dia!'], ['traduza isso'], [before, 'muito obrigado!'], [before, 'a capital da Austrália?']])
    expect(await ask(...idle)).toEqual({ text: '', names: [] })
  // Only one passage has "pessoas", but it is a common word.
  expect((await ask('quantas pessoas moram no Japão?')).names).toEqual([])
  // "morador" is in every passage, so it tells nothing.
  expect((await ask('qual morador escreveu Dom Casmurro?')).names).toEqual([])
  expect((await ask('mando o documento das mudanças para quem?')).names).toEqual(['Mudanças'])
  const email = (text: string) => `De: Carla Souza <carla@exemplo.com>
Enviado: segunda-feira, 28 de dezembro de 2026 10:31
Assunto: RES: Bloco C

${text}

Atenciosamente,
Carla Souza | Gerente de Compras | Mercantil Aurora Ltda.
Tel.: +55 (11) 4002-8922 | Rua das Laranjeiras, 1200, São Paulo
Antes de imprimir, pense no meio ambiente.

> Olá, Carla! Recebemos o seu contato, com o protocolo 771.
>
> Equipe de atendimento`
  const answers = await ask(email(before))
  expect(answers.names[0]).toBe('Mudanças')
  expect(answers.names.length).toBeLessThan(4)
  expect((await ask(email('qual é a capital da Austrália?'))).names).toEqual([])
  expect((await ask(email('a chave quebrou'), before)).names[0]).toBe('Mudanças')
  const two =
    'Por onde entram as mudanças?\n\nCabem piano, sofá, geladeira, armário, bicicleta, colchão e cachorro no elevador?'
  expect((await ask(two)).names).toEqual(expect.arrayContaining(['Mudanças', 'Elevador']))
  expect((await ask('resuma o documento do elevador')).text).toContain('Como subir.')
  const all = await ask('o que dizem os documentos?')
  expect(all.names).toHaveLength(32)
  expect((await ask(before, 'faça um resumo dos documentos em cinco linhas')).names).toHaveLength(32)
  // A document without a summary is shown by its beginning.
  expect(all.text).toContain('Mudanças entram pela garagem.')
})

test('what is found in a long paper goes to the model with its page, and with the names of the authors', async () => {
  const page = 'As equipes mediram o nível de cada açude duas vezes por dia. '.repeat(120)
  const paper = `[PDF — 3 página(s)]

=== Página 1 ===
# Evaporação em açudes
Helena Moura, 2021
${page}

=== Página 2 ===
${page} No Castanhão, a perda foi de 2.387 mm. ${page}

=== Página 3 ===
${page}`
  await add('project:paper', 'artigo.pdf', paper)
  const { text } = await knowledgeFor(store, ['project:paper'], ['qual foi a perda no Castanhão?'])
  expect(text).toMatch(/>\n=== Página 2 ===\n[^<]*2\.387 mm/)
  expect(text).toContain('Helena Moura, 2021')
  expect((await knowledgeFor(store, ['project:paper'], ['Resuma os documentos'])).text).toContain('Helena Moura, 2021')
})

test('among many similar documents, a question finds the one that it names', async () => {
  const rest = 'As partes tratam com sigilo o que souberem uma da outra e elegem o foro da sede. '.repeat(10)
  for (let n = 1; n <= 60; n++)
    await add('project:alike', `contrato ${n}`, `Vigência: ${n % 9} meses, 1% de multa. ${rest}`)
  const base = (await baseIdOf(store, 'project:alike'))!
  for (const question of [
    'quanto custa por mês o contrato 7?',
    'alguém lembra até quando a gente ainda está preso no contrato 7?',
    'dá pra sair do contrato 7 antes da hora?',
  ]) {
    expect((await findPassages(store, [base], [question]))[0]?.name, question).toBe('contrato 7')
  }
  expect(await findPassages(store, [base], ['quantos jogadores tem um time de 7?'])).toEqual([])

  for (let n = 1; n <= 30; n++)
    await add('project:bills', `услуги ${n + 100}`, `Счёт ${n} выставлен по договору ${31 - n}.`)
  const bills = (await baseIdOf(store, 'project:bills'))!
  const found = await findPassages(store, [bills], ['Счет 7: когда оплата?'])
  expect(found.map(({ name }) => name)).toEqual(['услуги 107'])
})

test.each([
  ['named', (n: number) => `CLÁUSULA ${n}ª – `],
  ['only numbered', (n: number) => `${n}. `],
])('a question finds the clause that it names in a long contract whose clauses are %s', async (kind, mark) => {
  const rest = 'As partes cumprem esta cláusula por si e por seus sucessores, e respondem pelos danos que causarem. '
  const clause = (n: number) =>
    `${mark(n)}Do serviço\n\nCusta R$ ${n * 111},00, com ${n * 5} dias de aviso. ${rest.repeat(12)}`
  const text = Array.from({ length: 20 }, (_, at) => clause(at + 1)).join('\n\n')
  await add(`project:${kind}`, 'Padaria Sol', `${text}\n\nAssinam nesta página.`)
  const ask = async (question: string) => (await knowledgeFor(store, [`project:${kind}`], [question])).text
  for (const question of [
    'O que diz a cláusula 12?',
    'Qual é o aviso da cláusula 12ª?',
    'O que mudou na cláusula 12 entre as versões?',
  ]) {
    expect(await ask(question), question).toContain('R$ 1332,00')
  }
  for (const other of [
    'O que diz o artigo 12 da Constituição?',
    'Na página 12 de Dom Casmurro, Bentinho viaja para onde?',
  ]) {
    expect(await ask(other), other).toBe('')
  }
})

test('a newer version replaces the old one, and the model gets the date of each document', async () => {
  const text = 'O frete para Santos custa'
  await add('project:prices', 'tabela', `${text} dez reais.`)
  const old = (await findDocument(store, 'project:prices', 'tabela'))!
  const document = {
    ...(await readDocument(store, 'project:prices', 'tabela'))!,
    key: 'tabela 2',
    date: Date.UTC(2026, 4, 3),
  }
  document.passages[0].text = `${text} doze reais.`
  expect(await addDocument(store, 'project:prices', document, () => true, [old])).toBe('new')
  const ask = async () => (await knowledgeFor(store, ['project:prices'], ['quanto custa o frete para Santos?'])).text
  const context = await ask()
  expect(context).toMatch(/documento="tabela" .*adicionado="2026-05-03">\n.*doze reais/)
  expect(context).not.toContain('dez reais')
  const later = { ...document, key: 'tabela 3', date: document.date + 60_000 }
  await addDocument(store, 'project:prices', later)
  for (const time of ['00:00', '00:01']) expect(await ask()).toContain(`adicionado="2026-05-03T${time}`)
})

test('a small base goes with each question as a whole, but not with greetings, thanks or assents', async () => {
  const contextFor = async (...asked: string[]) => (await knowledgeFor(store, ['project:a'], asked)).text
  const before = 'quanto custa a piscina?'
  for (const idle of [
    ...['Bom dia, pessoal! Tudo bem?', 'Obrigado pela ajuda!', 'Beleza!', 'Entendi, valeu'],
    ...['Hi there! How are you?', 'Thanks for your help!', 'That’s great', 'Got it.'],
    ...['¡Buenas noches!', 'Muchísimas gracias por todo', 'Vale, perfecto'],
    ...['Доброе утро! Как дела?', 'Большое спасибо за помощь!', 'Хорошо, понятно'],
    ...['早上好', '谢谢你的帮助！', '好的，明白了'],
  ]) {
    expect(await contextFor(idle), idle).toBe('')
    expect(await contextFor(before, idle), idle).toBe('')
  }
  // An assent is about the question before it.
  for (const yes of ['Claro!', 'Sure, thanks', 'Por supuesto', 'Конечно', '当然']) {
    expect(await contextFor(yes), yes).toBe('')
    expect(await contextFor(before, yes), yes).toContain('dez reais')
  }
  for (const question of ['Beleza natural', 'Por quanto tempo alugam?', 'Great towels', 'Хорошо топят?', '好吃的有吗'])
    expect(await contextFor(question), question).toContain('dez reais')
})

test('a document that is still being written into a deleted base ends up in no other one', async () => {
  const writing = add('project:gone', 'diário', 'Meu diário é só meu. '.repeat(20_000))
  while ((await baseIdOf(store, 'project:gone')) === null) await pause()
  await deleteBase(store, 'project:gone')
  await add('project:next', 'jornal', 'O jornal chega às seis.')
  expect(await writing).toBe('nothing')
  const next = (await baseIdOf(store, 'project:next'))!
  expect(await findPassages(store, [next], ['meu diário'])).toEqual([])
  const { rows } = await store.execute(`select count(*) as n from passages where text like '%diário%'`)
  expect(rows[0].n).toBe(0)
})

test('a document removed while its base is being copied is skipped, and the rest is copied', async () => {
  await add('project:copied', 'a', 'Um texto longo. '.repeat(20_000))
  for (const name of ['b', 'c']) await add('project:copied', name, `O texto ${name}.`)
  const copying = copyDocuments(store, 'project:copied', 'project:copy', { by: 'ana', mayChange: () => true })
  while ((await baseIdOf(store, 'project:copy')) === null) await pause()
  await removeDocument(store, 'project:copied', 'b')
  expect((await copying).docs).toBe(2)
  expect(await findDocument(store, 'project:copy', 'c')).toBeTruthy()
})

test('a document removed while a person’s text about it is being saved stays removed', async () => {
  await add('project:revised', 'plano', 'O plano antigo. '.repeat(20_000))
  const plan = (await readDocument(store, 'project:revised', 'plano'))!
  const revising = reviseDocument(store, 'project:revised', plan, 'O plano novo.')
  while (!(await store.execute('select 1 from knowledge_docs where not ready')).rows.length) await pause()
  await removeDocument(store, 'project:revised', 'plano')
  expect(await revising).toBe('old')
  expect(await findDocument(store, 'project:revised', 'plano')).toBeUndefined()
})

test.each([
  ['a long paragraph', 'palavra '.repeat(5000)],
  ['a line without blanks', 'x'.repeat(50_000)],
  ['a table', '| a | b |\n'.repeat(3000)],
  ['Chinese', '图书馆每天早上九点开门。'.repeat(2000)],
  ['many short paragraphs', 'Um parágrafo.\n\n'.repeat(3000)],
])('%s is cut into passages that a model can take', (_, text) => {
  const passages = cutPassages(cleanText(text))
  expect(Math.max(...passages.map(one => one.text.length))).toBeLessThanOrEqual(4200)
  expect(
    passages
      .map(one => one.text)
      .join('')
      .replace(/\s/g, ''),
  ).toBe(text.replace(/\s/g, ''))
})

test('an account can add documents up to a limit, and has room again after deleting them', async () => {
  const room = 'insert into knowledge_sizes select 0, ?, ? - total(size) from knowledge_sizes where account = ?'
  await store.execute({ sql: room, args: ['ana', 1024 ** 3 - 100, 'ana'] })
  await expect(add('project:full', 'longo', 'Um texto. '.repeat(20))).rejects.toThrow('já ocupam todo o espaço')
  expect(await add('project:full', 'curto', 'Um texto. '.repeat(9))).toBe('new')
  await expect(add('project:full', 'outro', 'Um texto. '.repeat(9))).rejects.toThrow('já ocupam todo o espaço')
  await deleteBase(store, 'project:full')
  expect(await add('project:full', 'outro', 'Um texto. '.repeat(9))).toBe('new')
  await store.execute('delete from knowledge_sizes where doc = 0')
})

test('endless combining marks on a letter don’t block the service', () => {
  const marks = '\u0301\u0327'.repeat(100_000)
  expect(cleanText(`Ação a${marks}`).length).toBeLessThan(50)
  expect(fold(`Ação a${marks}`)).toBe('acao a')
})

test('each passage has the headings above it, with any kind of line ends', () => {
  const body = 'Muitas palavras que dizem algo. '.repeat(45).trim()
  const text = `# Guia\r\n\r\n## Férias\r\n${body}\r\n\r\n### Venda\r\n${body}\r\n\r\n## Saúde\r\n${body}`
  expect(cutPassages(cleanText(text)).map(({ heads }) => heads)).toEqual([
    'Guia',
    'Guia › Férias › Venda',
    'Guia › Saúde',
  ])
})

test('each passage of a workbook has the names of its sheet and columns, but no values of other rows', () => {
  const rows = Array.from({ length: 60 }, (_, at) => `Conta ${at} | -R$ ${at},50 | pago em ${at} dias`).join('\n')
  const sheets = ['Janeiro ===\n\nGastos\nNome | 2025 | Prazo', 'Fevereiro ===\n\n# | Valor | Prazo', 'Março ===\n']
  const passages = cutPassages(sheets.map(sheet => `=== Aba ${sheet}\n${rows}`).join('\n\n'))
  expect([...new Set(passages.map(({ heads }) => heads))]).toEqual([
    'Janeiro',
    'Janeiro › Nome | 2025 | Prazo',
    'Fevereiro',
    'Fevereiro › | Valor | Prazo',
    'Março',
  ])
})
