import { expect, test } from 'vitest'
import { startTestService } from '../models/test-service'

const set = { baseUrl: 'http://127.0.0.1:1/v1', models: ['m1', 'm2'], shared: true }
const { newPerson, service } = await startTestService({
  MODEL_API_PRONTA: JSON.stringify({ ...set, apiKey: 'k' }),
  MODEL_API_LIVRE: JSON.stringify(set),
  // The id "ollama" is taken by a built-in API, so this one gets another.
  MODEL_API_OLLAMA: JSON.stringify({ ...set, shared: false }),
})
const boss = await newPerson('superadmin')
const acme = await service.backend.access.organisations.create('Acme')
const chief = await newPerson('orgadmin', acme)
const ana = await newPerson('member', acme)

test('an API from the service’s environment can’t be changed in the console', async () => {
  const { providers } = (await boss.call('/admin/llm-list')).body
  expect((await boss.call('/admin/key-status')).body).toEqual({ pronta: true, livre: false, [providers[2].id]: false })
  for (const answer of [
    await boss.call('/admin/llm-save', { ...set, id: 'pronta' }),
    await boss.call('/admin/llm-delete', { id: 'pronta' }),
  ]) {
    expect(answer).toMatchObject({ status: 409, body: { error: expect.stringContaining('MODEL_API_PRONTA') } })
  }
})

test('people who chose no AI get the one of their team, or else the platform’s', async () => {
  const standard = async () =>
    (await ana.call('/me/features')).body.llmProviders.find((one: { isDefault: boolean }) => one.isDefault).id
  await boss.call('/admin/aimodos-save', { texto: { p: 'livre', m: '' } })
  expect(await standard()).toBe('livre')
  await chief.call('/admin/aimodos-save', { texto: { p: 'pronta', m: 'm2' } })
  expect(await standard()).toBe('pronta')
  expect((await ana.call('/me/aimodos-get')).body).toEqual({
    user: {},
    org: { texto: { p: 'pronta', m: 'm2' } },
    platform: { texto: { p: 'livre', m: '' } },
  })
  expect((await chief.call('/admin/aimodos-get')).body).toMatchObject({
    texto: { p: 'pronta', m: 'm2' },
    analise: { p: '', m: '' },
  })
  // A SuperAdmin can look at the choices of a team.
  expect((await boss.call('/admin/aimodos-get', { orgId: acme })).body.texto).toEqual({ p: 'pronta', m: 'm2' })
  expect((await boss.call('/admin/aimodos-get')).body.texto).toEqual({ p: 'livre', m: '' })
})

test('a person’s own API has nothing to do with one of the platform that had the same id', async () => {
  const openai = { ...set, id: 'openai', label: 'OpenAI', apiKey: 'k' }
  const grants = { openai: { enabled: false, dailyMessages: 0, dailyTokens: 0, dailyImages: 0 } }
  const used = async () => Object.keys((await boss.call('/admin/metrics')).body.tokens7)
  await boss.call('/admin/llm-save', openai)
  await service.backend.access.countRequest({ uid: ana.uid, role: 'member', orgId: acme }, openai, 'prompt')
  await boss.call('/admin/user-set-grants', { uid: ana.uid, grants })
  await boss.call('/admin/llm-delete', { id: 'openai' })
  // No form shows the quota any more, so nobody could lift it.
  await ana.call('/me/llm-save', openai)
  expect((await ana.call('/me/features')).body.llmProviders[0]).toMatchObject({ id: expect.stringMatching(/^openai-/) })
  expect(await used()).toEqual(['openai'])
})
