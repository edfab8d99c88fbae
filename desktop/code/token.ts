import { readFile, rm, writeFile } from 'node:fs/promises'
import type { VelmoraCode } from '../../common/desktop'
import { DEVICE_TOKEN } from '../../common/devices'
import type { Account } from '../account'
import type { Keychain } from '../window'

interface Kept {
  account: string
  token: string
}

/**
 * The token with which the engines call the service for this account. It stays valid after a sign-out, so it is only stored
 * encrypted, never returned to the page, and deleted when the account signs out.
 */
export const newDeviceToken = (file: string, keychain: Keychain, account: Account) => {
  let memory: Kept | null = null

  const clear = async () => {
    memory = null
    await rm(file, { force: true })
    return { ok: true as const }
  }
  const read = async (): Promise<Kept | null> => {
    const sealed = await readFile(file).catch(() => null)
    const text = sealed && (await keychain.unseal(sealed))
    return text ? JSON.parse(text) : null
  }
  const get = async () => {
    memory ??= await read()
    if (memory && memory.account === account.id) return memory.token
    // The token belongs to another account, or can't be decrypted. The page then creates a new one.
    await clear()
    return null
  }
  account.onChange(id => void (id === null ? clear() : get()).catch(() => {}))

  const calls = {
    async tokenSet(given) {
      const token = `${given}`.trim()
      if (!token.startsWith(DEVICE_TOKEN) || !account.id) throw new Error('Token de dispositivo inválido.')
      const kept = { account: account.id, token }
      const sealed = await keychain.seal(JSON.stringify(kept))
      if (sealed) await writeFile(file, sealed, { mode: 0o600 })
      memory = kept
      return { persistido: !!sealed }
    },
    tokenHas: async () => !!(await get()),
    tokenClear: clear,
  } satisfies Partial<VelmoraCode>
  return { get, calls }
}
