import { expect, test } from 'vitest'
import { openQueue } from './queue'

test('whoever asks for much waits for themselves, and of too many the last ones of theirs go', async () => {
  const queue = openQueue(6)
  const done: string[] = []
  const ask = (name: string, ...names: string[]) =>
    queue(names, new Error('too many'), async () => {
      await new Promise(setImmediate)
      done.push(name)
    }).catch(() => done.push(`not ${name}`))
  const crowd = ['a1', 'a2', 'a3', 'a4', 'a5', 'b1', 'b2', 'a6'].map(name => ask(name, name[0]!))
  const owner = ask('owner', 'her home', 'ana@example.com')
  await Promise.all([...crowd, owner])
  // Two work at a time, and six wait.
  expect(done).toEqual(['not a6', 'a1', 'a2', 'b1', 'owner', 'b2', 'a3', 'a4', 'a5'])
})
