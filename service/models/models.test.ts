import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ModelProvider } from '../../common/models'
import { says, startScriptedApi } from '../../journeys/scripted-api'
import { ollamaAt } from './models'
import { type Person, startTestService } from './test-service'

const api = await startScriptedApi(['qwen3:8b', 'nomic-embed-text'])
api.answer = says('Olá de verdade')
/** The APIs that a person is offered, except those for coding agents. */
const offered = async (person: Person) => {
  const { llmProviders } = (await person.call('/me/features')).body
  return (llmProviders as ModelProvider[]).filter(({ kind }) => kind !== 'code')
}

const question = [{ role: 'user', content: 'Oi' }]

test('an Ollama on this machine serves everybody until an API is set up for the platform', async () => {
  const environment = { OLLAMA_HOST: api.url.slice('http://'.length) }
  const alone = await (await startTestService(environment)).newPerson()
  expect(await offered(alone)).toMatchObject([{ id: 'ollama', models: ['qwen3:8b'], isDefault: true }])
  const { body } = await alone.call('/chat', { provider: 'ollama', messages: question })
  expect(body.choices[0].message.content).toBe('Olá de verdade')

  const setUp = await startTestService({ ...environment, MODEL_API_NOSSA: `{"baseUrl":"${api.url}"}` })
  const served = await setUp.newPerson()
  expect(await offered(served)).toMatchObject([{ id: 'nossa' }])
  expect((await served.call('/chat', { provider: 'ollama', messages: question })).status).toBe(409)

  // With several copies of the service, an Ollama beside one of them is ignored.
  const DATABASE_URL = `file:${join(setUp.folder, 'shared.db')}`
  const oneOfSeveral = await (await startTestService({ ...environment, DATABASE_URL })).newPerson()
  expect((await offered(oneOfSeveral))[0].id).toBe('demonstration')
})

test.each([
  ['0.0.0.0', 'http://127.0.0.1:11434'],
  [':1234', 'http://127.0.0.1:1234'],
  ['[::]:1234', 'http://127.0.0.1:1234'],
  ['http://casa:80', 'http://casa'],
  ['https://casa', 'https://casa'],
])('OLLAMA_HOST=%s means %s', (host, address) => expect(ollamaAt(host)).toBe(address))

test('the demonstration model answers until there is a real API', async () => {
  const person = await (await startTestService()).newPerson()
  const ids = async () => (await offered(person)).map(({ id }) => id)
  expect(await ids()).toEqual(['demonstration', 'demonstration-image'])
  const answer = await person.post('/chat', { stream: true, provider: 'demonstration', messages: question })
  expect(await answer.text()).toMatch(/^data: \{"choices":\[\{"delta":\{"content":".*\ndata: \[DONE\]\n$/s)
  await person.call('/me/llm-save', { id: 'minha', baseUrl: api.url, models: ['qwen3:8b'] })
  expect(await ids()).toEqual(['minha'])
})
