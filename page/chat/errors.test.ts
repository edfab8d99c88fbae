import { beforeEach, expect, test, vi } from 'vitest'
import { offlineError } from '../account/call-service'
import { setLanguage } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { failureFields, failureOf } from '../threads/message'
import { aiServerError, readableError } from './errors'

const STALE = '{"error":"MODEL_CATALOG_STALE"}'

test.each([
  [403, '{"error":"Sua conta não usa esta API."}', 'Sua conta não usa esta API.'],
  [500, '{"error":{"message":"model not loaded"}}', 'model not loaded'],
  [502, `<html>${'x'.repeat(300)}`, `Erro do servidor 502: <html>${'x'.repeat(194)}`],
  [503, '', 'Erro do servidor 503: '],
  [409, STALE, 'Este modelo não está mais disponível. Confira a seleção de IA antes de enviar novamente.'],
])('status %i with %j gives a readable error', async (status, body, text) => {
  expect((await aiServerError(status, body, 0)).message).toBe(text)
})

const invalidateUserFeatures = vi.fn()
beforeEach(() => {
  invalidateUserFeatures.mockReset()
  services.models = { invalidateUserFeatures } as unknown as typeof services.models
  state.featuresEpoch = 1
})

test('requests that fail together because of an outdated list of models wait for one common reload', async () => {
  let loaded!: () => void
  invalidateUserFeatures.mockReturnValue(
    new Promise<void>(done => {
      loaded = done
    }),
  )
  const told = vi.fn()
  const errors = Promise.all([1, 2, 3].map(() => aiServerError(409, STALE, 1).finally(told)))
  await new Promise(setImmediate)
  expect(told).not.toHaveBeenCalled()
  loaded()
  expect((await errors).map(error => error.code)).toEqual(Array(3).fill('MODEL_CATALOG_STALE'))
  expect(invalidateUserFeatures).toHaveBeenCalledOnce()

  invalidateUserFeatures.mockRejectedValue(new Error('offline'))
  expect((await aiServerError(409, STALE, 1)).code).toBe('MODEL_CATALOG_STALE')
  expect(invalidateUserFeatures).toHaveBeenCalledTimes(2)
})

test('other errors, and late ones of another account, do not reload the list of models', async () => {
  await aiServerError(409, '{"error":"Em uso."}', 1)
  await aiServerError(409, STALE, 0)
  expect(invalidateUserFeatures).not.toHaveBeenCalled()
})

test.each([
  ["A API recusou o pedido: This model's maximum context length is 8192 tokens.", 'A conversa ficou longa demais'],
  ['prompt is too long: 210000 tokens > 200000 maximum', 'A conversa ficou longa demais'],
  ['the request exceeds the available context size', 'A conversa ficou longa demais'],
  ['The input token count (1200000) exceeds the maximum number of tokens allowed', 'A conversa ficou longa demais'],
  ['max_tokens is too large.', 'Erro ao conectar: max_tokens is too large. Tente novamente.'],
  ['temperature must be in 0..2', 'Erro ao conectar: temperature must be in 0..2. Tente novamente.'],
])('a reply that failed with %j says: %s', (message, text) =>
  expect(readableError(new Error(message)).message).toContain(text),
)

test('a limit is reported in the service’s own words', () => {
  const limit = 'Você chegou ao limite diário de mensagens (3). Ele recomeça em 5 h.'
  expect(readableError(Object.assign(new Error(limit), { status: 429 })).message).toBe(limit)
})

test('the error of a failed reply is shown in the current language', async () => {
  const { words } = readableError(offlineError())
  const message = failureFields({ message: 'como era', words })
  expect(failureOf(message)).toBe('Erro ao conectar: Falha de conexão. Verifique sua internet. Tente novamente.')
  vi.stubGlobal('document', { documentElement: {} })
  await setLanguage('en')
  expect(failureOf(message)).toMatch(/^Couldn't get an answer: .* internet\. Try again\.$/)
  await setLanguage('pt')
})
