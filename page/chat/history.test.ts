import { afterEach, describe, expect, test, vi } from 'vitest'
import { END_OF_DATA } from '../../common/chat'
import { services } from '../kernel/services'
import { type ChatMessage, newMessage } from '../threads/message'
import { type Thread, wholeThread } from '../threads/thread'
import {
  type ApiMessage,
  apiMessagesChatComDiretivas,
  askWithShorterHistory,
  CHAT_HIST_ORCAMENTO,
  construirApiMessagesChat,
  featureInstructions,
  promptData,
} from './history'
import type { ModelRequest } from './request'

const thread = (messages: Partial<ChatMessage>[], fields: Partial<Thread> = {}) =>
  wholeThread({ id: 1, messages: messages.map(one => newMessage({ role: 'user', ...one })), ...fields })

/** What the model gets, as "role: text". */
const linesOf = (list: { role: string; content: string }[]) => list.map(({ role, content }) => `${role}: ${content}`)

afterEach(() => {
  for (const name of Object.keys(services)) delete services[name as keyof typeof services]
})

const room = (people: number) => {
  services.coop = {
    coopIsActive: () => true,
    messagesForModel: (_: Thread, messages: ChatMessage[]) => messages,
    roomOf: () => 'ABCD2345',
    isReadByOthers: () => true,
    readersOf: () => 'company',
    coopParticipants: () => Array.from({ length: people }, (_, id) => ({ id: `${id}`, name: `P${id}`, color: '#000' })),
  } as unknown as typeof services.coop
}

const cases: [name: string, messages: Partial<ChatMessage>[], expected: string[]][] = [
  [
    'plain turns',
    [{ role: 'ai', greeting: true, content: 'Oi!' }, { content: 'Um' }, { role: 'system', content: 'Regra' }],
    ['assistant: Oi!', 'user: Um', 'system: Regra'],
  ],
  [
    'nothing that only the person sees',
    [
      { content: 'rebobinada', inactive: true },
      { role: 'mcp', content: 'cartão' },
      { role: 'mcp-widget' },
      { role: 'ai', isHtml: true, content: '<img>' },
      { role: 'ai', isHtml: true, content: 'plano', estrutura: {} },
      { role: 'tipo-novo' },
    ],
    [],
  ],
  [
    'a notice of the Vault and a file that was read',
    [
      { role: 'ai', isCofreBlock: true, content: 'Servidor local offline.' },
      { isWorkspaceContext: true, content: 'arquivo' },
    ],
    ['assistant: Servidor local offline.', 'user: arquivo'],
  ],
  [
    'files in place of their cards',
    [
      {
        isHtml: true,
        content: '<div>cartões</div>',
        promptText: 'Compare.',
        attachedFiles: [
          { name: 'a.pdf', type: 'PDF', content: 'texto de a' },
          { name: 'b.png', type: 'Imagem', content: null },
        ],
      },
      { isHtml: true, content: '<div>velho</div>', fileRef: { name: 'c.txt', type: 'Texto', content: 'texto de c' } },
      { isHtml: true, content: '<b>caminho</b>', promptText: '[caminho: src]\n\nLeia.' },
    ],
    [
      'user: [Arquivo anexado: "a.pdf" (PDF)]\nConteúdo:\ntexto de a\n\n[Arquivo anexado: "b.png" (Imagem)]\n\nCompare.',
      'user: [Arquivo anexado: "c.txt" (Texto)]\n\nConteúdo:\ntexto de c',
      'user: [caminho: src]\n\nLeia.',
    ],
  ],
  [
    'an analysis as plain text',
    [{ role: 'ai', isHtml: true, isAnalysis: true, content: '<h3>Plano</h3>\n<p>Três   fases</p>' }],
    ['system: [Análise de documento incluída na conversa]\nPlano Três fases'],
  ],
  ['the author of a prompt from a room', [{ content: 'Oi', coopName: 'Bia' }], ['user: [Bia] Oi']],
  ['that somebody else said it, if the name is missing', [{ content: 'Oi', remote: true }], ['user: [Alguém] Oi']],
]

test.each(cases)('a history for a model has %s', (_, messages, expected) => {
  expect(linesOf(construirApiMessagesChat(thread(messages)))).toEqual(expected)
})

test('in a room of two, a prompt without an author counts as the thread creator’s', () => {
  const conversation = thread([{ content: 'Oi' }, { role: 'ai', content: 'Olá' }], {
    userContext: { name: 'Ana', context: '' },
  })
  room(1)
  expect(linesOf(construirApiMessagesChat(conversation))).toEqual(['user: Oi', 'assistant: Olá'])
  room(2)
  expect(linesOf(construirApiMessagesChat(conversation))).toEqual(['user: [Ana] Oi', 'assistant: Olá'])
})

