import { generateKeyPairSync } from 'node:crypto'
import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { serve } from '@hono/node-server'
import { deleteApp, type FirebaseApp, initializeApp } from 'firebase/app'
import {
  connectAuthEmulator,
  createUserWithEmailAndPassword,
  deleteUser,
  EmailAuthProvider,
  getAuth,
  reauthenticateWithCredential,
  sendPasswordResetEmail,
  signInWithEmailAndPassword,
  signOut,
  type User,
  updateEmail,
  updatePassword,
  updateProfile,
} from 'firebase/auth'
import { Hono } from 'hono'
import { exportJWK, SignJWT } from 'jose'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { openStore, type Store } from '../../store'
import { openAccounts } from './accounts'
import { hostedVerifier, type Identity, openIdentity } from './index'

const minute = 60_000
const folder = mkdtempSync(join(tmpdir(), 'velmora-identity-'))
const apps: FirebaseApp[] = []
const servers: { close(): void }[] = []
let store: Store
let identity: Identity
let origin: string
/** How far the service's clock runs ahead. */
let ahead = 0

const listen = (app: Hono) =>
  new Promise<string>(resolve => {
    const server = serve({ fetch: app.fetch, port: 0, hostname: '127.0.0.1' }, (info: AddressInfo) =>
      resolve(`http://127.0.0.1:${info.port}`),
    )
    servers.push(server)
  })

const open = (projectId = 'velmora', secretFolder = join(folder, 'secrets')) =>
  openIdentity({ store, secretFolder, projectId, now: () => Date.now() + ahead })

/** The vendor's client, as one browser has it. */
const browser = (address = origin) => {
  const app = initializeApp({ apiKey: 'any' }, `browser ${apps.length}`)
  apps.push(app)
  const auth = getAuth(app)
  connectAuthEmulator(auth, address, { disableWarnings: true })
  return auth
}

const post = (call: string, body: BodyInit, headers: Record<string, string> = {}) =>
  fetch(`${origin}/identitytoolkit.googleapis.com/v1/${call}?key=any`, {
    method: 'POST',
    body,
    headers: { 'content-type': 'application/json', ...headers },
  })

beforeAll(async () => {
  store = await openStore(folder)
  identity = await open()
  origin = await listen(new Hono().route('/', identity.routes))
})

afterAll(async () => {
  await Promise.all(apps.map(deleteApp))
  for (const server of servers) server.close()
  store.close()
  rmSync(folder, { recursive: true })
})

test('an account lives from sign-up to deletion, and a change of credentials ends its other sessions', async () => {
  const auth = browser()
  const { user } = await createUserWithEmailAndPassword(auth, 'Ana@Example.com', 'segredo')
  const first = await user.getIdToken()
  expect(await identity.verify(first)).toMatchObject({
    uid: user.uid,
    email: 'ana@example.com',
    token: { sub: user.uid, email: 'ana@example.com', firebase: { sign_in_provider: 'password' } },
  })

  await updateProfile(user, { displayName: 'Ana Sá', photoURL: 'https://example.com/ana.png' })
  expect(await identity.verify(first)).toMatchObject({ name: 'Ana Sá' })
  await updateProfile(user, { photoURL: null as unknown as string })
  await user.reload()
  expect(user).toMatchObject({ displayName: 'Ana Sá', photoURL: null, email: 'ana@example.com' })

  const elsewhere = (await signInWithEmailAndPassword(browser(), 'ANA@example.com', 'segredo')).user
  const stolen = await elsewhere.getIdToken()

  ahead += 10 * minute
  const refreshed = await user.getIdTokenResult(true)
  expect(refreshed.claims.name).toBe('Ana Sá')
  await expect(updatePassword(user, 'segredo novo'), 'a refresh is no sign-in').rejects.toMatchObject({
    code: 'auth/requires-recent-login',
  })
  await expect(deleteUser(user)).rejects.toMatchObject({ code: 'auth/requires-recent-login' })
  await reauthenticateWithCredential(user, EmailAuthProvider.credential('ana@example.com', 'segredo'))
  await updatePassword(user, 'segredo novo')

  expect(await identity.verify(await user.getIdToken())).toMatchObject({ uid: user.uid })
  expect(await identity.verify(refreshed.token)).toBeNull()
  expect(await identity.verify(stolen)).toBeNull()
  await expect(elsewhere.getIdToken(true)).rejects.toMatchObject({ code: 'auth/user-token-expired' })

  await updateEmail(user, 'ana.sa@example.com')
  expect(user.email).toBe('ana.sa@example.com')
  await user.getIdToken(true)
  await signOut(auth)
  await expect(signInWithEmailAndPassword(auth, 'ana@example.com', 'segredo novo')).rejects.toThrow()
  const again = (await signInWithEmailAndPassword(auth, 'ana.sa@example.com', 'segredo novo')).user
  expect(again.uid).toBe(user.uid)

  const last = await again.getIdToken()
  await deleteUser(again)
  expect(await identity.verify(last)).toBeNull()
  await expect(signInWithEmailAndPassword(auth, 'ana.sa@example.com', 'segredo novo')).rejects.toThrow()
})

