import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

/** Encrypts the keys of model APIs, each for the one host that it may be sent to. */
export interface KeyBox {
  seal(key: string, host: string): string
  /** Null: sealed for another host or by another secret, or changed since. */
  open(sealed: string, host: string): string | null
}

export const openKeyBox = (secret: Buffer): KeyBox => ({
  seal(key, host) {
    const nonce = randomBytes(12)
    const cipher = createCipheriv('aes-256-gcm', secret, nonce).setAAD(Buffer.from(host))
    return Buffer.concat([nonce, cipher.update(key, 'utf8'), cipher.final(), cipher.getAuthTag()]).toString('base64')
  },
  open(sealed, host) {
    const bytes = Buffer.from(sealed, 'base64')
    try {
      const cipher = createDecipheriv('aes-256-gcm', secret, bytes.subarray(0, 12)).setAAD(Buffer.from(host))
      cipher.setAuthTag(bytes.subarray(-16))
      return cipher.update(bytes.subarray(12, -16), undefined, 'utf8') + cipher.final('utf8')
    } catch {
      return null
    }
  },
})
