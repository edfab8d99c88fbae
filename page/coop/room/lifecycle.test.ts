import { expect, test, vi } from 'vitest'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { changeDraft } from '../../threads/drafts'
import { newMessage } from '../../threads/message'
import { moveDraft } from '../../threads/open'
import { type Thread, wholeThread } from '../../threads/thread'
import { coopApplyGuestKind, coopEndSession, coopStartSession } from './lifecycle'
import type { CoopSession, Participant } from './session'

vi.mock('../../kernel/toast')

const hello = newMessage({ role: 'ai', greeting: true, content: 'Oi!' })
const fromRoom = newMessage({ role: 'user', content: 'Oi', coopAuthor: 'u_bia' })
const answer = newMessage({ role: 'ai', content: 'Olá', coopReplyTo: 'u_ana' })

test.each<[string, Partial<Thread>, string]>([
  ['only messages of the room', {}, 'sync'],
  [
    'a message that its person wrote alone',
    { messages: [fromRoom, newMessage({ role: 'user', content: 'só aqui' })] },
    'cofre',
  ],
  ['a file', { attachments: [{ name: 'contrato.pdf', type: 'application/pdf' }] }, 'cofre'],
])('the kind of a private copy with %s, after somebody without a model server has joined', (_, fields, kind) => {
  const messages = [hello, fromRoom, answer]
  const thread = wholeThread({ id: 1, kind: 'cofre', coopGuest: true, coopRoom: 'ABCD2345', messages, ...fields })
  const people = [{ localMode: true }, { localMode: false }] as Participant[]
  state.coopSession = { thread, participants: people, meta: {}, selfId: 'u_ana', room: null } as unknown as CoopSession
  coopApplyGuestKind()
  expect(thread.kind).toBe(kind)
})

test('deleting the thread of a session shows no notice that it was saved', () => {
  const thread = wholeThread({ id: 1 })
  const end = (threads: Thread[]) => {
    vi.mocked(coopToast).mockClear()
    Object.assign(state, { threads, coopSession: { thread, participants: [], meta: {}, room: null } })
    coopEndSession()
    return vi.mocked(coopToast).mock.calls.length
  }
  expect([end([thread]), end([])]).toEqual([1, 0])
})

test('an unsent line of the room’s chat doesn’t keep a thread that was deleted on another device', () => {
  changeDraft(1, { roomLines: [{ room: 'ABCD2345', key: 'a', text: 'Já volto' }] })
  expect(moveDraft(wholeThread({ id: 1 }))).toBeUndefined()
})

test('an old thread without a kind gets one when it is shared, which tells its room from one for coding agents', async () => {
  const thread = wholeThread({ id: 1, messages: [newMessage({ role: 'user', content: 'Oi' })] })
  Object.assign(state, { threads: [thread], activeThreadId: 1, coopSession: null })
  await coopStartSession()
  expect(thread.kind).toBe('sync')
})
