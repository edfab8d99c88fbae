import { expect, test, vi } from 'vitest'
import { apiMessagesChatComDiretivas } from '../../chat/history'
import { services } from '../../kernel/services'
import { state } from '../../kernel/state'
import { type ChatMessage, newMessage } from '../../threads/message'
import { wholeThread } from '../../threads/thread'
import { places } from './arriving'
import { heard, othersRead } from './heard'
import type { Session } from './session'

vi.stubGlobal('document', { hidden: true })

const file = { name: 'contas.txt', type: 'Texto', content: 'texto das contas' }
const says = (mid: string, content: string, fields: Partial<ChatMessage> = {}) =>
  newMessage({ mid, role: /^r/.test(mid) ? 'ai' : 'user', content, ...fields } as ChatMessage)

/** What the model gets of Bia's thread in a room where the answer "r1" says "Azul.". */
const told = (messages: ChatMessage[], fields = {}, session: Partial<Session> = {}) => {
  const thread = wholeThread({ id: 1, messages, coopGuest: true, ...fields })
  const participants = [{ id: 'u_ana' }, { id: 'u_bia' }] as Session['participants']
  state.coopSession = { thread, selfId: 'u_bia', participants, meta: { host: 'u_ana' }, ...session } as Session
  places.clear()
  places.set('r1', { key: '-A', ts: 1, text: 'Azul.' })
  services.coop = {
    heard,
    othersRead,
    coopIsActive: () => true,
    coopParticipants: () => participants,
  } as unknown as typeof services.coop
  return apiMessagesChatComDiretivas(thread).map(({ content }) => content)
}

const [fromRoom, own] = [
  { coopAuthor: 'u_ana', coopName: 'Ana' },
  { coopAuthor: 'u_bia', coopName: 'Bia' },
]

test('what a member wrote alone in their copy is nothing for a question in the room', () => {
  const messages = [
    says('p1', 'Que cor?', fromRoom),
    // Asked for anew while they were alone.
    says('r1', 'Vermelho, como o segredo.'),
    says('p2', 'Só entre nós: segredo', { attachedFiles: [file] }),
    says('m1', '', { role: 'mcp', status: 'aprovado', resultado: 'segredo' }),
    says('r2', 'Guardo o segredo.'),
    says('p3', 'Resuma as contas', { ...own, attachedFiles: [file], promptText: 'Resuma as contas' }),
  ]
  expect(told(messages)).toEqual([
    '[Ana] Que cor?',
    'Azul.',
    '[Bia] [Arquivo anexado: "contas.txt" (Texto)]\nConteúdo:\ntexto das contas\n\nResuma as contas',
  ])
  // Nobody else is in a session that runs on this page alone.
  expect(told(messages, {}, { simulated: true }).join()).toContain('segredo')
})

test('a host’s own thread is told as the others read it: files from before the room by their names', () => {
  const messages = [
    says('p1', 'Confira', { attachedFiles: [file], promptText: 'Confira' }),
    says('r2', 'Conferido.'),
    says('r3', 'Pasta vinculada: segredo', { isWorkspaceNotice: true }),
    says('r4', 'Alterações salvas em segredo.ts', { isWorkspaceNotice: true, coopReplyTo: 'u_bia' }),
    says('p2', 'arquivo da pasta', { isWorkspaceContext: true }),
    says('p3', 'E agora?', own),
    // Written in another window, it comes from the device.
    { ...says('p4', 'Só entre nós') },
  ]
  const isHost = {
    meta: { host: 'u_bia' },
    opened: new Map([
      ['p1', true],
      ['r2', true],
      ['r3', true],
    ]),
  }
  expect(told(messages, { coopGuest: false, userContext: { name: 'Bia', context: '' } }, isHost)).toEqual([
    '[Bia] 📎 contas.txt\nConfira',
    'Conferido.',
    '[Bia] E agora?',
    expect.stringContaining('cujo conteúdo você não recebeu'),
  ])
})
