import { expect, test } from 'vitest'
import { isLong, rest } from './breath'
import { answering, type Share } from './memory'

const work = (time: number) => {
  isLong()
  const end = performance.now() + time
  while (performance.now() < end);
}

test('an account that used much time still gets its turn beside endless work of the service', async () => {
  let isDone = false
  let rounds = 0
  const endless = async () => {
    for (; !isDone && rounds < 100; rounds++) {
      await rest()
      work(1)
    }
  }
  const person = async () => {
    for (let i = 0; i < 5; i++) {
      work(5)
      await rest()
    }
    isDone = true
  }
  const share = { whose: () => ({ kind: 'accounts', name: 'ana' }) } as Share
  await Promise.all([endless(), answering.run(share, person)])
  expect(rounds).toBeLessThan(20)
})
