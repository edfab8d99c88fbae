import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

/** Encrypts what only this person's programs on this computer may read. */
export interface Keychain {
  /** Null where the system has no keychain: nothing of that kind is then written down. */
  seal(text: string): Promise<Buffer | null>
  /** Null for what another keychain sealed, or nobody. */
  unseal(sealed: Buffer): Promise<string | null>
}

const CIPHER = 'aes-256-gcm'
const [NONCE, TAG] = [12, 16]

/** The one key of the program, which the system keeps; made when it is first needed. Null without a keychain. */
const readKey = async () => {
  try {
    // It is native code for this kind of machine, which may be missing.
    const { AsyncEntry } = await import('@napi-rs/keyring')
    // Linux has others that forget everything at the next start, and says nothing of it.
    const entry = new AsyncEntry('velmora', 'key', { linux: { store: 'secret-service' } })
    const kept = await entry.getSecret()
    if (kept?.length) return Buffer.from(kept)
    const key = randomBytes(32)
    await entry.setSecret(key)
    return key
  } catch {
    return null
  }
}

export const newKeychain = (): Keychain => {
  let key: Promise<Buffer | null> | undefined
  /** A keychain that was locked may be open the next time. */
  const keyNow = async () => {
    key ??= readKey()
    const read = await key
    if (!read) key = undefined
    return read
  }
  return {
    async seal(text) {
      const secret = await keyNow()
      if (!secret) return null
      const nonce = randomBytes(NONCE)
      const cipher = createCipheriv(CIPHER, secret, nonce)
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([nonce, cipher.getAuthTag(), sealed])
    },
    async unseal(sealed) {
      const secret = await keyNow()
      if (!secret) return null
      try {
        const decipher = createDecipheriv(CIPHER, secret, sealed.subarray(0, NONCE))
        decipher.setAuthTag(sealed.subarray(NONCE, NONCE + TAG))
        return decipher.update(sealed.subarray(NONCE + TAG), undefined, 'utf8') + decipher.final('utf8')
      } catch {
        return null
      }
    },
  }
}
