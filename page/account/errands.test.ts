import { expect, test, vi } from 'vitest'
import { state } from '../kernel/state'
import type { User } from './user'

const stored = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => stored.set(key, value),
  removeItem: (key: string) => stored.delete(key),
})
const chances: (() => unknown)[] = []
vi.stubGlobal('addEventListener', (_: string, chance: () => unknown) => chances.push(chance))
const { newErrands } = await import('./errands')

const ana = { userId: 'ana' } as User
const bruno = { userId: 'bruno' } as User

test('a failed errand holds up no other one, and is retried once its own account is signed in and online', async () => {
  const asked: string[] = []
  let online = false
  const send = newErrands('errand', async what => {
    asked.push(`${state.currentUser!.userId}: ${what}`)
    if (!online && what === 'a') throw new Error('offline')
  })
  state.currentUser = ana
  send('a')
  send('b')
  await vi.waitFor(() => expect(asked).toEqual(['ana: a', 'ana: b']))
  // A request of Ana's ends after she has signed out.
  state.currentUser = bruno
  send('c', ana)
  online = true
  for (const chance of chances) await chance()
  expect(asked).toHaveLength(2)
  state.currentUser = ana
  for (const chance of chances) await chance()
  expect(asked.slice(2)).toEqual(['ana: a', 'ana: c'])
  expect(stored.size).toBe(0)
})

test('an errand is carried out even if the device has no room to store it', async () => {
  const asked: string[] = []
  const send = newErrands('another', async what => void asked.push(what))
  state.currentUser = ana
  vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new Error('QuotaExceededError')
  })
  send('a')
  await vi.waitFor(() => expect(asked).toEqual(['a']))
})
