import { generateKeyPairSync } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { jwtVerify } from 'jose'
import { afterAll, expect, test } from 'vitest'
import { readSettings } from '../settings'
import { remoteAccounts, remoteDatabase } from './remote'
import { openServiceAccount } from './service-account'

const { publicKey, privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 })
const email = 'velmora@projeto.invalid'

/** A hosted project that stores one number. Another client raises it just before the first write arrives. */
let stored = 7
let disturbed = false
const heard: string[] = []
const project = createServer(async (request, response) => {
  const { method, url, headers } = request
  const body = await text(request)
  const answer = (status: number, value: unknown) =>
    response.writeHead(status, { ETag: `"${stored}"` }).end(JSON.stringify(value))
  if (url === '/token') {
    const form = new URLSearchParams(body)
    const claims = { issuer: email, audience: `${address}/token`, requiredClaims: ['iat', 'exp', 'scope'] }
    await jwtVerify(form.get('assertion')!, publicKey, claims)
    heard.push(form.get('grant_type')!)
    return answer(200, { access_token: 'aberto', expires_in: 3600 })
  }
  if (headers.authorization !== 'Bearer aberto') return answer(401, { error: 'Unauthorized' })
  heard.push(`${method} ${url} ${body}`.trim())
  if (method === 'PUT') {
    if (!disturbed) stored++
    disturbed = true
    if (headers['if-match'] !== `"${stored}"`) return answer(412, stored)
    stored = JSON.parse(body)
  }
  if (url === '/closed.json') return answer(500, null)
  if (url === '/long.json') return answer(200, 'x'.repeat(1000))
  return answer(200, stored)
})
await once(project.listen(0, '127.0.0.1'), 'listening')
const address = `http://127.0.0.1:${(project.address() as AddressInfo).port}`
afterAll(() => project.close())

test('a hosted project is read and written with its service account, and no write of others is lost', async () => {
  const settings = readSettings({
    FIREBASE_CONFIG: JSON.stringify({ apiKey: 'k', authDomain: 'a', projectId: 'p', databaseURL: `${address}/` }),
    FIREBASE_SERVICE_ACCOUNT: JSON.stringify({
      client_email: email,
      private_key: privateKey.export({ type: 'pkcs8', format: 'pem' }),
      token_uri: `${address}/token`,
    }),
  })
  const ask = openServiceAccount(settings.FIREBASE_SERVICE_ACCOUNT!)
  const database = remoteDatabase(settings.FIREBASE_CONFIG!.databaseURL, ask)

  expect(await database.get('invites/A B')).toBe(7)
  await database.update({ 'invites/AB/uses': { '.sv': { increment: 1 } } })
  expect(await database.transact('n', old => (old as number) * 2)).toEqual({ committed: true, value: 16 })
  expect(await database.transact('n', () => undefined)).toEqual({ committed: false, value: 16 })
  expect(await database.keys('users')).toEqual([])
  await expect(database.get('closed')).rejects.toThrow('500')
  expect(await database.get('long', 1000)).toBeNull()

  expect(heard).toEqual([
    'urn:ietf:params:oauth:grant-type:jwt-bearer',
    'GET /invites/A%20B.json',
    'PATCH /.json {"invites/AB/uses":{".sv":{"increment":1}}}',
    'GET /n.json',
    'PUT /n.json 14',
    'GET /n.json',
    'PUT /n.json 16',
    'GET /n.json',
    'GET /users.json?shallow=true',
    'GET /closed.json',
    'GET /long.json',
  ])
})

test('a hosted project without a service account is refused at the start', () => {
  const config = { apiKey: 'k', authDomain: 'a', projectId: 'p', databaseURL: address }
  expect(() => readSettings({ FIREBASE_CONFIG: JSON.stringify(config) })).toThrow('FIREBASE_SERVICE_ACCOUNT')
})

test('finds the guest accounts of a hosted project that nobody uses any more', async () => {
  const at = (day: number) => ({ createdAt: String(day), lastLoginAt: String(day) })
  const users = [
    { localId: 'old', ...at(1), lastRefreshAt: new Date(2).toISOString() },
    { localId: 'refreshed', ...at(1), lastRefreshAt: new Date(9).toISOString() },
    { localId: 'new', ...at(9) },
    { localId: 'untold' },
    { localId: 'named', ...at(1), email: 'ana@exemplo.com' },
  ]
  const accounts = remoteAccounts('p', async () => Response.json({ users }))
  const uids = users.map(({ localId }) => localId)
  expect(await accounts.unused(5, [...uids, 'removed'])).toEqual(['old', 'removed'])
})
