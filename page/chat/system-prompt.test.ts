import { afterEach, expect, test } from 'vitest'
import type { User } from '../account/user'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { newMessage } from '../threads/message'
import { type Thread, wholeThread } from '../threads/thread'
import { CODE_SYSTEM_PROMPT, SYSTEM_PROMPT } from './instructions'
import type { ModelRequest } from './request'
import { getSystemPromptForMode, withSystemPrompt } from './system-prompt'

const request = (thread: Partial<Thread> | null, mode = 'texto') =>
  ({ thread: thread && wholeThread(thread), mode }) as ModelRequest

/** The blocks that follow the mode's own prompt and the language. */
const contextOf = (thread: Partial<Thread> | null) => {
  const [, context = ''] = getSystemPromptForMode(request(thread)).split(/\n\n(?==== )/, 2)
  return context
}

const people = (...names: string[]) => {
  services.coop = {
    coopIsActive: () => true,
    roomOf: () => 'ABCD2345',
    isReadByOthers: () => true,
    readersOf: () => 'others',
    hostLang: () => 'es',
    coopParticipants: () => names.map(name => ({ id: name, name: name.replace('*', ''), guest: name.endsWith('*') })),
  } as unknown as typeof services.coop
}

Object.assign(state, { orgPromptExtra: '', promptForOthers: '', currentUser: null })
afterEach(() => {
  Object.assign(state, { orgPromptExtra: '', promptForOthers: '', currentUser: null })
  delete services.coop
  delete services.skills
})

test('the system prompt goes from what all requests share to what only this thread has', () => {
  state.orgPromptExtra = '  Cite a política interna.  '
  services.skills = { getStyleDirectiveBlock: () => '\n\nEstilo: curto.' } as unknown as typeof services.skills
  const text = getSystemPromptForMode(request({ directive: 'Só poesia.' }, 'codigo'))
  const places = [
    CODE_SYSTEM_PROMPT,
    '\n\nInstruções adicionais da sua organização (elas complementam as regras acima, não as substituem):\nCite a política interna.',
    '\n\nEstilo: curto.\n\nIDIOMA — ',
    '\n\n=== Contexto desta thread ===\nInstrução que a pessoa definiu para ESTA thread (siga sempre aqui):\nSó poesia.\n(PRIORIDADE:',
  ].map(part => text.indexOf(part))
  expect(places).toEqual([0, ...places.slice(1).sort((a, b) => a - b)])
  expect(places.every(at => at >= 0)).toBe(true)
  expect(getSystemPromptForMode(request({}, 'modo-novo')).startsWith(SYSTEM_PROMPT)).toBe(true)
  // Where people outside of the company read the answer, its internal instructions are left out.
  people('Ana', 'Bia*')
  state.promptForOthers = 'Seja breve.'
  expect(getSystemPromptForMode(request({}))).toMatch(/Seja breve\.(?!.*política interna)/s)
})

test.each<[string, Partial<Thread>, string[], string[]]>([
  [
    'the name and instruction of the creator, as stored with the thread',
    { userContext: { name: 'Ana', context: 'Sou designer.' } },
    ['Nome da pessoa: Ana', 'aqui):\nSou designer.'],
    [],
  ],
  [
    'no instruction that the person has emptied',
    { userContext: { name: 'Ana', context: 'Sou designer.' }, directive: '' },
    ['Nome da pessoa: Ana'],
    ['designer'],
  ],
  [
    'the signed-in person, if an older thread has no creator',
    {},
    ['Nome da pessoa: Caio', 'aqui):\nGosto de tabelas.'],
    [],
  ],
  [
    'the summary of the conversation so far',
    { userContext: { name: '', context: '' }, autoResumo: { texto: ' Falamos de março. ', ate: 9, em: 1 } },
    ['Resumo automático da conversa até aqui:\nFalamos de março.'],
    ['Nome da', 'Instrução'],
  ],
])('the system prompt contains %s', (_, thread, held, absent) => {
  state.currentUser = { name: 'Caio', email: 'caio@exemplo.com', context: 'Gosto de tabelas.' } as User
  for (const text of held) expect(contextOf(thread)).toContain(text)
  for (const text of absent) expect(contextOf(thread)).not.toContain(text)
})

test('a thread without anything of its own adds no block', () => {
  expect(contextOf({ userContext: { name: '', context: ' ' } })).toBe('')
})

test('in a room, the model is told who speaks, and nothing that only one person may read', () => {
  const thread = (coopName?: string) => ({
    userContext: { name: 'Ana', context: 'Sou designer.' },
    autoResumo: { texto: 'Falamos a sós.', em: 1 },
    messages: [newMessage({ role: 'user', content: 'Oi', coopName })],
  })
  people('Ana', 'Beto*')
  const text = getSystemPromptForMode(request(thread('Beto')))
  expect(text).toContain('IDIOMA — regla obligatoria')
  expect(text).toContain('Nome de quem criou esta thread: Ana')
  expect(text).toContain('ATENÇÃO: quem está falando agora é Beto')
  expect(text).toContain('Trabalham juntos nesta thread: Ana, Beto (convidado sem conta).')
  expect(text).toContain('Beto é convidado temporário')
  expect(text).not.toMatch(/designer|a sós/)
  expect(getSystemPromptForMode(request(thread('Ana')))).not.toMatch(/ATENÇÃO|temporário/)
  // A guest's own copy of the thread doesn't make them its creator.
  const copy = { ...thread('Beto'), userContext: { name: 'Beto', context: '' }, coopGuest: true }
  expect(getSystemPromptForMode(request(copy))).not.toContain('Nome de quem criou')
  people('Ana')
  expect(getSystemPromptForMode(request(thread('Ana')))).not.toContain('CO-OP')
})

test('language and date come last in a request', () => {
  const list = withSystemPrompt([{ role: 'user', content: 'Oi' }], request({}))
  expect(list.map(({ role, content }) => `${role} ${content.slice(0, 12)}`)).toEqual([
    'system Você é o Vel',
    'user Oi',
    'system IDIOMA — reg',
    'system Data e hora ',
  ])
})
