import { expect, test } from 'vitest'
import { type MemoryShare, memoryShare } from './memory'
import { pause, shouldPause } from './pause'

const work = (time: number) => {
  shouldPause()
  const end = performance.now() + time
  while (performance.now() < end);
}

test('an account that used much time still gets its turn beside endless work of the service', async () => {
  let isDone = false
  let rounds = 0
  const endless = async () => {
    for (; !isDone && rounds < 100; rounds++) {
      await pause()
      work(1)
    }
  }
  const person = async () => {
    for (let i = 0; i < 5; i++) {
      work(5)
      await pause()
    }
    isDone = true
  }
  const share = { requester: () => ({ kind: 'accounts', name: 'ana' }) } as MemoryShare
  await Promise.all([endless(), memoryShare.run(share, person)])
  expect(rounds).toBeLessThan(20)
})
