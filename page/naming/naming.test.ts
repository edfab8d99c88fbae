import { parse } from 'valibot'
import { beforeEach, expect, test, vi } from 'vitest'
import { SideJob, sideJobPrompt, sideJobResult } from '../../common/side-jobs'
import { readMeta } from '../../common/thread-meta'
import { runSideJob } from '../chat/client'
import { state } from '../kernel/state'
import { newMessage } from '../threads/message'
import { type Thread, wholeThread } from '../threads/thread'
import { maybeUpdateThreadDescription } from './auto-naming'
import { parseInsightJSON } from './insight-json'
import { isThreadMetaRequest } from './rename-request'
import { atualizarResumoThread, maybeAtualizarResumoThread, revertStaleSummary } from './summary'

// Node has no animation frames, which only a visible page needs.
vi.stubGlobal('document', { hidden: true })
vi.mock('../chat/client', () => ({ runSideJob: vi.fn(), stopRequests() {} }))

/** The prompts that models got, the names of these models, and their response. */
const prompts: string[] = []
const asked = new Set<string>()
let answer: (prompt: string) => string | Promise<string>
vi.mocked(runSideJob).mockImplementation(async (aside, { model }) => {
  const prompt = sideJobPrompt(parse(SideJob, aside), 'pt')
  prompts.push(prompt)
  asked.add(model)
  return sideJobResult(aside.job, await answer(prompt))
})

beforeEach(() => {
  prompts.length = 0
  asked.clear()
  state.threads = []
})

const talk = (count: number, fields: Partial<Thread> = {}) => {
  const thread = wholeThread({
    id: 1,
    title: 'Nova Thread',
    messages: Array.from({ length: count }, (_, at) =>
      newMessage({ role: at % 2 ? 'ai' : 'user', content: `fala ${at + 1}.` }),
    ),
    ...fields,
  })
  state.threads = [thread]
  return thread
}

test.each([
  'renomeie esta conversa para Férias',
  'Melhore o TÍTULO desta thread',
  'crie tags para este chat',
  'Oi! Você pode mudar o nome da conversa?',
  'Renomeia a thread focando em X',
  'Dê a esta conversa um nome mais curto',
  'Atualize o título e as tags desta conversa, por favor',
  'Crie um título curto e claro para esta conversa',
  'Gostaria de mudar o nome desta conversa para Slack',
  'Please rename this chat to Holidays',
  'Give this conversation a better title',
  'Can you change the chat’s name?',
  'Cambia el título de esta conversación',
  'Ponle otro nombre a este chat',
  'Переименуй этот чат в «Отпуск»',
  'Придумай новое название для этой беседы',
  '请把这个对话改名为东京旅行',
  '给这个聊天起个新名字',
  '修改这个对话的标题',
  '重命名这个话题',
  'Renomeie esta aba para Janeiro',
  'Crie um título para a conversa, com no máximo cinco palavras',
  'Rename this chat Holidays',
  'Rename this thread because the topic changed',
  'Renomeie esta conversa automaticamente',
  'Give a better title to this conversation',
  'Ponle a este chat un nombre más corto',
  'Дай этому чату название покороче',
  '请修改这个对话的标题和标签',
])('is a request to rename the thread: %s', text => expect(isThreadMetaRequest(text)).toBe(true))

test.each([
  'Resuma a conversa em vantagens e melhorias',
  'Qual o melhor nome para um robô de conversa?',
  'dê um nome ao personagem',
  'que nome tem esta conversa?',
  'mude o tom da conversa',
  'Melhore esta conversa entre o vendedor e o cliente, com o nome de cada um',
  'Crie um título para a conversa entre os dois personagens',
  'Crie um título e um resumo desta conversa',
  'Troque o nome Ana por Bia nesta conversa',
  'Procure no Slack a conversa sobre o nome do produto e crie um resumo',
  'Implemente um botão para renomear a thread',
  `Renomeie esta conversa. ${'Depois, explique cada passo do plano. '.repeat(6)}`,
  'Create a name generator for chat bots',
  'Write a function that renames the thread',
  'Resume la conversación con etiquetas para cada tema',
  'Придумай название для чата с клиентами',
  '这个对话的标题是什么？',
  '给聊天机器人起个名字',
  'Create a name for my chat app',
  'Give my chat app a name',
  'Fix the chat title bar',
  'Create a name generator for this chat',
  'Change the page title to Chat',
  'Change the app name to My Chat',
  'Renomeie a aba para Janeiro',
  'Crie tags para esta conversa de WhatsApp que colei acima',
  'Crea un título para esta conversación entre Ana y Luis',
  'Придумай имя для нашего чат-бота',
  '重命名这个聊天组件',
])('is no request to rename the thread: %s', text => expect(isThreadMetaRequest(text)).toBe(false))

