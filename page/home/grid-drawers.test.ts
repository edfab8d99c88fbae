import { expect, test } from 'vitest'
import { parseLocaleDateMs, wholeThread } from '../threads/thread'
import { threadDateBucket, threadDrawers } from './grid-drawers'

const present = parseLocaleDateMs('30/12/2026, 12:00:00')
const HOUR = 3_600_000

test.each([
  [-5, 'recent', 'Recentes', 0],
  [23, 'recent', 'Recentes', 0],
  [25, 'days3', '3 dias anteriores', 1],
  [95, 'days3', '3 dias anteriores', 1],
  [97, 'fortnight', 'Últimas 2 semanas', 2],
  [359, 'fortnight', 'Últimas 2 semanas', 2],
  [15 * 24, 'm_2026_11', 'Dezembro de 2026', 100],
  [24 * 365, 'm_2025_11', 'Dezembro de 2025', 112],
  [Number.NaN, 'older', 'Mais antigas', 9999],
])('a thread from %s hours ago is in the drawer %s', (hours, key, name, order) => {
  const bucket = threadDateBucket(present - hours * HOUR, present)
  expect([bucket.key, bucket.name, bucket.order]).toEqual([key, name, order])
})

test('drawers are sorted by time, and the threads in them keep the order of the list', () => {
  const thread = (id: number, hours: number) => wholeThread({ id, updatedTs: present - hours * HOUR })
  const drawers = threadDrawers([thread(1, 900), thread(2, 1), thread(3, 30), thread(4, 2)], present)
  expect(drawers.map(({ key, threads }) => [key, threads.map(({ id }) => id)])).toEqual([
    ['recent', [2, 4]],
    ['days3', [3]],
    ['m_2026_10', [1]],
  ])
})
