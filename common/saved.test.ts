import { expect, test } from 'vitest'
import { changedIn, collide } from './saved'

const before = { site: 'a', setor: 'b', times: ['TI'] }

test.each<[string, object, object, joined: object, collides: boolean]>([
  ['different entries', { site: 'x' }, { setor: 'y' }, { site: 'x', setor: 'y' }, false],
  ['one entry, in the same way', { site: 'x' }, { site: 'x' }, { site: 'x' }, false],
  ['one entry, in two ways', { site: 'x' }, { site: 'y' }, { site: 'x' }, true],
  ['a list', { times: [] }, { times: ['RH'] }, { times: [] }, true],
  ['only there', {}, { times: ['RH'] }, { times: ['RH'] }, false],
])('two people change %s', (_, mine, theirs, joined, collides) => {
  const [own, now] = [
    { ...before, ...mine },
    { ...before, ...theirs },
  ]
  expect(changedIn(now, before, own)).toEqual({ ...before, ...joined })
  expect(collide(before, own, now)).toBe(collides)
})
