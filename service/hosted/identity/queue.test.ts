import { expect, test } from 'vitest'
import { openQueue } from './queue'

test('many requests of one caller only delay each other, and when too many wait, the last of them is refused', async () => {
  const queue = openQueue(6)
  const done: string[] = []
  const ask = (name: string, ...names: string[]) =>
    queue({ isKnown: false, names: names.map(name => ({ name, size: 1 })) }, new Error('too many'), async () => {
      await new Promise(setImmediate)
      done.push(name)
    }).catch(() => done.push(`not ${name}`))
  const crowd = ['a1', 'a2', 'a3', 'a4', 'a5', 'b1', 'b2', 'a6'].map(name => ask(name, name[0]!))
  const owner = ask('owner', 'her home', 'ana@example.com')
  await Promise.all([...crowd, owner])
  // Two are served at a time, and six may wait.
  expect(done).toEqual(['not a6', 'a1', 'a2', 'b1', 'owner', 'b2', 'a3', 'a4', 'a5'])
})

test('many callers in one wide network only delay each other, and known callers wait for none of them', async () => {
  const queue = openQueue(100)
  const done: string[] = []
  const ask = (name: string, names: [name: string, size: number][], isKnown = false) =>
    queue({ isKnown, names: names.map(([name, size]) => ({ name, size })) }, new Error('too many'), async () => {
      await new Promise(setImmediate)
      done.push(name)
    }).catch(() => {})
  const crowd = Array.from({ length: 1000 }, (_, i) =>
    ask('crowd', [
      [`${i}`, 1],
      ['wide', 4],
    ]),
  )
  const others = [ask('newcomer', [['home', 1]]), ask('known', [['device', 1]], true)]
  await Promise.all([...crowd, ...others])
  expect(done.slice(0, 6)).toEqual(['crowd', 'crowd', 'known', 'crowd', 'crowd', 'newcomer'])
  expect(done).toHaveLength(102)
})

test('refused requests use up no turns of others in the same wide network', async () => {
  const queue = openQueue(10)
  const ask = (names: [name: string, size: number][]) =>
    queue({ isKnown: false, names: names.map(([name, size]) => ({ name, size })) }, new Error('too many'), async () => {
      await new Promise(setImmediate)
      return 'done'
    }).catch(() => 'refused')
  const crowd = Array.from({ length: 1000 }, (_, i) =>
    ask([
      [`${i}`, 1],
      ['wide', 4],
      ['widest', 16],
    ]),
  )
  const phone = ask([
    ['phone', 1],
    ['widest', 16],
  ])
  expect(await phone).toBe('done')
  await Promise.all(crowd)
})

test('a known caller with many requests keeps nobody out, known or not', async () => {
  const queue = openQueue(20)
  const done: string[] = []
  const ask = (name: string, isKnown = true) =>
    queue({ isKnown, names: [{ name, size: 1 }] }, new Error('too many'), async () => {
      await new Promise(setImmediate)
      done.push(name)
    }).catch(() => {})
  const crowd = Array.from({ length: 100 }, () => ask('greedy'))
  const newcomer = ask('newcomer', false)
  crowd.push(...Array.from({ length: 100 }, () => ask('greedy')))
  await Promise.all([...crowd, newcomer, ask('colleague')])
  expect(done.slice(0, 4).sort()).toEqual(['colleague', 'greedy', 'greedy', 'newcomer'])
})