describe('the budget', () => {
  const long = (letter: string) => letter.repeat(70_000)

  test('replaces the oldest turns by the summary, but never drops a system message', () => {
    const atualizarResumoThread = vi.fn()
    services.naming = { atualizarResumoThread } as unknown as typeof services.naming
    const turns = [
      { role: 'system', content: 'Regra' },
      { content: long('a') },
      { content: long('b') },
      { content: 'c' },
    ]
    const [rule, head, ...rest] = construirApiMessagesChat(thread(turns))
    expect(rule.content).toBe('Regra')
    expect(head.content).toContain('(Resumo em geração; apoie-se nas mensagens mais recentes.)')
    expect(rest.map(({ content }) => content[0])).toEqual(['b', 'c'])
    expect(atualizarResumoThread).toHaveBeenCalledOnce()

    const known = construirApiMessagesChat(thread(turns, { autoResumo: { texto: 'Falamos de a.', ate: 2, em: 1 } }))
    expect(known[1].content).toMatch(/\nFalamos de a\.$/)
    // The others in a room may not have read all that the summary covers.
    room(2)
    const shared = construirApiMessagesChat(thread(turns, { autoResumo: { texto: 'Falamos de a.', ate: 2, em: 1 } }))
    expect(shared[1].content).not.toContain('Falamos de a.')
    // The room gets a summary of its own.
    expect(atualizarResumoThread).toHaveBeenCalledTimes(2)
  })

  test('always keeps the last two prompts and all system messages, however long they are', () => {
    const two = construirApiMessagesChat(
      thread([{ content: long('a') }, { content: long('b') }, { content: long('c') }]),
    )
    expect(two.map(({ content }) => content[0])).toEqual(['[', 'b', 'c'])
    const rules = ['a', 'b', 'c'].map(letter => ({ role: 'system', content: long(letter) }))
    expect(construirApiMessagesChat(thread(rules))).toHaveLength(3)
    const asked = construirApiMessagesChat(thread([...rules.slice(1), { content: 'Antes' }, { content: long('d') }]))
    expect(asked.at(-1)!.content[0]).toBe('d')
  })
})

describe('analyses of documents', () => {
  const card = (name: string, length: number): Partial<ChatMessage> => ({
    ...{ role: 'ai', isHtml: true, isAnalysis: true, content: `<b>${name}</b> ${'x'.repeat(length)}` },
  })
  const exchange = [{ content: 'Qual é o contrato 44?' }, { role: 'ai', content: 'O da Alvorada.' }]
  const asked = { content: 'E quando vence?' }
  const many = Array.from({ length: 60 }, (_, at) => card(`${at}.md`, 3000))
  const texts = (list: { content: string }[]) => list.map(({ content }) => content)

  test('never push out the exchange before a question', () => {
    const told = texts(construirApiMessagesChat(thread([{ content: 'Antes' }, ...exchange, ...many, asked])))
    expect(told.filter(text => text.length < 100)).toEqual(['Qual é o contrato 44?', 'O da Alvorada.', asked.content])
    expect(told.at(-2)).toContain('59.md')
    expect(told.join('').length).toBeLessThan(CHAT_HIST_ORCAMENTO + 500)
  })

  test('are left out until the model accepts the length, and the exchange before the question stays', async () => {
    const one = thread([...exchange, ...many, asked])
    const ask = vi.fn(async (history: ApiMessage[]) => {
      if (texts(history).join('').length > 2000) throw new Error('The prompt is too long')
      return texts(history)
    })
    const request = { thread: one, provider: 'a', model: 'b' } as ModelRequest
    expect(await askWithShorterHistory(request, construirApiMessagesChat(one), ask)).toEqual(
      expect.arrayContaining(['Qual é o contrato 44?', 'O da Alvorada.', asked.content]),
    )
    const long = thread([{ content: 'y'.repeat(3000) }, exchange[1], asked])
    const left = await askWithShorterHistory({ ...request, thread: long }, construirApiMessagesChat(long), ask)
    expect(left.at(-1)).toBe(asked.content)
  })
})

test('if a prompt’s data is too long for the model, something of each result stays, and so does the prompt before', async () => {
  const asked = `Compare ${'as vendas de cada mês, '.repeat(20)}`
  const one = thread([{ content: asked }, { role: 'ai', content: 'Falhou.' }, { content: 'Continue' }])
  const results = ['ler', 'marcar'].map(tool => `{"tool":"${tool}","resultado":"${'x'.repeat(30_000)}"}`)
  const data = `${results.join('\n')}\n\n${END_OF_DATA}`
  promptData.add({ name: 'results', text: asked => (asked === one ? data : undefined) })
  const ask = async (history: ApiMessage[]) => {
    const sent = linesOf(history).join('\n')
    if (sent.length > 20_000) throw new Error('The prompt is too long')
    return sent
  }
  const sent = await askWithShorterHistory({ thread: one } as ModelRequest, construirApiMessagesChat(one), ask)
  expect(sent.split(/x{5000,}/)).toEqual([
    expect.stringMatching(/^user: Compare .*"tool":"ler"/s),
    expect.stringMatching(/^ \[truncado\]\n.*"tool":"marcar"/),
    ` [truncado]\n\n${END_OF_DATA}\n\nContinue`,
  ])
})

test('the instructions for a prompt come last, and an agent gets no text about its tools', () => {
  featureInstructions.add(
    { name: 'skills', order: 10, text: () => 'skills' },
    { name: 'tools', order: 20, text: (_, forAgent) => (forAgent ? '' : 'tools') },
    { name: 'result', order: 30, text: (_thread, _forAgent, prompt) => `for ${prompt?.content}` },
  )
  const conversation = thread([{ content: 'Oi' }])
  const texts = (list: { content: string }[]) => list.map(({ content }) => content)
  expect(texts(apiMessagesChatComDiretivas(conversation))).toEqual(['Oi', 'skills', 'tools', 'for Oi'])
  expect(texts(apiMessagesChatComDiretivas(conversation, true))).toEqual(['Oi', 'skills', 'for Oi'])
})
