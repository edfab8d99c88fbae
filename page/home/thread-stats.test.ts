import { expect, test } from 'vitest'
import { newMessage } from '../threads/message'
import { type Thread, wholeThread } from '../threads/thread'
import { tagCounts } from './tags'
import { statsOf } from './thread-stats'

const thread = (id: number, fields: Partial<Thread> = {}) => wholeThread({ id, updatedTs: id, ...fields })

test('the submenu lists the ten threads that somebody wrote in last', () => {
  const threads = Array.from({ length: 12 }, (_, id) => thread(id + 1))
  threads[1].messages = [newMessage({ role: 'user', content: '', ts: 100 })]
  threads[11].archived = true
  expect(statsOf(threads).recent.map(({ id }) => id)).toEqual([2, 11, 10, 9, 8, 7, 6, 5, 4, 3])
})

test('threads of the same time keep the order of the list', () => {
  const threads = [3, 1, 2].map(id => thread(id, { updatedTs: 5 }))
  expect(statsOf(threads).recent.map(({ id }) => id)).toEqual([3, 1, 2])
})

test('archived threads count neither in their folder, nor as favourites, nor for their tags', () => {
  const threads = [
    thread(1, { folder: 'a', tags: ['x', 'y'] }),
    thread(2, { folder: 'a', fav: true, archived: true, tags: ['y'] }),
    thread(3, { folder: 'b', fav: true, tags: ['z', 'x', 'z'] }),
  ]
  const { inFolder, favorites } = statsOf(threads)
  expect([...inFolder]).toEqual([
    ['a', 1],
    ['b', 1],
  ])
  expect(favorites).toBe(1)
  expect(tagCounts(threads)).toEqual([
    ['x', 2],
    ['z', 2],
    ['y', 1],
  ])
})
