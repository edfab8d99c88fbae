import { beforeEach, expect, test, vi } from 'vitest'
import { state } from '../kernel/state'
import { assignThreadToFolder, onThreadAction, pinThread, removeThread, tagThread, updateThread } from './actions'
import { type Thread, wholeThread } from './thread'

// Deleting what belongs to a thread needs a browser.
vi.mock('./leftovers')

let origin: Thread
let older: Thread
let newer: Thread

beforeEach(() => {
  const branchOf = { code: 'ORIGEM', title: '' }
  origin = wholeThread({ id: 1, title: 'Origem', code: 'ORIGEM', privateBranch: { code: 'NOVO01', criadoEm: 1 } })
  older = wholeThread({ id: 2, code: 'VELHO1', branchOf })
  newer = wholeThread({ id: 3, code: 'NOVO01', branchOf })
  state.threads = [origin, older, newer]
})

test('an origin and its private branch are pinned together', async () => {
  await pinThread(3, true)
  expect([origin.pinned, newer.pinned]).toEqual([true, true])
  await pinThread(1, false)
  expect([origin.pinned, newer.pinned]).toEqual([false, false])
})

test('an origin drops its link to a private branch when that branch is deleted, not when an older one is', async () => {
  await removeThread(2)
  expect(origin.privateBranch?.code).toBe('NOVO01')
  await removeThread(3)
  expect(origin.privateBranch).toBeUndefined()
  expect(state.threads).toEqual([origin])
})

test('a private branch outlives its origin', async () => {
  await removeThread(1)
  expect(state.threads).toEqual([older, newer])
})

test('moving a thread to its own project adds no history entry, and an empty title is ignored', async () => {
  state.folders = [{ id: 'f', name: 'Viagem', icon: 'folder', color: '#000' }]
  const told: number[] = []
  onThreadAction(({ id }) => told.push(id))
  await assignThreadToFolder(1, 'f')
  await assignThreadToFolder(1, 'f')
  expect(origin.folder).toBe('f')
  expect(origin.logs.map(({ text }) => text)).toEqual(['Movida para o projeto: Viagem'])
  await updateThread(1, 'title', ' ')
  expect(origin.title).toBe('Origem')
  expect(told).toEqual([1, 1, 1])
})

test.each([
  ['added and removed elsewhere', 'a b', 'b c', 'a b d', 'b d c'],
  ['the first ones', '', 'c', 'd', 'd c'],
  ['removed in both places', 'a b', 'b', 'b', 'b'],
])('a change of tags that others have changed since they were shown: %s', async (_, ...lists) => {
  const [seen, now, chosen, expected] = lists.map(names => names.split(' ').filter(Boolean))
  origin.tags = now
  await tagThread(1, chosen, seen)
  expect(origin.tags).toEqual(expected)
  // Without `known`, the chosen tags replace all others.
  await tagThread(1, chosen)
  expect(origin.tags).toEqual(chosen)
})
