import { beforeEach, describe, expect, test } from 'vitest'
import { state } from '../kernel/state'
import { newMessage } from '../threads/message'
import { type Thread, wholeThread } from '../threads/thread'
import { getFilteredThreads, type ThreadFilter } from './grid'
import { prepareSearch, type SearchScope } from './search'

const thread = (title: string, ts: number, fields: Partial<Thread> = {}) =>
  wholeThread({ id: ts, code: title, title, updatedAt: '22/07/2026, 10:00:00', updatedTs: ts, kind: 'sync', ...fields })

const shown = () => getFilteredThreads().map(({ title }) => title)

beforeEach(() => {
  Object.assign(state, { currentFilter: 'active', currentFolder: null, currentSearch: '', searchScope: 'geral' })
  state.folders = [
    { id: 'f1', name: 'Trabalho', icon: 'folder', color: '' },
    { id: 'f2', name: 'Lazer', icon: 'folder', color: '' },
  ]
})

test.each<[ThreadFilter, string | null, string[]]>([
  ['active', null, ['nova', 'velha']],
  ['tags', null, ['nova', 'velha']],
  ['favorites', null, ['velha']],
  ['archived', null, ['guardada']],
  ['folder', 'f1', ['nova']],
  ['folder', 'removed', ['nova', 'velha']],
])('the filter "%s" with folder %s shows %s', (currentFilter, currentFolder, titles) => {
  Object.assign(state, { currentFilter, currentFolder })
  state.threads = [
    thread('velha', 1, { fav: true }),
    thread('nova', 2, { folder: 'f1' }),
    thread('guardada', 3, { archived: true, fav: true, folder: 'f1' }),
  ]
  expect(shown()).toEqual(titles)
})

describe.each([
  ['without', async () => {}],
  ['after', prepareSearch],
])('%s `prepareSearch`', (_, prepare) => {
  test.each<[string, SearchScope, string[]]>([
    ['AÇÃO', 'geral', ['fala']],
    ['acao', 'geral', []],
    ['praia', 'geral', ['tag', 'texto', 'titulo praia']],
    ['praia', 'threads', ['texto', 'titulo praia']],
    ['praia', 'tags', ['tag']],
    ['trab', 'projetos', ['pasta']],
    ['trab', 'geral', ['pasta']],
    ['trab', 'tags', []],
    ['05/03', 'data', ['data']],
    ['05/03', 'threads', []],
    // Greetings and the markup of cards aren't searched.
    ['parceiro', 'geral', []],
    ['chat-doc-card', 'geral', []],
    ['ação (', 'geral', ['fala']],
    // A phone's keyboard has added the space behind the last word.
    ['praia ', 'geral', ['tag', 'texto', 'titulo praia']],
    ['rascunho ', 'threads', ['fala']],
    // The accents and the space are stored in another form than people type them.
    ['relatório', 'threads', ['Relatório.pdf'.normalize('NFD')]],
    ['custa R$ 90', 'geral', ['Relatório.pdf'.normalize('NFD')]],
    // A sentence as it reads on the screen, and as a phone's keyboard or the model itself writes it.
    ['o copo d’água caiu', 'geral', ['frase']],
    ["o *copo* d'água", 'threads', ['frase']],
    ['__init__', 'threads', []],
  ])('a search for "%s" in "%s" finds %s', async (currentSearch, searchScope, titles) => {
    Object.assign(state, { currentSearch, searchScope })
    state.threads = [
      thread('titulo praia', 1),
      thread('texto', 2, { desc: 'Dias na Praia' }),
      thread('tag', 3, { tags: ['casa', 'praia'] }),
      thread('pasta', 4, { folder: 'f1' }),
      thread('data', 5, { updatedAt: '05/03/2026, 09:00:00' }),
      thread('fala', 6, {
        messages: [
          newMessage({ role: 'ai', greeting: true, content: 'Sou o seu parceiro' }),
          newMessage({ role: 'user', isHtml: true, content: '<div class="chat-doc-card">' }),
          newMessage({ role: 'user', content: 'plano de ação (rascunho)' }),
        ],
      }),
      thread('Relatório.pdf'.normalize('NFD'), 7, {
        messages: [newMessage({ role: 'ai', content: 'Custa R$\u00a090.' })],
      }),
      thread('frase', 8, { messages: [newMessage({ role: 'ai', content: "O **copo** d'água *caiu* no infinito." })] }),
    ]
    await prepare()
    expect(shown()).toEqual(titles)
  })
})

test('after a typo is corrected, the search finds the same thread again', async () => {
  state.threads = [thread('conversa', 1, { messages: [newMessage({ role: 'user', content: 'um girassol' })] })]
  await prepareSearch()
  const found = ['gir', 'girx', 'girxa', 'gir', 'gira', 'xa'].map(typed => {
    state.currentSearch = typed
    return shown().length
  })
  expect(found).toEqual([1, 0, 0, 1, 1, 0])
})

test('a message that arrives after `prepareSearch` is found, too', async () => {
  const one = thread('conversa', 1)
  state.threads = [one]
  state.currentSearch = 'girassol'
  await prepareSearch()
  expect(shown()).toEqual([])
  one.messages.push(newMessage({ role: 'user', content: 'um girassol' }))
  expect(shown()).toEqual(['conversa'])
})

test('pinned threads come first, then those with the newest messages, whichever was edited last', () => {
  const written = (ts: number) => ({ messages: [newMessage({ role: 'user', content: '', ts })] })
  state.threads = [
    thread('editada agora', 90, written(10)),
    thread('escrita agora', 20, written(80)),
    thread('sem data', Number.NaN, { updatedTs: undefined, updatedAt: '?' }),
    thread('fixada', 5, { ...written(5), pinned: true }),
  ]
  state.threads[2].updatedTs = Number.NaN
  expect(shown()).toEqual(['fixada', 'escrita agora', 'editada agora', 'sem data'])
})

const branch = (title: string, ts: number, code: string) => thread(title, ts, { branchOf: { code, title: code } })

test.each<[string, () => Thread[], string[]]>([
  [
    'follow their origin in their own order',
    () => [thread('a', 4), thread('b', 3), branch('b1', 1, 'b'), branch('b2', 9, 'b')],
    ['a', 'b', 'b2', 'b1'],
  ],
  [
    'keep their place if their origin is not in the list',
    () => [thread('a', 4), branch('x1', 3, 'x'), thread('c', 2)],
    ['a', 'x1', 'c'],
  ],
  [
    'may have branches themselves',
    () => [branch('a11', 9, 'a1'), thread('b', 5), branch('a1', 2, 'a'), thread('a', 1)],
    ['b', 'a', 'a1', 'a11'],
  ],
])('private branches %s', (_, threads, titles) => {
  state.threads = threads()
  expect(shown()).toEqual(titles)
})
