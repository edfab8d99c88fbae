import { expect, test } from 'vitest'
import { wholeThread } from '../threads/thread'
import { cardsHeightStyle } from './card-lines'

test('cards that aren’t drawn keep the height of their rows, which depends on the tallest card in each', () => {
  const described = wholeThread({ desc: 'Texto' })
  const full = wholeThread({ desc: 'Texto', tags: ['casa'] })
  const branch = wholeThread({ ...full, kind: 'cofre', branchOf: { code: 'ABC123', title: 'Origem' } })
  expect(cardsHeightStyle([full, described, described, branch, full], true)).toBe(
    '--cards: 6; --more-1: 4; --more-2: 4; --more-3: 3; --more-4: 3',
  )
})
