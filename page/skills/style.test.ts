import { beforeEach, expect, test } from 'vitest'
import { state } from '../kernel/state'
import { getStyleDirectiveBlock, ratingsToLearnFrom } from './style'

const profile = (fields: Partial<typeof state.styleProfile>) => {
  state.styleProfile = { samples: [], directive: '', count: 0, sinceRegen: 0, tone: '', ...fields }
}
beforeEach(() => profile({}))

test('the chosen tone comes before the learnt style', () => {
  expect(getStyleDirectiveBlock()).toBe('')
  profile({ tone: 'pirata', directive: 'Seja breve.' })
  expect(getStyleDirectiveBlock()).toMatch(
    /^\n\n=== Estilo de fala escolhido pela pessoa: Pirata ===\n.+\n\n=== Preferências de estilo desta pessoa \(aprendidas com o uso\) ===\nSeja breve\.\n\(Se algo .+\n\(Aplique naturalmente/,
  )
  profile({ tone: 'de-um-programa-mais-novo' })
  expect(getStyleDirectiveBlock()).toBe('')
})

const samples = (...stars: number[]) => stars.map((r, ts) => ({ r, t: `Resposta ${ts} ${'x'.repeat(400)}`, ts }))

test('a style is learnt only if some ratings are clearly good or bad, and from the last eight of each', () => {
  expect(ratingsToLearnFrom(samples(3, 3, 3))).toBeNull()
  const telling = ratingsToLearnFrom(samples(5, 1, ...Array(9).fill(4)))!
  expect(telling.map(({ stars }) => stars)).toEqual([...Array(8).fill(4), 1])
  expect(telling.at(-1)!.reply).toBe(`Resposta 1 ${'x'.repeat(289)}`)
})
