import { beforeEach, expect, test } from 'vitest'
import { state } from '../kernel/state'
import { directiveIn, getStyleDirectiveBlock, learningPrompt, type StyleProfile } from './style'

const profile = (fields: Partial<StyleProfile>) => {
  state.styleProfile = { samples: [], directive: '', count: 0, sinceRegen: 0, tone: '', ...fields }
}
beforeEach(() => profile({}))

test('what was chosen stands before what was learnt', () => {
  expect(getStyleDirectiveBlock()).toBe('')
  profile({ tone: 'pirata', directive: 'Seja breve.' })
  expect(getStyleDirectiveBlock()).toMatch(
    /^\n\n=== Estilo de fala escolhido pela pessoa: Pirata ===\n.+\n\n=== Preferências de estilo desta pessoa \(aprendidas com o uso\) ===\nSeja breve\.\n\(Se algo .+\n\(Aplique naturalmente/,
  )
  profile({ tone: 'de-um-programa-mais-novo' })
  expect(getStyleDirectiveBlock()).toBe('')
})

const samples = (...stars: number[]) => stars.map((r, ts) => ({ r, t: `Resposta ${ts} ${'x'.repeat(400)}`, ts }))

test('ratings teach only where they say something', () => {
  expect(learningPrompt(samples(3, 3, 3))).toBeNull()
  const prompt = learningPrompt(samples(5, 1, ...Array(9).fill(4)))!
  expect(prompt).toContain(`[1/5] "Resposta 1 ${'x'.repeat(289)}"\n`)
  // The last eight of a kind.
  expect(prompt).not.toContain('Resposta 0')
  expect(prompt).not.toContain('medianas')
})

test.each([
  ['Claro!\n```json\n{"diretriz": " Seja breve. "}\n```', 'Seja breve.'],
  [`{"diretriz": "${'a'.repeat(1000)}"}`, 'a'.repeat(900)],
  ['{"diretriz": ["Seja breve."]}', ''],
  ['Seja breve.', ''],
])('a directive is read from %s', (answer, directive) => {
  expect(directiveIn(answer)).toBe(directive)
})
