import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { Share } from '../../memory'
import { newLane, takeTurns } from './turns'

const records = { commit: async () => {} } as unknown as Parameters<typeof takeTurns>[0]

test('a write is served while others read without a pause', async () => {
  const turns = takeTurns(records, () => {})
  let reads = 200
  const readOn = async () => {
    const lane = newLane()
    while (reads-- > 0) {
      await turns.read(lane, () => wait(2))
      // A client asks again once it has the answer.
      await wait(1)
    }
  }
  const readers = Array.from({ length: 4 }, readOn)
  await turns.write(newLane(), async () => [])
  await wait(10)
  await turns.write(newLane(), async () => [])
  expect(reads).toBeGreaterThan(0)
  reads = 0
  await Promise.all(readers)
})

test('the news of an account with many listeners delays only that account', async () => {
  const ownerOf = (name: string) => newLane({ whose: () => ({ kind: 'accounts', name }) } as Share)
  const [writer, listener, other] = ['ana', 'ana', 'bia'].map(ownerOf)
  let told = 0
  const turns = takeTurns(records, (_, say) => {
    for (let i = 0; i < 300; i++) say(listener!, () => wait(1).then(() => told++))
  })
  const write = (lane = writer!) => turns.write(lane, async () => [])
  await write()
  const own = write().then(() => told)
  await turns.read(other!, async () => {})
  expect(told).toBeLessThan(300)
  expect(await own).toBeGreaterThanOrEqual(300)
})
