import { expect, test, vi } from 'vitest'
import { apiMessagesChatComDiretivas } from '../../chat/history'
import { services } from '../../kernel/services'
import { state } from '../../kernel/state'
import { type ChatMessage, newMessage } from '../../threads/message'
import { type Thread, wholeThread } from '../../threads/thread'
import { coopTagOutgoing, isUnshared, roomOf } from './message-rooms'
import { messagesForModel, readersOf } from './messages-for-model'
import type { Session } from './session'
import { shareWithRoom } from './share-with-room'

vi.stubGlobal('document', { hidden: true })

const ROOM = 'ABCD2345'
const file = { name: 'contas.txt', type: 'Texto', content: 'texto das contas' }
const says = (role: 'user' | 'ai', content: string, fields: Partial<ChatMessage> = {}) =>
  newMessage({ role, content, ...fields })
const [fromRoom, own] = [
  { coopRoom: ROOM, coopAuthor: 'u_ana', coopName: 'Ana' },
  { coopRoom: ROOM, coopAuthor: 'u_bia', coopName: 'Bia' },
]

/** Puts Bia into the room of a thread, together with others. */
const enter = (thread: Thread, others = ['ana'], fields: Partial<Session> = {}) => {
  const participants = ['bia', ...others].map(id => ({ id: `u_${id}`, name: id }) as Session['participants'][0])
  const room = { code: ROOM } as Session['room']
  const session = { thread, selfId: 'u_bia', participants, meta: {}, room, hasParticipantList: true, ...fields }
  Object.assign(state, { coopSession: session, answering: null })
  services.coop = {
    messagesForModel,
    roomOf,
    coopIsActive: () => true,
    coopParticipants: () => participants,
  } as unknown as typeof services.coop
}

const textsForModel = (thread: Thread) => apiMessagesChatComDiretivas(thread).map(({ content }) => content)

test('for an answer in a room, the model gets only the room’s messages, with the files of the person who asks', () => {
  const messages = [
    says('user', '📎 plano.pdf\nQue cor?', fromRoom),
    // Bia had the model answer again while she was alone.
    says('ai', 'Vermelho, como o segredo.', { earlier: [says('ai', 'Azul.', { ...fromRoom, coopReplyTo: 'u_ana' })] }),
    says('user', 'Só entre nós: segredo', { attachedFiles: [file] }),
    says('ai', 'Guardo o segredo.'),
    says('user', 'Resuma as contas', { ...own, attachedFiles: [file], promptText: 'Resuma as contas' }),
    says('ai', 'Resumidas.', { coopRoom: ROOM, coopReplyTo: 'u_bia' }),
    says('user', 'De outra sala: segredo', { ...own, coopRoom: 'XYZW2345' }),
    says('user', 'E agora?', own),
  ]
  const thread = wholeThread({ id: 1, coopRoom: ROOM, messages })
  enter(thread)
  expect(textsForModel(thread)).toEqual([
    '[Ana] 📎 plano.pdf\nQue cor?',
    'Azul.',
    '[Bia] [Arquivo anexado: "contas.txt" (Texto)]\nConteúdo:\ntexto das contas\n\nResuma as contas',
    'Resumidas.',
    '[Bia] E agora?',
    expect.stringContaining('cujo conteúdo você não recebeu'),
  ])
  // In a simulated session, nobody else reads the answer.
  enter(thread, [], { simulated: true })
  expect(textsForModel(thread).join()).toContain('segredo')
})

const forBase = { isAnalysis: true, analysis: { scope: 'thread' } as never }
test.each<[string, Partial<ChatMessage>, string | undefined, boolean, string | undefined]>([
  ['one from before the first room', {}, undefined, true, ROOM],
  ['one written alone since the last room, which its person shows', {}, 'XYZW2345', true, ROOM],
  ['one written alone since the last room, which its person keeps', {}, 'XYZW2345', false, undefined],
  ['one from the last room', { coopRoom: 'XYZW2345' }, 'XYZW2345', false, ROOM],
  ['one from the last room, in an older thread', { coopAuthor: 'u_ana' }, 'XYZW2345', false, ROOM],
  ['an analysis for the knowledge base', forBase, undefined, true, undefined],
  ['the greeting of the first thread', { greeting: true }, undefined, true, undefined],
  ['a file that a model read in a linked folder', { isWorkspaceContext: true }, undefined, true, undefined],
])('which room has a message after a new room has opened: %s', (_, fields, coopRoom, all, marked) => {
  const message = says('user', 'Oi', fields)
  shareWithRoom(wholeThread({ id: 1, coopRoom, onbSeed: true, messages: [message] }), ROOM, all ? [message] : [])
  expect(message.coopRoom).toBe(marked)
})

test('a new answer outside of a session belongs to no room', () => {
  const thread = wholeThread({ id: 1, coopRoom: ROOM, messages: [says('ai', 'Azul.', fromRoom)] })
  const answer = { ...thread.messages[0] }
  enter(thread)
  coopTagOutgoing(thread, answer)
  expect([answer.coopRoom, isUnshared(thread, answer)]).toEqual([ROOM, false])
  state.coopSession = null
  coopTagOutgoing(thread, answer)
  expect([answer.coopRoom, isUnshared(thread, answer)]).toEqual([undefined, true])
})

test.each([
  [[], 'others'],
  [['ana'], 'company'],
  [['ana', 'zoe'], 'others'],
])('with %j in the room, an answer is read by: %s', (others, readers) => {
  const thread = wholeThread({ id: 1, coopRoom: ROOM })
  state.colleagues = { list: [{ uid: 'ana', nome: 'Ana' }] }
  enter(thread, others)
  expect(readersOf(thread)).toBe(readers)
  // The list of participants hasn't arrived yet.
  enter(thread, others, { hasParticipantList: undefined })
  expect(readersOf(thread)).toBe('others')
  state.coopSession = null
  expect(readersOf(thread)).toBe('self')
})

test.each([
  ['only messages that the room gets', {}, 'Falamos de azul.'],
  ['an analysis that stays with its person too', { isAnalysis: true }, undefined],
])('whether a new room gets the thread’s summary if that covers %s', (_, fields, texto) => {
  const messages = [says('user', 'Que cor?'), says('ai', 'Azul.', fields)]
  const thread = wholeThread({ id: 1, messages, autoResumo: { texto: 'Falamos de azul.', ate: 2, em: 1 } })
  shareWithRoom(thread, ROOM, messages)
  expect(thread.coopResumo?.texto).toBe(texto)
})
