import { expect, test } from 'vitest'
import { newRpcConnection, type RpcMessage, type Transport } from './rpc'

test('a flood of messages from a server causes only a few answers', async () => {
  const never = new Promise<void>(() => {})
  const sent: RpcMessage[] = []
  const transport: Transport = {
    send(message) {
      sent.push(message)
      return never
    },
  }
  let refreshes = 0
  newRpcConnection(transport, { name: 'Velmora', version: '1' }, () => {
    refreshes++
    return never
  })
  for (let id = 1; id <= 1000; id++) {
    transport.onMessage!({ method: 'notifications/tools/list_changed' })
    transport.onMessage!({ id, method: 'ping' })
  }
  await new Promise(setImmediate)
  expect([refreshes, sent.length]).toEqual([1, 20])
})
