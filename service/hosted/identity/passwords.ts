import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'

const cost = { N: 2 ** 14, r: 8, p: 5 }

const derive = (password: string, salt: Buffer) =>
  new Promise<Buffer>((resolve, reject) =>
    scrypt(password, salt, 32, cost, (error, key) => (error ? reject(error) : resolve(key))),
  )

/** Two passwords are worked on at a time: the few threads that do it also read files for everybody else. */
const lanes: Promise<unknown>[] = [Promise.resolve(), Promise.resolve()]
let turn = 0

const deriveInTurn = (password: string, salt: Buffer) => {
  turn = (turn + 1) % lanes.length
  const start = () => derive(password, salt)
  const key = lanes[turn].then(start, start)
  lanes[turn] = key
  return key
}

/** What is kept of a password: its own salt and the derived key. */
export const sealPassword = async (password: string) => {
  const salt = randomBytes(16)
  return `${salt.toString('base64url')}.${(await deriveInTurn(password, salt)).toString('base64url')}`
}

/** Stands in for the password of an account that doesn't exist, so that the answer takes as long. Nothing matches it. */
const nobodys = `${randomBytes(16).toString('base64url')}.${randomBytes(32).toString('base64url')}`

export const passwordMatches = async (password: string, sealed = nobodys) => {
  const [salt, key] = sealed.split('.').map(part => Buffer.from(part, 'base64url'))
  return timingSafeEqual(await deriveInTurn(password, salt), key)
}
