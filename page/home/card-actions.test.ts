import { beforeEach, expect, test, vi } from 'vitest'
import { state } from '../kernel/state'
import { type Thread, wholeThread } from '../threads/thread'
import { deleteThread, togglePin } from './card-actions'

// The person says yes to everything.
vi.mock('../kernel/dialog', () => ({ sure: async () => true }))

let origin: Thread
let older: Thread
let newer: Thread

beforeEach(() => {
  globalThis.document ??= { hidden: true } as Document
  const branchOf = { code: 'ORIGEM', title: '' }
  origin = wholeThread({ id: 1, code: 'ORIGEM', privateBranch: { code: 'NOVO01', criadoEm: 1 } })
  older = wholeThread({ id: 2, code: 'VELHO1', branchOf })
  newer = wholeThread({ id: 3, code: 'NOVO01', branchOf })
  state.threads = [origin, older, newer]
})

test('an origin and its private branch are pinned together', () => {
  togglePin(3)
  expect([origin.pinned, newer.pinned]).toEqual([true, true])
  togglePin(1)
  expect([origin.pinned, newer.pinned]).toEqual([false, false])
})

test('an origin forgets its private branch when that one is deleted, not an older one', async () => {
  await deleteThread(2)
  expect(origin.privateBranch?.code).toBe('NOVO01')
  await deleteThread(3)
  expect(origin.privateBranch).toBeUndefined()
  expect(state.threads).toEqual([origin])
})

test('a private branch outlives its origin', async () => {
  await deleteThread(1)
  expect(state.threads).toEqual([older, newer])
})
