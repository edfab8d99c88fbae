import { createHash, generateKeyPairSync } from 'node:crypto'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { getRequestListener } from '@hono/node-server'
import { Hono } from 'hono'
import { cors } from 'hono/cors'
import { decodeJwt, exportJWK, SignJWT } from 'jose'
import type { BrowserContext } from 'playwright-core'
import { openLiveDatabase } from '../../service/hosted/database'
import { hostedVerifier, openIdentity } from '../../service/hosted/identity'
import rules from '../../service/hosted/rules.json'
import { openStore } from '../../service/store'
import { atTheEnd, temporaryFolder } from '../basics'

const SERVICE_TOKEN = 'so o servico'

/**
 * A stand-in for the hosted project: Velmora's own identity service and live database, with the vendor's kind of tokens, the
 * token endpoint of a service account, and REST access by its tokens.
 */
export const startHostedProject = async () => {
  const projectId = 'projeto-de-ensaio'
  const folder = temporaryFolder()
  const store = await openStore(folder)
  /** Accounts that an administrator has changed: whether they are disabled, and from when on sessions are valid. */
  const changed = new Map<string, { disabled: boolean; validSince?: string }>()
  const isDisabled = (uid: string) => !!changed.get(uid)?.disabled
  const identity = await openIdentity({ store, secretFolder: folder, projectId, isDisabled })

  // The vendor signs with RSA, and `identity` doesn't: each token is signed again when it leaves, and mapped back on return.
  const signer = generateKeyPairSync('rsa', { modulusLength: 2048 })
  const originalTokens = new Map<string, string>()
  const signAgain = async (token: string) => {
    const header = { alg: 'RS256', kid: 'ensaio', typ: 'JWT' }
    const signed = await new SignJWT(decodeJwt(token)).setProtectedHeader(header).sign(signer.privateKey)
    originalTokens.set(signed, token)
    return signed
  }

  const app = new Hono().use(cors())
  app.get('/keys', async c =>
    c.json({ keys: [{ ...(await exportJWK(signer.publicKey)), kid: 'ensaio', alg: 'RS256' }] }),
  )
  app.post('/token', c => c.json({ access_token: SERVICE_TOKEN, expires_in: 3600 }))
  const accounts = `/identitytoolkit.googleapis.com/v1/projects/${projectId}/accounts`
  app.post(`${accounts}:update`, async c => {
    if (c.req.header('authorization') !== `Bearer ${SERVICE_TOKEN}`) return c.json({}, 403)
    const { localId, disableUser, validSince = changed.get(localId)?.validSince } = await c.req.json()
    changed.set(localId, { disabled: disableUser, validSince })
    if (disableUser) await identity.endSessions(localId)
    return c.json({ localId })
  })
  app.post(`${accounts}:lookup`, async c => {
    if (c.req.header('authorization') !== `Bearer ${SERVICE_TOKEN}`) return c.json({}, 403)
    const [localId] = (await c.req.json()).localId
    return c.json({ users: [{ localId, ...changed.get(localId) }] })
  })
  app.post('/:host{.+\\.googleapis\\.com}/*', async c => {
    let body = await c.req.text()
    for (const token of body.match(/eyJ[\w-]+\.[\w-]+\.[\w-]+/g) ?? [])
      body = body.replace(token, originalTokens.get(token) ?? token)
    const answer = await identity.routes.request(c.req.path, { method: 'POST', headers: c.req.raw.headers, body })
    const fields = await answer.json()
    for (const name of ['idToken', 'id_token', 'access_token'])
      if (fields[name]) fields[name] = await signAgain(fields[name])
    return c.json(fields, answer.status as 200)
  })

  const etag = (value: unknown) => createHash('sha1').update(JSON.stringify(value)).digest('base64')
  app.all('*', async c => {
    if (c.req.header('authorization') !== `Bearer ${SERVICE_TOKEN}`) return (await live.rest(c.req.raw)) ?? c.notFound()
    const path = decodeURIComponent(c.req.path.replace(/\.json$/, '')).slice(1)
    if (c.req.method === 'PATCH') {
      const changes = Object.entries(await c.req.json()).map(([name, value]) => [
        path ? `${path}/${name}` : name,
        value,
      ])
      await live.update(Object.fromEntries(changes))
      return c.json({})
    }
    if (c.req.method === 'PUT') {
      const value = await c.req.json()
      const expected = c.req.header('if-match')
      const { committed } = await live.transact(path, old => (!expected || etag(old) === expected ? value : undefined))
      return c.json(value, committed ? 200 : 412)
    }
    if (c.req.query('shallow')) {
      const names = await live.keys(path)
      return c.json(names.length ? Object.fromEntries(names.map(name => [name, true])) : await live.get(path))
    }
    const value = await live.get(path)
    return c.json(value as object, 200, { ETag: etag(value) })
  })

  const server = createServer(getRequestListener(app.fetch))
  // Longer than the service keeps unused connections, as in libsql-server.ts.
  server.keepAliveTimeout = 60_000
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const live = await openLiveDatabase({ store, rules, verify: hostedVerifier(projectId, `${url}/keys`) })
  live.attach(server)
  atTheEnd(async () => {
    await live.close()
    server.closeAllConnections()
    server.close()
    store.close()
  })

  // Sends the service's requests for the vendor's fixed URLs to this stand-in: for public keys, and for accounts.
  const detour = `const go = fetch
    const lead = address => address
      .replace(/^https:..www.googleapis.com.*/, '${url}/keys')
      .replace(/^https:..(?=identitytoolkit.googleapis.com)/, '${url}/')
    globalThis.fetch = (to, ...how) => go(to instanceof Request ? to : lead(String(to)), ...how)`
  const privateKey = signer.privateKey.export({ type: 'pkcs8', format: 'pem' })
  return {
    url,
    /** Direct access to the project's accounts and data. */
    identity,
    live,
    /** Environment variables for each copy of the service. */
    environment: {
      FIREBASE_CONFIG: JSON.stringify({
        apiKey: new URL(url).port,
        authDomain: 'ensaio.invalid',
        projectId,
        databaseURL: url,
      }),
      FIREBASE_SERVICE_ACCOUNT: JSON.stringify({
        client_email: 'velmora@ensaio.invalid',
        private_key: privateKey,
        token_uri: `${url}/token`,
      }),
      NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(detour)}`,
    },
  }
}

/** Redirects a browser's requests to the vendor to the stand-in. Its port is in the API key. */
export const redirectToStandIn = (device: BrowserContext) =>
  device.route(/^https:\/\/(identitytoolkit|securetoken)\.googleapis\.com\//, async route => {
    const request = route.request()
    const { host, pathname, searchParams } = new URL(request.url())
    const answer = await fetch(`http://127.0.0.1:${searchParams.get('key')}/${host}${pathname}`, {
      method: 'POST',
      headers: { 'content-type': (await request.headerValue('content-type')) ?? '' },
      body: request.postData(),
    })
    await route.fulfill({
      status: answer.status,
      headers: { 'access-control-allow-origin': '*', 'content-type': 'application/json' },
      body: await answer.text(),
    })
  })