test.each([
  [
    '```json\n{"titulo": " Um\\n título ", "descricao": 7, "tags": ["#Casa", "casa", "", 3]}\n```',
    'Um título',
    ['casa'],
  ],
  [`{"titulo": "${'a'.repeat(80)}", "tags": "casa"}`, 'a'.repeat(60), []],
  ['Para {casa}: {"titulo": "A {b}", "tags": ["}"],} Troque {isto}.', 'A {b}', ['}']],
])('title and tags are read from %s', (text, title, tags) => expect(readMeta(text)).toEqual({ title, desc: '', tags }))

test.each(['', 'Não sei.', '{"titulo": ', '} {'])('no names in "%s"', text => expect(readMeta(text)).toBeNull())

test('generated names never replace what the person has written meanwhile', async () => {
  const names = '{"titulo": "Do modelo", "descricao": "Sobre isto", "tags": ["casa", "nova"]}'
  answer = () => names
  const thread = talk(2, { tags: ['Casa', 'b', 'c', 'd', 'e'] })
  await maybeUpdateThreadDescription(thread)
  expect(thread).toMatchObject({ title: 'Do modelo', desc: 'Sobre isto', tags: ['Casa', 'b', 'c', 'd', 'e', 'nova'] })

  // A thread with the default title of another language.
  const other = talk(2, { title: 'Новый тред' })
  await maybeUpdateThreadDescription(other)
  expect(other.title).toBe('Do modelo')

  const last = talk(2)
  answer = () => {
    Object.assign(last, { title: 'Da Ana', desc: 'Escrita por ela' })
    return names
  }
  await maybeUpdateThreadDescription(last)
  expect(last).toMatchObject({ title: 'Da Ana', desc: 'Escrita por ela' })
  prompts.length = 0
  await maybeUpdateThreadDescription(last)
  expect(prompts).toEqual([])
})

const way = { titulo: 'Um', descricao: 'Dois', prompt: 'Três' }
test.each([
  ['a list', JSON.stringify([way]), [way]],
  ['a list within text', `Aqui estão:\n\`\`\`json\n${JSON.stringify([way])}\n\`\`\`\nBom proveito!`, [way]],
  [
    'loose records',
    `1. ${JSON.stringify(way)}\n2. {"prompt": "Só"} {quebrado}`,
    [way, { titulo: '', descricao: '', prompt: 'Só' }],
  ],
  ['a list without any, which gives none', '[1, {"outro": 2}, null]', []],
])('suggestions are read from %s', (_, text, expected) => expect(parseInsightJSON(text)).toEqual(expected))

/** A model whose summary lists the messages that it covers. */
const lists = (prompt: string) =>
  `Resumo de tudo o que foi dito até este ponto: ${prompt.match(/fala \d+\./g)?.join(' ')}`
const known = (thread: Thread) => thread.autoResumo?.texto.match(/\d+/g)?.map(Number)
const upTo = (count: number) => Array.from({ length: count }, (_, at) => at + 1)

test('the summary is updated after every eighth message', async () => {
  answer = lists
  const thread = talk(7)
  maybeAtualizarResumoThread(thread)
  expect(prompts).toEqual([])
  thread.messages.push(newMessage({ role: 'ai', content: 'fala 8.' }))
  maybeAtualizarResumoThread(thread)
  await atualizarResumoThread(thread)
  expect(thread.autoResumo).toMatchObject({ ate: 8, ultima: thread.messages[7].mid })
  expect(known(thread)).toEqual(upTo(8))
})

test('400 messages are summed up in parts by one model, and a summary by another one leaves out hidden messages', async () => {
  state.localSettings.providers = [
    {
      id: 'a',
      provider: 'a',
      name: 'A',
      model: 'um',
      models: ['um', 'dois'],
    } as (typeof state.localSettings.providers)[0],
  ]
  Object.assign(state, { currentProviderId: 'a', currentModelId: 'um', userFeatures: {} })
  // The person selects another model while the first one is working.
  answer = prompt => {
    state.currentModelId = 'dois'
    return lists(prompt)
  }
  const thread = talk(400)
  for (const message of thread.messages) message.content += ' palavra'.repeat(60)
  await atualizarResumoThread(thread)
  expect(prompts.length).toBeGreaterThan(2)
  expect(Math.max(...prompts.map(prompt => prompt.length))).toBeLessThan(60_000)
  expect(known(thread)).toEqual(upTo(400))
  expect([...asked]).toEqual(['um'])

  // Two messages are hidden, and two new ones follow.
  for (const message of thread.messages.slice(-2)) message.inactive = true
  for (const number of [501, 502]) thread.messages.push(newMessage({ role: 'user', content: `fala ${number}.` }))
  // Until the next update, the summary still covers most of the conversation.
  revertStaleSummary(thread)
  expect(known(thread)).toEqual(upTo(thread.autoResumo!.ate!))
  expect(known(thread)!.length).toBeGreaterThan(200)
  maybeAtualizarResumoThread(thread)
  await atualizarResumoThread(thread)
  expect(known(thread)).toEqual([...upTo(398), 501, 502])
  expect([...asked]).toEqual(['um', 'dois'])
})

