import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import * as v from 'valibot'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { route } from '../../common/route'
import { setLanguage } from '../kernel/language'
import { callService, fetchRoute } from './call-service'

const edition = vi.hoisted(() => ({ backend: '' }))
vi.mock('./settings', () => ({ settings: {}, edition }))

const echo = route('/echo', v.object({ status: v.number(), text: v.string() })).answers<{ fine: boolean }>()

/** Responds with the status and text of the request, or never if the text is empty. */
const server = createServer(async (request, response) => {
  const chunks: Buffer[] = []
  for await (const chunk of request) chunks.push(chunk)
  const { status, text } = JSON.parse(Buffer.concat(chunks).toString())
  if (text) response.writeHead(status).end(text)
})
beforeAll(async () => {
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  vi.stubGlobal('document', { documentElement: {} })
  await setLanguage('en')
})
afterAll(async () => {
  await setLanguage('pt')
  server.closeAllConnections()
  server.close()
})

test('without a service, a request fails with a message that says so', async () => {
  await expect(callService(echo, { status: 200, text: '{}' })).rejects.toThrow('The backend is not set up.')
  edition.backend = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})

test.each([
  [
    424,
    '{"error":"A API recusou o pedido: {texto}","values":{"texto":"32000 tokens"}}',
    'The API refused the request: 32000 tokens',
  ],
  [429, '{"error":"words of somebody else"}', 'words of somebody else'],
  [502, '<html>Bad gateway</html>', 'Error 502'],
  [200, '<html>Sign in to this network</html>', 'Connection failed. Check your internet.'],
])('a response of %i with %s is reported in the language of the person', async (status, text, message) => {
  await expect(callService(echo, { status, text })).rejects.toThrow(message)
})

test('a timeout is reported as a failed connection, and an aborted request as an AbortError', async () => {
  await expect(callService(echo, { status: 200, text: '' }, { timeout: 50 })).rejects.toThrow('Connection failed.')
  const controller = new AbortController()
  const response = callService(echo, { status: 200, text: '' }, { signal: controller.signal })
  setTimeout(() => controller.abort(), 50)
  await expect(response).rejects.toMatchObject({ name: 'AbortError' })
})

test('a request is not sent if its guard throws', async () => {
  const guard = () => {
    throw new Error('private')
  }
  await expect(fetchRoute(echo, { status: 200, text: '{}' }, { guard })).rejects.toThrow('private')
  expect(await callService(echo, { status: 200, text: '{"fine":true}' })).toEqual({ fine: true })
})
