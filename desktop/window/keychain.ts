import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

/** Encrypts what only this person's programs on this computer may read. */
export interface Keychain {
  /** Encrypts a text. Null if the keychain is missing or locked. */
  encrypt(text: string): Promise<Buffer | null>
  /** Decrypts a text. Null if the keychain is missing or locked, or if it didn't encrypt this. */
  decrypt(encrypted: Buffer): Promise<string | null>
}

const CIPHER = 'aes-256-gcm'
const [NONCE_BYTES, TAG_BYTES] = [12, 16]

/** Reads the program's only key from the system's keychain, where it is created on first use. Null without a keychain. */
const readKey = async () => {
  try {
    // This native module may be missing for the kind of machine.
    const { AsyncEntry } = await import('@napi-rs/keyring')
    // On Linux, the other stores forget everything at the next start, without an error.
    const entry = new AsyncEntry('velmora', 'key', { linux: { store: 'secret-service' } })
    const stored = await entry.getSecret()
    if (stored?.length) return Buffer.from(stored)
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
  const getKey = async () => {
    key ??= readKey()
    const found = await key
    if (!found) key = undefined
    return found
  }
  return {
    async encrypt(text) {
      const secret = await getKey()
      if (!secret) return null
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv(CIPHER, secret, nonce)
      const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([nonce, cipher.getAuthTag(), encrypted])
    },
    async decrypt(encrypted) {
      const secret = await getKey()
      if (!secret) return null
      try {
        const decipher = createDecipheriv(CIPHER, secret, encrypted.subarray(0, NONCE_BYTES))
        decipher.setAuthTag(encrypted.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES))
        return decipher.update(encrypted.subarray(NONCE_BYTES + TAG_BYTES), undefined, 'utf8') + decipher.final('utf8')
      } catch {
        return null
      }
    },
  }
}
