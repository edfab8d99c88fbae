import { expect, test } from 'vitest'
import { type Message, newTalk, type Transport } from './talk'

test('a flood of messages from a server causes only a few answers', async () => {
  const never = new Promise<void>(() => {})
  const sent: Message[] = []
  const transport: Transport = {
    send(message) {
      sent.push(message)
      return never
    },
  }
  let looks = 0
  newTalk(transport, { name: 'Velmora', version: '1' }, () => {
    looks++
    return never
  })
  for (let id = 1; id <= 1000; id++) {
    transport.hear!({ method: 'notifications/tools/list_changed' })
    transport.hear!({ id, method: 'ping' })
  }
  await new Promise(setImmediate)
  expect([looks, sent.length]).toEqual([1, 20])
})
