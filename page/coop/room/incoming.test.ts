import type { DataSnapshot } from 'firebase/database'
import { expect, test, vi } from 'vitest'
import { state } from '../../kernel/state'
import { newMessage } from '../../threads/message'
import { wholeThread } from '../../threads/thread'
import { followMessages } from './incoming'
import type { Room } from './room'
import { fromRoomMessage } from './room-message'
import type { CoopSession, Participant } from './session'

vi.stubGlobal('document', { hidden: true })

const people = [
  { id: 'u_ana', name: 'Ana', color: '#111111' },
  { id: 'u_caio', name: 'Caio', color: '#222222' },
] as Participant[]

/** The texts in a thread after these records have arrived from its room, in the order of their keys. */
const textsAfter = async (
  stored: Record<string, object>,
  held = [newMessage({ role: 'user', content: 'Aqui', mid: 'x' })],
) => {
  const thread = wholeThread({ id: 1, coopGuest: true, messages: held })
  const session = { thread, selfId: 'u_bia', participants: people, meta: {}, room: null } as unknown as CoopSession
  state.coopSession = session
  const live = {
    onChildChanged: () => () => {},
    onChildAdded(_: unknown, follow: (child: DataSnapshot) => void) {
      for (const [key, sent] of Object.entries(stored)) follow({ key, val: () => sent } as unknown as DataSnapshot)
      return () => {}
    },
  }
  followMessages(session, { live, at: () => null, onEnd: [] } as unknown as Room)
  await Promise.resolve()
  return thread.messages.map(({ content, coopName }) => (coopName ? `${coopName}: ${content}` : content))
}

const says = (by: string, content: string, ts: number, more = {}) => ({
  role: 'user',
  mid: content.toLowerCase(),
  content,
  coopAuthor: `u_${by}`,
  ts,
  ...more,
})

test('nobody in a room can use another participant’s name or take the place of an earlier message', async () => {
  expect(
    await textsAfter({
      '-A': says('caio', 'Falso', 9, { mid: 'um', coopName: 'Ana' }),
      '-B': says('caio', 'Três', 3, { coopName: 'Ana', coopColor: '#111111' }),
      '-C': says('ana', 'Um', 1),
      '-D': says('ana', 'Dois', 2, { quoted: true, coopName: 'Davi' }),
    }),
  ).toEqual(['Aqui', 'Ana: Um', 'Davi: Dois', 'Caio: Três'])
})

test('a late answer stands below its prompt, above what the reader has asked alone since then', async () => {
  const when = says('ana', 'Quando?', 1, { mid: 'quando' })
  const alone = [newMessage({ role: 'user', content: 'Só eu?' }), newMessage({ role: 'ai', content: 'Só você.' })]
  expect(
    await textsAfter(
      {
        '-A': when,
        '-B': says('caio', 'Onde?', 2, { mid: 'onde' }),
        '-C': says('caio', 'Aqui.', 3, { role: 'ai', mid: 'aqui', after: 'onde' }),
        '-D': says('ana', 'Hoje.', 4, { role: 'ai', mid: 'r', after: 'quando' }),
      },
      [newMessage(when), ...alone],
    ),
  ).toEqual(['Quando?', 'Ana: Hoje.', 'Só eu?', 'Só você.', 'Caio: Onde?', 'Caio: Aqui.'])
})

test.each([
  [3, 3],
  [99, 7],
])('a message with the time %i that reached the room at 7 shows %i', (saidTs, shown) => {
  expect(fromRoomMessage('-A', says('ana', 'Um', 7, { saidTs }), { selfId: 'u_bia', room: null })?.ts).toBe(shown)
})

test('only a newer answer to the same person replaces the one in the thread', async () => {
  const held = (changedTs: number, coopReplyTo = 'u_ana') => [
    newMessage({ role: 'ai', content: 'Velha', mid: 'r', ts: 1, changedTs, coopReplyTo }),
  ]
  const anew = { '-A': says('ana', 'Nova', 1, { role: 'ai', mid: 'r', changedTs: 5 }) }
  expect(await textsAfter(anew, held(4))).toEqual(['Ana: Nova'])
  expect(await textsAfter(anew, held(6))).toEqual(['Velha'])
  expect(await textsAfter(anew, held(4, 'u_caio'))).toEqual(['Velha'])
})

test('a hidden message that an older version stored as empty gets its text once it is shown', async () => {
  const held = [newMessage({ role: 'user', content: '', mid: 'um', coopAuthor: 'u_ana' })]
  const hidden = { role: 'user', mid: 'um', coopAuthor: 'u_ana', ts: 1 }
  expect(await textsAfter({ '-A': hidden }, held)).toEqual([''])
  expect(await textsAfter({ '-A': hidden, '-B': says('ana', 'Um', 2) }, held)).toEqual(['Ana: Um'])
})

test('an answer that somebody got alone stays visible, with the room’s answer as its earlier version', async () => {
  const own = newMessage({ role: 'ai', content: 'Só minha', mid: 'r', ts: 1 })
  await textsAfter({ '-A': says('ana', 'Da sala', 1, { role: 'ai', mid: 'r' }) }, [own])
  expect(own).toMatchObject({ content: 'Só minha', earlier: [{ content: 'Da sala', coopAuthor: 'u_ana' }] })
  await textsAfter({ '-A': says('ana', 'Nova da sala', 1, { role: 'ai', mid: 'r', changedTs: 5 }) }, [own])
  expect(own).toMatchObject({ content: 'Só minha', earlier: [{ content: 'Nova da sala' }] })
})
