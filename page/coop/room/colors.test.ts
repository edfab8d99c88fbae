import { expect, test } from 'vitest'
import { ownColor } from './colors'
import { COOP_COLORS } from './session'

const [host, first, second, third] = COOP_COLORS

test('people who join at the same moment end up with different colours', () => {
  const people: Parameters<typeof ownColor>[0] = {
    host: { color: host, ts: 1 },
    ana: { color: first, ts: 5 },
    bia: { color: first, ts: 4 },
    caio: { color: first, ts: 5 },
  }
  const settled = Object.keys(people).map(id => ownColor(people, id))
  expect(settled).toEqual([host, second, first, third])
})
