import { expect, test } from 'vitest'
import { type Message, newTalk, type Transport } from './talk'

test('a server that tells and asks without end gets no more than it waits for', async () => {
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
