import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

/** Encrypts what only this person's programs on this computer may read. */
export interface Keychain {
  /** Encrypts a text. Null if the keychain is missing or locked. */
  seal(text: string): Promise<Buffer | null>
  /** Decrypts a text. Null if the keychain is missing or locked, or if it didn't encrypt this. */
  unseal(sealed: Buffer): Promise<string | null>
}

const CIPHER = 'aes-256-gcm'
const [NONCE, TAG] = [12, 16]

/** Reads the program's only key from the system's keychain, where it is created on first use. Null without a keychain. */
const readKey = async () => {
  try {
    // This native module may be missing for the kind of machine.
    const { AsyncEntry } = await import('@napi-rs/keyring')
    // On Linux, the other stores forget everything at the next start, without an error.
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
  /** A failure isn't cached, since a locked keychain may be open the next time. */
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
