import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newAccount } from '../account'
import { newProject } from '../fixture'
import type { Keychain } from '../window'
import { newDeviceToken } from './device-token'

/** A fake keychain. It can't decrypt what one with another name has encrypted. */
const keychain = (name: string): Keychain => ({
  encrypt: async text => Buffer.from(name + Buffer.from(text).toString('base64')),
  decrypt: async encrypted =>
    `${encrypted}`.startsWith(name) ? Buffer.from(`${encrypted}`.slice(name.length), 'base64').toString() : null,
})

const { home } = newProject()
const file = join(home, 'device-token.bin')

/** A start of the program in which this person is signed in. */
const start = (person: string | null, chain: Keychain = keychain('A')) => {
  const { account, set } = newAccount()
  const token = newDeviceToken(file, chain, account)
  set(person)
  return { ...token.calls, get: token.get, set }
}

test('a device token is stored encrypted until its account signs out', async () => {
  const first = start('ana')
  await expect(first.tokenSet('outro_123')).rejects.toThrow('Token de dispositivo inválido.')
  expect(await first.tokenHas()).toBe(false)
  expect(await first.tokenSet('  vel_123 ')).toEqual({ persistido: true })
  expect(readFileSync(file, 'utf8')).not.toContain('vel_123')

  const later = start('ana')
  expect(await later.get()).toBe('vel_123')
  later.set(null)
  expect(await later.get()).toBeNull()
  await expect.poll(() => existsSync(file)).toBe(false)
})

test.each([
  ['somebody else', 'bruno', keychain('A')],
  ['another keychain', 'ana', keychain('B')],
])('%s can’t read the token, which is then deleted', async (_, person, chain) => {
  await start('ana').tokenSet('vel_123')
  expect(await start(person, chain).get()).toBeNull()
  expect(existsSync(file)).toBe(false)
})

test('without a keychain the token is never written', async () => {
  const none: Keychain = { encrypt: async () => null, decrypt: async () => null }
  const running = start('ana', none)
  expect(await running.tokenSet('vel_123')).toEqual({ persistido: false })
  expect([await running.tokenHas(), existsSync(file)]).toEqual([true, false])
})
