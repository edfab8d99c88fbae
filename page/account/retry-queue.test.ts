import { expect, test, vi } from 'vitest'
import { state } from '../kernel/state'
import type { User } from './user'

const stored = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => stored.set(key, value),
  removeItem: (key: string) => stored.delete(key),
})
const onlineListeners: (() => unknown)[] = []
vi.stubGlobal('addEventListener', (_: string, listener: () => unknown) => onlineListeners.push(listener))
const { newRetryQueue } = await import('./retry-queue')

const ana = { userId: 'ana' } as User
const bruno = { userId: 'bruno' } as User

test('a failed task holds up no other one, and is retried once its own account is signed in and online', async () => {
  const tried: string[] = []
  let online = false
  const send = newRetryQueue('errand', async task => {
    tried.push(`${state.currentUser!.userId}: ${task}`)
    if (!online && task === 'a') throw new Error('offline')
  })
  state.currentUser = ana
  send('a')
  send('b')
  await vi.waitFor(() => expect(tried).toEqual(['ana: a', 'ana: b']))
  // A request of Ana's ends after she has signed out.
  state.currentUser = bruno
  send('c', ana)
  online = true
  for (const listener of onlineListeners) await listener()
  expect(tried).toHaveLength(2)
  state.currentUser = ana
  for (const listener of onlineListeners) await listener()
  expect(tried.slice(2)).toEqual(['ana: a', 'ana: c'])
  expect(stored.size).toBe(0)
})

test('a task runs even if the device has no room to store it', async () => {
  const tried: string[] = []
  const send = newRetryQueue('another', async task => void tried.push(task))
  state.currentUser = ana
  vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new Error('QuotaExceededError')
  })
  send('a')
  await vi.waitFor(() => expect(tried).toEqual(['a']))
})
