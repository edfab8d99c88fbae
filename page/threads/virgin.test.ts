import { expect, test } from 'vitest'
import { type Thread, wholeThread } from './thread'
import { isVirginThread } from './virgin'

test.each<[string, Partial<Thread>, boolean]>([
  ['a new thread', {}, true],
  ['one named by an English device', { title: 'New thread' }, true],
  ['one made in a folder', { title: 'Nova Thread — Trabalho' }, true],
  ['with spaces for a description', { desc: '  ' }, true],
  ['with a greeting', { messages: [{ mid: 'a', role: 'ai' }] }, true],
  ['without a title', { title: '' }, false],
  ['with a name that only begins alike', { title: 'Nova Threads' }, false],
  ['with a chosen kind', { kind: 'sync' }, false],
  ['with a tag', { tags: ['x'] }, false],
  ['with an instruction', { directive: 'x' }, false],
  ['with a summary that the person wrote', { autoResumo: { texto: 'x', em: 1, manual: true } }, false],
  ['with a prompt', { messages: [{ mid: 'a', role: 'user' }] }, false],
  ['of a room', { coopRoom: 'ABC' }, false],
  ['pinned', { pinned: true }, false],
])('whether a thread counts as unused: %s', (_, fields, virgin) => {
  expect(isVirginThread(wholeThread({ id: 1, title: 'Nova Thread', ...fields }))).toBe(virgin)
})
