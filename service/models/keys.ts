import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { loadOrCreateSecret } from '../secret'

/**
 * Encrypts API keys, tokens and the like. Each is bound to a text, such as the host that it may be sent to or the name of its
 * owner, and can only be decrypted with the same text. Each feature has a secret of its own for this, in the file `name`.
 */
export const openKeyBox = (dataFolder: string, name: string) => {
  const kept = loadOrCreateSecret(join(dataFolder, 'secrets'), name, () => randomBytes(32).toString('base64'))
  const secret = Buffer.from(kept, 'base64')
  return {
    seal(key: string, boundTo: string) {
      const nonce = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', secret, nonce).setAAD(Buffer.from(boundTo))
      return Buffer.concat([nonce, cipher.update(key, 'utf8'), cipher.final(), cipher.getAuthTag()]).toString('base64')
    },
    /** Null if `sealed` is bound to another text, was made with another secret, or is damaged. */
    open(sealed: string, boundTo: string) {
      const bytes = Buffer.from(sealed, 'base64')
      try {
        const cipher = createDecipheriv('aes-256-gcm', secret, bytes.subarray(0, 12)).setAAD(Buffer.from(boundTo))
        cipher.setAuthTag(bytes.subarray(-16))
        return cipher.update(bytes.subarray(12, -16), undefined, 'utf8') + cipher.final('utf8')
      } catch {
        return null
      }
    },
  }
}

export type KeyBox = ReturnType<typeof openKeyBox>
