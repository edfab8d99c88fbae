import { expect, test } from 'vitest'
import { newMessage } from './message'
import { insertBefore } from './message-indexes'
import { wholeThread } from './thread'

test('stars, favourites and prompts stay with their messages when another message is inserted', () => {
  const [prompt, reply, next] = ['a', 'b', 'c'].map(content => newMessage({ role: 'user', content }))
  const at = (messageIndex: number) => ({ messageIndex, timestamp: '', summary: '', content: '', kind: 'ai' as const })
  const thread = wholeThread({
    messages: [prompt, reply, next],
    activities: [at(0), at(2)],
    favorites: [at(1)],
    ratings: { 0: 3, 1: 5 },
  })
  const card = newMessage({ role: 'mcp' })
  insertBefore(thread, card, reply)
  expect(thread.messages).toEqual([prompt, card, reply, next])
  expect(thread.activities.map(({ messageIndex }) => messageIndex)).toEqual([0, 3])
  expect(thread.favorites[0].messageIndex).toBe(2)
  expect(thread.ratings).toEqual({ 0: 3, 2: 5 })
})
