import { expect, test } from 'vitest'
import { applyChanges, hasConflict, mergeText } from './concurrent-edits'

const before = { site: 'a', setor: 'b', times: ['TI'] }

test.each<[string, object, object, joined: object, collides: boolean]>([
  ['different entries', { site: 'x' }, { setor: 'y' }, { site: 'x', setor: 'y' }, false],
  ['one entry, in the same way', { site: 'x' }, { site: 'x' }, { site: 'x' }, false],
  ['one entry, in two ways', { site: 'x' }, { site: 'y' }, { site: 'x' }, true],
  ['a list', { times: [] }, { times: ['RH'] }, { times: [] }, true],
  ['by the other person only', {}, { times: ['RH'] }, { times: ['RH'] }, false],
])('merges the changes of two people: %s', (_, mine, theirs, joined, collides) => {
  const [own, now] = [
    { ...before, ...mine },
    { ...before, ...theirs },
  ]
  expect(applyChanges(now, before, own)).toEqual({ ...before, ...joined })
  expect(hasConflict(before, own, now)).toBe(collides)
})

test.each([
  ['Seja breve.', 'Cite fontes.', 'Seja breve.\n\nCite fontes.'],
  ['Seja breve.\nCite fontes.', 'Seja breve.\nUse listas.\n\nSim.', 'Seja breve.\nCite fontes.\n\nUse listas.\n\nSim.'],
  ['Seja breve.', 'Seja breve.\nUse listas.', 'Seja breve.\nUse listas.'],
  ['Seja breve.\nCite fontes.', 'Cite fontes.\nSeja breve.', 'Seja breve.\nCite fontes.'],
])('merging %j and %j keeps each line once', (one, other, both) => {
  expect(mergeText(one, other)).toBe(both)
})
