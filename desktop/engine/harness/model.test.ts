import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Readable } from 'node:stream'
import { expect, test } from 'vitest'
import { NO_SERVERS } from '../fixture'
import { newModels } from '../models'
import { askModel } from './model'
import { newSession } from './session'
import { newSettings } from './settings'

test('an endless response of a model server is aborted', async () => {
  const piece = 'x'.repeat(65_536)
  const server = createServer((_, response) => {
    Readable.from(
      (function* () {
        while (true) yield piece
      })(),
    ).pipe(response)
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const localUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const host = { backendUrl: '', deviceToken: async () => null, isPicked: () => true }
  const models = await newModels({ localUrl, ...host }, () => {})
  const context = {
    models,
    provider: null,
    settings: newSettings(),
    servers: NO_SERVERS,
    session: newSession('', 'm'),
    tell() {},
    signal: AbortSignal.timeout(60_000),
  }
  const { failure } = await askModel({ model: 'm', messages: [], max_tokens: 1, stream: true }, context)
  server.closeAllConnections()
  server.close()
  expect((failure as Error).message).toMatch(/respondeu sem parar/)
})
