import { chmodSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { startTestService } from './models/test-service'

const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})

test('behind a proxy without VELMORA_PROXY, private model servers are refused and callers told apart', async () => {
  const { service, newPerson } = await startTestService()
  const ana = await newPerson()
  const probe = async () => (await ana.call('/me/llm-probe', { baseUrl: 'http://127.0.0.1:1/v1' })).body.error
  expect(await probe()).toContain('ECONNREFUSED')
  expect(warn).not.toHaveBeenCalled()

  const signIn = async (email: string, password: string, address: string) => {
    const answer = await fetch(`${service.url}/identitytoolkit.googleapis.com/v1/accounts:signInWithPassword?key=x`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', 'x-forwarded-for': address },
      body: JSON.stringify({ email, password }),
    })
    return answer.status
  }
  await Promise.all(Array.from({ length: 11 }, () => signIn('p1@exemplo.com', 'errada', '203.0.113.9')))
  expect(await signIn('p1@exemplo.com', 'uma senha boa', '203.0.113.9')).toBe(400)
  expect(await signIn('p1@exemplo.com', 'uma senha boa', '198.51.100.7')).toBe(200)
  expect(await probe()).toContain('rede interna')
  expect(warn).toHaveBeenCalledTimes(1)
  expect(warn.mock.lastCall![0]).toContain('VELMORA_PROXY=1')
})

test('a request for a host other than localhost counts as a sign of a proxy', async () => {
  const { service, settings } = await startTestService()
  await new Promise(done => request(service.url, { headers: { host: 'velmora.exemplo.com' } }, done).end())
  expect(settings.privateModels).toBe(false)
})

test('a proxy that sends no X-Forwarded-For causes a warning', async () => {
  const { service } = await startTestService({ VELMORA_PROXY: '1' })
  const warnings = () => warn.mock.calls.filter(([line]) => line.includes('X-Forwarded-For')).length
  const ask = (headers: Record<string, string>) => fetch(`${service.url}/invite-check`, { method: 'POST', headers })
  await ask({})
  await ask({ origin: 'https://velmora.exemplo.com', 'x-forwarded-for': '203.0.113.9' })
  expect(warnings()).toBe(0)
  await ask({ origin: 'https://velmora.exemplo.com' })
  expect(warnings()).toBe(1)
})

test('nobody else on the machine can read the data', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-'))
  afterAll(() => rmSync(folder, { recursive: true, force: true }))
  chmodSync(folder, 0o755)
  await startTestService({ VELMORA_DATA: folder })
  expect(statSync(folder).mode & 0o777).toBe(0o700)
})