test('a new password ends the old sessions in the same write, so that a crash right after it leaves none', async () => {
  const accounts = await openAccounts(store)
  const account = await accounts.add('leo@example.com', 'sealed', 0)
  const refreshToken = await accounts.startSession(account, 0, 0)
  expect(await accounts.resume(refreshToken, 0)).toMatchObject({ uid: account.uid })
  await accounts.change(account, { password: 'sealed anew' })
  expect(await accounts.resume(refreshToken, 0)).toBeUndefined()
  expect(await accounts.change(account, { password: 'by a request that began earlier' })).toBeUndefined()
})

test('the client reports each refusal with its own code', async () => {
  const auth = browser()
  const { user } = await createUserWithEmailAndPassword(auth, 'bia@example.com', 'segredo')
  await createUserWithEmailAndPassword(browser(), 'caio@example.com', 'segredo')
  const other = browser()
  const cases: [string, () => Promise<unknown>][] = [
    ['auth/invalid-email', () => createUserWithEmailAndPassword(other, 'bia@example', 'segredo')],
    ['auth/invalid-email', () => signInWithEmailAndPassword(other, 'bia example.com', 'segredo')],
    ['auth/email-already-in-use', () => createUserWithEmailAndPassword(other, 'BIA@example.com', 'segredo')],
    ['auth/email-already-in-use', () => updateEmail(user, 'caio@example.com')],
    ['auth/weak-password', () => createUserWithEmailAndPassword(other, 'davi@example.com', '12345')],
    ['auth/weak-password', () => updatePassword(user, '12345')],
    ['auth/missing-password', () => signInWithEmailAndPassword(other, 'bia@example.com', '')],
    ['auth/invalid-credential', () => signInWithEmailAndPassword(other, 'bia@example.com', 'Segredo')],
    ['auth/invalid-credential', () => signInWithEmailAndPassword(other, 'ninguem@example.com', 'segredo')],
    ['auth/operation-not-allowed', () => sendPasswordResetEmail(other, 'bia@example.com')],
  ]
  for (const [code, attempt] of cases) {
    await expect(attempt(), `${code} ${attempt}`).rejects.toMatchObject({ code })
  }
  expect(other.currentUser).toBeNull()
  await user.reload()
  expect(user.email, 'a refused change leaves the session alone').toBe('bia@example.com')
})

test('one of several simultaneous sign-ups gets the e-mail', async () => {
  const spellings = ['eva@example.com', 'Eva@example.com', 'EVA@EXAMPLE.COM', ' eva@example.com']
  const results = await Promise.allSettled(
    spellings.map(email => createUserWithEmailAndPassword(browser(), email, 'segredo')),
  )
  expect(results.filter(({ status }) => status === 'fulfilled')).toHaveLength(1)
})

test('a guesser is stopped for a while, the owner elsewhere is not', async () => {
  await createUserWithEmailAndPassword(browser(), 'fabio@example.com', 'segredo')
  let mark = ''
  const signIn = async (password: string, address: string, cookie = '') => {
    const body = JSON.stringify({ email: 'fabio@example.com', password })
    const answer = await post('accounts:signInWithPassword', body, { 'x-velmora-address': address, cookie })
    mark ||= answer.headers.get('set-cookie')?.split(';')[0] ?? ''
    return answer.ok ? 'in' : (await answer.json()).error.message
  }
  expect(await signIn('segredo', '198.51.100.3')).toBe('in')
  const guesses = await Promise.all(Array.from({ length: 12 }, (_, i) => signIn(`guess ${i}`, '203.0.113.9')))
  expect(guesses.filter(answer => answer === 'INVALID_LOGIN_CREDENTIALS')).toHaveLength(10)
  expect(guesses.filter(answer => answer === 'TOO_MANY_ATTEMPTS_TRY_LATER')).toHaveLength(2)
  expect(await signIn('segredo', '203.0.113.9')).toBe('TOO_MANY_ATTEMPTS_TRY_LATER')
  expect(await signIn('segredo', '203.0.113.9', mark), 'from a device where it was signed in').toBe('in')
  expect(await signIn('segredo', '203.0.113.9', `${mark}x`)).toBe('TOO_MANY_ATTEMPTS_TRY_LATER')
  expect(await signIn('segredo', '198.51.100.7')).toBe('in')
  // Nor is the owner stopped by many people who guess at this very account.
  const crowd = Array.from({ length: 1200 }, (_, i) => signIn(`guess ${i}`, `192.0.2.${i % 40}`))
  expect(await signIn('segredo', '198.51.100.7')).toBe('in')
  await Promise.all(crowd)
  ahead += minute
  expect(await signIn('segredo', '203.0.113.9')).toBe('in')
  expect(await signIn('guess', '203.0.113.9'), 'a right password clears the count').toBe('INVALID_LOGIN_CREDENTIALS')
})

test('the client says "too many requests"', async () => {
  const auth = browser()
  const guess = () => signInWithEmailAndPassword(auth, 'gil@example.com', 'segredo')
  await Promise.allSettled(Array.from({ length: 10 }, guess))
  await expect(guess()).rejects.toMatchObject({ code: 'auth/too-many-requests' })
})