test('a summary doesn’t keep what an answer said before another one took its place', async () => {
  answer = lists
  const thread = talk(8)
  await atualizarResumoThread(thread)
  thread.messages.push(
    newMessage({ role: 'user', content: 'fala 9.' }),
    newMessage({ role: 'ai', content: 'fala 10.' }),
  )
  await atualizarResumoThread(thread)
  expect(known(thread)).toEqual(upTo(10))
  const last = thread.messages[9]
  last.content = 'fala 11.'
  revertStaleSummary(thread)
  expect(known(thread)).toEqual(upTo(8))
  // The other answer may also come while the summary is being made.
  answer = prompt => {
    last.content = 'fala 12.'
    return lists(prompt)
  }
  await atualizarResumoThread(thread)
  revertStaleSummary(thread)
  expect(known(thread)).toEqual(upTo(8))

  // An answer further up can be replaced, too.
  answer = lists
  await atualizarResumoThread(thread)
  Object.assign(thread.messages[7], { content: 'fala 13.', ts: 13 })
  revertStaleSummary(thread)
  await atualizarResumoThread(thread)
  expect(known(thread)).toEqual([...upTo(7), 13, 9, 12])
})

test('a new answer far up costs neither the summary of a long conversation nor what a person has taken out of it', async () => {
  answer = lists
  const thread = talk(400)
  for (const message of thread.messages) message.content += ' palavra'.repeat(60)
  await atualizarResumoThread(thread)
  Object.assign(thread.messages[9], { content: 'fala 500.', ts: 500 })
  revertStaleSummary(thread)
  expect(known(thread)).toEqual(upTo(400))
  // Nor does it once the summary has gone on and the person goes back a few prompts.
  thread.messages.push(newMessage({ role: 'user', content: 'fala 401.' }))
  await atualizarResumoThread(thread)
  thread.messages[400].inactive = true
  revertStaleSummary(thread)
  expect(known(thread)).toEqual(upTo(400))

  const short = talk(8)
  await atualizarResumoThread(short)
  const edited = { ...short.autoResumo!, texto: 'Só vale a fala 8.', manual: true }
  short.autoResumo = edited
  Object.assign(short.messages[3], { content: 'fala 500.', ts: 500 })
  revertStaleSummary(short)
  expect(short.autoResumo).toEqual(edited)
})

test('a model with a small context sums up a long conversation in short parts', async () => {
  answer = prompt => {
    if (prompt.length > 12_000) throw new Error("This model's maximum context length is 4096 tokens.")
    return lists(prompt)
  }
  const thread = talk(60)
  for (const message of thread.messages) message.content += ' palavra'.repeat(60)
  await atualizarResumoThread(thread)
  expect(known(thread)).toEqual(upTo(60))
  // If a model refuses any length, it isn't asked again and again.
  answer = () => Promise.reject(new Error('prompt is too long'))
  prompts.length = 0
  await atualizarResumoThread(talk(60))
  expect(prompts.length).toBeLessThan(10)
})

test('what a person has written into the summary stays', async () => {
  const thread = talk(20)
  thread.autoResumo = { texto: 'Escrito pela Ana: fala 99.', ate: 18, ultima: 'retirada', em: 1, manual: true }
  answer = lists
  await atualizarResumoThread(thread)
  expect(known(thread)).toEqual([99, ...upTo(20)])
  // It also stays when a model has extended it and some messages are then hidden.
  for (const message of thread.messages.slice(-2)) message.inactive = true
  await atualizarResumoThread(thread)
  expect(known(thread)).toEqual([99, ...upTo(18)])
  for (const message of thread.messages) message.inactive = false

  const edited = { texto: 'Agora é outro, e é meu.', em: 2, manual: true }
  thread.messages.push(newMessage({ role: 'user', content: 'fala 21.' }))
  answer = prompt => {
    thread.autoResumo = edited
    return lists(prompt)
  }
  await atualizarResumoThread(thread)
  expect(thread.autoResumo).toEqual(edited)
})
