import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'

const cost = { N: 2 ** 14, r: 8, p: 5 }

const derive = (password: string, salt: Buffer) =>
  new Promise<Buffer>((resolve, reject) =>
    scrypt(password, salt, 32, cost, (error, key) => (error ? reject(error) : resolve(key))),
  )

/** What is kept of a password: its own salt and the derived key. */
export const hashPassword = async (password: string) => {
  const salt = randomBytes(16)
  return `${salt.toString('base64url')}.${(await derive(password, salt)).toString('base64url')}`
}

/** Stands in for the password of an account that doesn't exist, so that the answer takes as long. Nothing matches it. */
const dummyHash = `${randomBytes(16).toString('base64url')}.${randomBytes(32).toString('base64url')}`

export const passwordMatches = async (password: string, storedHash = dummyHash) => {
  const [salt, key] = storedHash.split('.').map(part => Buffer.from(part, 'base64url'))
  return timingSafeEqual(await derive(password, salt), key)
}