test('tokens that are forged, of another project or expired are refused; a restart keeps the good ones', async () => {
  const { user } = await createUserWithEmailAndPassword(browser(), 'hugo@example.com', 'segredo')
  const token = await user.getIdToken()
  const [header, claims, signature] = token.split('.')
  const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')
  const payload = JSON.parse(Buffer.from(claims, 'base64url').toString())
  const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })

  for (const forged of [
    '',
    'owner',
    `${header}.${encode({ ...payload, sub: 'somebody' })}.${signature}`,
    `${encode({ alg: 'none' })}.${claims}.`,
    await new SignJWT(payload).setProtectedHeader({ alg: 'ES256' }).sign(privateKey),
  ]) {
    expect(await identity.verify(forged), forged).toBeNull()
  }
  expect(await (await open('another project')).verify(token)).toBeNull()

  const restarted = await open()
  expect(await restarted.verify(token)).toMatchObject({ uid: user.uid })
  const [key, ...others] = readdirSync(join(folder, 'secrets'))
  expect(others).toEqual([])
  expect(statSync(join(folder, 'secrets', key)).mode & 0o777).toBe(0o600)

  ahead += 61 * minute
  expect(await identity.verify(token)).toBeNull()
  expect(await identity.verify(await user.getIdToken(true))).toMatchObject({ uid: user.uid })
})

test('a wrong request gets a clear answer', async () => {
  const json = JSON.stringify
  const cases: [number, string, Promise<Response>][] = [
    [400, 'The body is no JSON', post('accounts:signUp', '{"email":')],
    [400, 'body: Invalid type: Expected Object', post('accounts:signUp', 'null')],
    [
      400,
      'password: Invalid type: Expected string',
      post('accounts:signUp', json({ email: 'a@example.com', password: 1234567 })),
    ],
    [400, 'idToken: ', post('accounts:lookup', '{}')],
    [400, 'INVALID_ID_TOKEN', post('accounts:delete', json({ idToken: 'x' }))],
    [400, 'application/json', post('accounts:signUp', '{}', { 'content-type': 'text/plain' })],
    [400, 'OPERATION_NOT_ALLOWED', post('constructor', '{}')],
    [413, 'PAYLOAD_TOO_LARGE', post('accounts:signUp', json({ password: 'x'.repeat(5_000_000) }))],
  ]
  for (const [status, message, request] of cases) {
    const answer = await request
    const { error } = await answer.json()
    expect([answer.status, error.code], message).toEqual([status, status])
    expect(error.message).toContain(message)
  }
})

test('a failing database signs nobody out', async () => {
  const ownFolder = mkdtempSync(join(folder, 'failing-'))
  const ownStore = await openStore(ownFolder)
  const own = await openIdentity({ store: ownStore, secretFolder: ownFolder, projectId: 'velmora' })
  const auth = browser(await listen(new Hono().route('/', own.routes)))
  const { user } = await createUserWithEmailAndPassword(auth, 'iris@example.com', 'segredo')
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  ownStore.close()
  const attempts: ((user: User) => Promise<unknown>)[] = [user => user.reload(), user => user.getIdToken(true)]
  for (const attempt of attempts) {
    await expect(attempt(user)).rejects.toMatchObject({ code: 'auth/network-request-failed' })
  }
  expect(auth.currentUser).toBe(user)
  expect(log).toHaveBeenCalledTimes(2)
  log.mockRestore()
})

test("a hosted project's tokens are checked by its published keys", async () => {
  const { privateKey, publicKey } = generateKeyPairSync('rsa', { modulusLength: 2048 })
  const stranger = generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey
  const keys = { keys: [{ ...(await exportJWK(publicKey)), kid: 'one', alg: 'RS256', use: 'sig' }] }
  let reachable = false
  const published = await listen(new Hono().get('/', c => (reachable ? c.json(keys) : c.text('down', 503))))
  const verify = hostedVerifier('hosted', published)

  const seconds = Math.floor(Date.now() / 1000)
  const good = {
    sub: 'uid',
    email: 'a@example.com',
    name: 'Ana',
    aud: 'hosted',
    iss: 'https://securetoken.google.com/hosted',
    iat: seconds,
    auth_time: seconds,
    exp: seconds + 3600,
  }
  const sign = (claims: object, kid = 'one', key = privateKey) =>
    new SignJWT({ ...good, ...claims }).setProtectedHeader({ alg: 'RS256', kid }).sign(key)

  await expect(verify(await sign({})), 'an outage is no forgery').rejects.toThrow()
  reachable = true
  expect(await verify(await sign({}))).toMatchObject({ uid: 'uid', email: 'a@example.com', name: 'Ana', token: good })
  for (const [why, token] of Object.entries({
    audience: await sign({ aud: 'other' }),
    issuer: await sign({ iss: 'https://securetoken.google.com/other' }),
    expired: await sign({ exp: seconds - 1 }),
    'no subject': await sign({ sub: '' }),
    'unknown key': await sign({}, 'two', stranger),
    'false key': await sign({}, 'one', stranger),
  })) {
    expect(await verify(token), why).toBeNull()
  }
})
