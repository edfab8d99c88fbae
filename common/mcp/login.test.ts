import { expect, test } from 'vitest'
import { startToolServer } from '../../journeys/tool-server'
import { newMcpClient } from './client'
import type { McpFailure } from './failure'
import {
  findProvider,
  finishLogin,
  issuerAddresses,
  loginAddress,
  newLogin,
  register,
  renew,
  resourceAddresses,
} from './login'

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
])('%s with "%s" is described at these addresses', (server, challenge, addresses) => {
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
])('the issuer %s is described at these addresses', (issuer, addresses) => {
  expect(issuerAddresses(issuer)).toEqual(addresses)
})

test('a sign-in at a real server gives a key for its tools, and a new one later', async () => {
  const server = await startToolServer({ login: true })
  const mcp = newMcpClient({ fetch, name: 'Velmora-Web', version: '1.0.0' }, { list: 3000, call: 3000 })
  const refusal: McpFailure = await mcp.tools(server).catch(error => error)
  expect(refusal.reason).toBe('login')

  const provider = await findProvider(fetch, server.url, refusal.details.challenge)
  const redirect = 'http://127.0.0.1:7777/mcp-oauth.html'
  const client = await register(fetch, provider, redirect)
  const login = newLogin({ redirect, resource: server.url, provider, client })
  const page = await (await fetch(await loginAddress(login))).text()
  const back = new URL(page.match(/href="([^"]+)"/)![1].replaceAll('&amp;', '&'))
  expect(back.searchParams.get('state')).toBe(login.state)

  const stolen = { ...login, verifier: 'x'.repeat(43) }
  await expect(finishLogin(fetch, stolen, back.searchParams)).rejects.toThrow('HTTP 400')
  const key = await finishLogin(fetch, login, back.searchParams)
  expect(await mcp.tools({ ...server, token: key.access })).toHaveLength(1)

  server.login.keys.clear()
  const { access } = await renew(fetch, provider, client, key.refresh!, server.url)
  expect(await mcp.tools({ ...server, token: access })).toHaveLength(1)
})

const H = 'https://auth.example/oauth'
const description = { issuer: H, authorization_endpoint: `${H}/authorize`, token_endpoint: `${H}/token` }

/** A provider that describes itself so. */
const described =
  (fields: Record<string, unknown>): typeof fetch =>
  async input => {
    if (`${input}`.includes('oauth-protected-resource')) {
      return Response.json({ authorization_servers: [H], scopes_supported: ['ler', 'escrever'] })
    }
    const isHere = input === 'https://auth.example/.well-known/oauth-authorization-server/oauth'
    return isHere ? Response.json({ ...description, ...fields }) : new Response('', { status: 404 })
  }

test('it asks for what the server wants, or for what there is, and to stay signed in', async () => {
  const scopeOf = async (fields: Record<string, unknown>, challenge?: string) =>
    (await findProvider(described(fields), 'https://tools.example/mcp', challenge)).scope
  expect(await scopeOf({})).toBe('ler escrever')
  expect(await scopeOf({ scopes_supported: ['offline_access'] }, 'Bearer scope="ler"')).toBe('ler offline_access')
})

test.each([
  ['names another one', { issuer: 'https://other.example' }],
  ['leads the person to a script', { authorization_endpoint: 'javascript:alert(1)' }],
  ['takes keys over plain http', { token_endpoint: 'http://auth.example/token' }],
])('a provider whose description %s is none', async (_, fields) => {
  await expect(findProvider(described(fields), 'https://tools.example/mcp')).rejects.toThrow('metadados ausentes')
})

test.each([
  [{}, 'https://other.example', false],
  [{}, undefined, true],
  [{}, H, true],
  [{ authorization_response_iss_parameter_supported: true }, undefined, false],
])('an answer of a provider with %o that says it comes from %s counts: %s', async (fields, iss, counts) => {
  const provider = await findProvider(described(fields), 'https://tools.example/mcp')
  const login = newLogin({
    redirect: 'https://v.example/',
    resource: 'https://tools.example/mcp',
    provider,
    client: { id: 'v' },
  })
  const answer = new URLSearchParams({ code: 'c', ...(iss && { iss }) })
  const gives: typeof fetch = async () => Response.json({ access_token: 'chave' })
  const access = await finishLogin(gives, login, answer).then(
    token => token.access,
    error => error.reason,
  )
  expect(access).toBe(counts ? 'chave' : 'otherIssuer')
})
