import { expect, test, vi } from 'vitest'
import { newMessage } from '../../threads/message'
import { wholeThread } from '../../threads/thread'
import { syncRoom } from './outgoing'
import type { CoopSession } from './session'

test('messages that the room refused as too fast are sent again, the others are not', async () => {
  const says = (content: string) => newMessage({ role: 'user', content, coopRoom: 'ABCD2345', coopAuthor: 'u_ana' })
  // Messages from before the room have no author.
  const first = newMessage({ role: 'user', content: 'Um', coopRoom: 'ABCD2345' })
  // An answer that somebody else has sent isn't sent from here.
  const theirs = newMessage({ role: 'ai', content: 'Meio', coopRoom: 'ABCD2345', coopAuthor: 'u_bia' })
  const thread = wholeThread({ id: 1, coopRoom: 'ABCD2345', messages: [first, theirs, says('Dois')] })
  const sentTexts: string[][] = []
  const write = async (records: Record<string, { content: string }>) => {
    sentTexts.push(Object.values(records).map(({ content }) => content))
    if (sentTexts.length === 1) throw new Error('TOO_FAST')
  }
  let keys = 0
  const live = { push: () => ({ key: `-${keys++}` }), serverTimestamp: () => 1 }
  const room = { code: 'ABCD2345', live, at: () => null, write }
  const session = { thread, selfId: 'u_ana', room, isSynced: true } as unknown as CoopSession
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  for (const text of ['Três', 'Quatro']) {
    syncRoom(session)
    await new Promise(done => setTimeout(done))
    thread.messages.push(says(text))
  }
  syncRoom(session)
  expect(sentTexts).toEqual([['Um', 'Dois'], ['Um', 'Dois', 'Três'], ['Quatro']])
})
