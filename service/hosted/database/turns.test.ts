import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { newLane, takeTurns } from './turns'

test('a write is served while others read on and on', async () => {
  const turns = takeTurns({ commit: async () => {} } as unknown as Parameters<typeof takeTurns>[0], async () => {})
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
