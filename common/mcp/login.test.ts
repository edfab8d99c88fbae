import { expect, test } from 'vitest'
import { startToolServer } from '../../journeys/tool-server'
import { newMcpClient } from './client'
import type { McpFailure } from './failure'
import { withKey } from './keys'
import { findProvider, finishLogin, issuerAddresses, newLogin, resourceAddresses } from './login'
import { beginLogin, completeLogin } from './signing-in'
import { emptyMcpData, type McpData, type McpStore } from './store'

test.each([
  [
    'https://h.com/mcp',
    '',
    ['https://h.com/.well-known/oauth-protected-resource/mcp', 'https://h.com/.well-known/oauth-protected-resource'],
  ],
  ['https://h.com/', 'Bearer error="x"', ['https://h.com/.well-known/oauth-protected-resource']],
  [
    'https://h.com/',
    'Bearer Resource_Metadata="https://a.com/x", scope="y"',
    ['https://a.com/x', 'https://h.com/.well-known/oauth-protected-resource'],
  ],
  [
    'https://h.com/',
    'Bearer resource_metadata=https://a.com/x, scope="y"',
    ['https://a.com/x', 'https://h.com/.well-known/oauth-protected-resource'],
  ],
  [
    'https://h.com/',
    'Bearer resource_metadata="http://a.com/x"',
    ['https://h.com/.well-known/oauth-protected-resource'],
  ],
])('the provider of %s with the header "%s" is looked up at the right addresses', (server, challenge, addresses) => {
  expect(resourceAddresses(server, challenge)).toEqual(addresses)
})

test.each([
  [
    'https://h.com',
    ['https://h.com/.well-known/oauth-authorization-server', 'https://h.com/.well-known/openid-configuration'],
  ],
  [
    'https://h.com/login/oauth',
    [
      'https://h.com/.well-known/oauth-authorization-server/login/oauth',
      'https://h.com/.well-known/openid-configuration/login/oauth',
      'https://h.com/login/oauth/.well-known/openid-configuration',
    ],
  ],
])('the metadata of the issuer %s is looked up at the right addresses', (issuer, addresses) => {
  expect(issuerAddresses(issuer)).toEqual(addresses)
})

const storeOf = (data: McpData): McpStore => ({
  fetch,
  withData: async work => work(data),
  runLocked: (_, work) => work(),
})

test('signs in at a tool server, uses its tools, and renews an expired key', async () => {
  const server = await startToolServer({ login: true })
  const mcp = newMcpClient({ fetch, name: 'Velmora-Web', version: '1.0.0' }, { list: 3000, call: 3000 })
  const data = emptyMcpData()
  const store = storeOf(data)
  const tools = () => withKey(store, server.url, { push() {}, async pull() {} }, mcp.tools)
  const refusal: McpFailure = await tools().catch(error => error)
  expect(refusal.reason).toBe('login')

  const login = await beginLogin(store, 'http://127.0.0.1:7777/callback', server.url, refusal.details.challenge)
  const page = await (await fetch(login.address)).text()
  const back = new URL(page.match(/href="([^"]+)"/)![1].replaceAll('&amp;', '&')).searchParams
  const thief = structuredClone(data)
  thief.logins[login.state].verifier = 'x'.repeat(43)
  await expect(completeLogin(storeOf(thief), back)).rejects.toThrow('HTTP 400')
  await completeLogin(store, back)
  await expect(completeLogin(store, back)).rejects.toThrow('já usado')
  expect(await tools()).toHaveLength(1)

  server.login.keys.clear()
  expect(await tools()).toHaveLength(1)
})

const H = 'https://auth.example/oauth'
const description = { issuer: H, authorization_endpoint: `${H}/authorize`, token_endpoint: `${H}/token` }

/** A provider with these fields in its metadata. */
const described =
  (fields: Record<string, unknown>): typeof fetch =>
  async input => {
    if (`${input}`.includes('oauth-protected-resource')) {
      return Response.json({ authorization_servers: [H], scopes_supported: ['ler', 'escrever'] })
    }
    const isHere = input === 'https://auth.example/.well-known/oauth-authorization-server/oauth'
    return isHere ? Response.json({ ...description, ...fields }) : new Response('', { status: 404 })
  }

test('asks for the scopes that the server wants, or else for all, and for a refresh token', async () => {
  const scopeOf = async (fields: Record<string, unknown>, challenge?: string) =>
    (await findProvider(described(fields), 'https://tools.example/mcp', challenge)).scope
  expect(await scopeOf({})).toBe('ler escrever')
  expect(await scopeOf({ scopes_supported: ['offline_access'] }, 'Bearer scope="ler"')).toBe('ler offline_access')
})

test.each([
  ['names another one', { issuer: 'https://other.example' }, `${H} é de outro provedor`],
  ['names nobody', { issuer: undefined }, `${H} é de outro provedor`],
  ['leads the person to a script', { authorization_endpoint: 'javascript:alert(1)' }, 'metadados ausentes'],
  ['takes keys over plain http', { token_endpoint: 'http://auth.example/token' }, 'metadados ausentes'],
])('refuses a provider whose metadata %s', async (_, fields, reason) => {
  await expect(findProvider(described(fields), 'https://tools.example/mcp')).rejects.toThrow(reason)
})

test.each([
  [{}, 'https://other.example', false],
  [{}, undefined, true],
  [{}, H, true],
  [{ authorization_response_iss_parameter_supported: true }, undefined, false],
])('the answer of a provider with %o that names the issuer %s is accepted: %s', async (fields, iss, counts) => {
  const provider = await findProvider(described(fields), 'https://tools.example/mcp')
  const login = newLogin({
    redirect: 'https://v.example/',
    resource: 'https://tools.example/mcp',
    provider,
    client: { id: 'v' },
  })
  const answer = new URLSearchParams({ code: 'c', ...(iss && { iss }) })
  const fetchToken: typeof fetch = async () => Response.json({ access_token: 'chave' })
  const access = await finishLogin(fetchToken, login, answer).then(
    token => token.access,
    error => error.reason,
  )
  expect(access).toBe(counts ? 'chave' : 'otherIssuer')
})
