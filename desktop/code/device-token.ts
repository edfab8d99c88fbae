import { readFile, rm, writeFile } from 'node:fs/promises'
import type { VelmoraCode } from '../../common/desktop'
import { DEVICE_TOKEN_PREFIX } from '../../common/devices'
import type { Account } from '../account'
import type { Keychain } from '../window'

interface StoredToken {
  account: string
  token: string
}

/**
 * The token with which the engines call the service for this account. It stays valid after a sign-out, so it is only stored
 * encrypted, never returned to the page, and deleted when the account signs out.
 */
export const newDeviceToken = (file: string, keychain: Keychain, account: Account) => {
  let cached: StoredToken | null = null

  const clear = async () => {
    cached = null
    await rm(file, { force: true })
    return { ok: true as const }
  }
  const read = async (): Promise<StoredToken | null> => {
    const encrypted = await readFile(file).catch(() => null)
    const text = encrypted && (await keychain.decrypt(encrypted))
    return text ? JSON.parse(text) : null
  }
  const get = async () => {
    cached ??= await read()
    if (cached && cached.account === account.id) return cached.token
    // The token belongs to another account, or can't be decrypted. The page then creates a new one.
    await clear()
    return null
  }
  account.onChange(id => void (id === null ? clear() : get()).catch(() => {}))

  const calls = {
    async tokenSet(input) {
      const token = `${input}`.trim()
      if (!token.startsWith(DEVICE_TOKEN_PREFIX) || !account.id) throw new Error('Token de dispositivo inválido.')
      const stored = { account: account.id, token }
      const encrypted = await keychain.encrypt(JSON.stringify(stored))
      if (encrypted) await writeFile(file, encrypted, { mode: 0o600 })
      cached = stored
      return { persistido: !!encrypted }
    },
    tokenHas: async () => !!(await get()),
    tokenClear: clear,
  } satisfies Partial<VelmoraCode>
  return { get, calls }
}
