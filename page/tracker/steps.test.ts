import { expect, test } from 'vitest'
import { trackerParseSteps, trackerStepsHtml } from './steps'

const texts = (reasoning: string) => trackerParseSteps(reasoning).map(({ text }) => text)
const paragraphs = (count: number) => Array.from({ length: count }, (_, at) => `parte ${at + 1}`).join('\n \n')

test.each([
  ['paragraphs', 'Um.\nDois.\n\n\nTrês.', ['Um.\nDois.', 'Três.']],
  ['lines', 'Um. Dois.\nTrês.', ['Um. Dois.', 'Três.']],
  ['sentences', 'Um. Dois? Três!', ['Um.', 'Dois?', 'Três!']],
  ['one sentence', 'Um só', ['Um só']],
  ['nothing', ' \n\n ', []],
])('a reasoning is split into steps: %s', (_, reasoning, expected) => expect(texts(reasoning)).toEqual(expected))

test('of more than 24 steps, those in the middle are left out', () => {
  expect(texts(paragraphs(24))).toHaveLength(24)
  const cut = texts(paragraphs(30))
  expect(cut).toHaveLength(24)
  expect(cut.slice(11, 14)).toEqual(['parte 12', '… (7 passos intermediários omitidos)', 'parte 20'])
})

test.each([
  ['Ok, li.\n\nOk, li de novo.', ['start', 'step']],
  ['Um\n\nMas portanto sim', ['step', 'conclusion']],
  ['Um\n\nEspera, se for assim', ['step', 'revise']],
  ['Um\n\nTalvez', ['step', 'branch']],
])('the steps of %j are of the kinds %j', (reasoning, kinds) =>
  expect(trackerParseSteps(reasoning).map(({ kind }) => kind)).toEqual(kinds),
)

test('HTML in a reasoning is escaped', () => {
  expect(trackerStepsHtml('<img src=x>\n\n<b>')).not.toMatch(/<(img|b)\b/)
})
