import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { MemoryShare } from '../../memory'
import { newClientQueue, newScheduler } from './scheduler'

const records = { commit: async () => {} } as unknown as Parameters<typeof newScheduler>[0]

test('a write is served while others read without a pause', async () => {
  const scheduler = newScheduler(records, () => {})
  let reads = 200
  const readOn = async () => {
    const queue = newClientQueue()
    while (reads-- > 0) {
      await scheduler.read(queue, () => wait(2))
      // A client asks again once it has the answer.
      await wait(1)
    }
  }
  const readers = Array.from({ length: 4 }, readOn)
  await scheduler.write(newClientQueue(), async () => [])
  await wait(10)
  await scheduler.write(newClientQueue(), async () => [])
  expect(reads).toBeGreaterThan(0)
  reads = 0
  await Promise.all(readers)
})

test('the news of an account with many listeners delays only that account', async () => {
  const ownerOf = (name: string) => newClientQueue({ requester: () => ({ kind: 'accounts', name }) } as MemoryShare)
  const [writer, listener, other] = ['ana', 'ana', 'bia'].map(ownerOf)
  let newsSent = 0
  const scheduler = newScheduler(records, (_, addToOutbox) => {
    for (let i = 0; i < 300; i++) addToOutbox(listener!, () => wait(1).then(() => newsSent++))
  })
  const write = (queue = writer!) => scheduler.write(queue, async () => [])
  await write()
  const own = write().then(() => newsSent)
  await scheduler.read(other!, async () => {})
  expect(newsSent).toBeLessThan(300)
  expect(await own).toBeGreaterThanOrEqual(300)
})
