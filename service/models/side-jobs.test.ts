import { expect, test } from 'vitest'
import { type ScriptedRequest, says, startScriptedApi } from '../../journeys/scripted-api'
import { startTestService } from './test-service'

const api = await startScriptedApi()
const { service, newPerson } = await startTestService({
  MODEL_API_NOSSA: JSON.stringify({ baseUrl: `${api.url}/v1`, models: api.models, label: 'Nossa' }),
})
const { access } = service.backend
const LIMIT = 3
const newMember = async () => {
  const person = await newPerson()
  const nossa = { enabled: true, dailyMessages: LIMIT, dailyTokens: 0, dailyImages: 0 }
  await access.setPersonal(person.uid, { grants: { nossa } })
  return person
}
const fields = { provider: 'nossa', language: 'en', today: '2026-12-31' }
const messages = [{ role: 'user', content: 'Quanto é 6 × 7?' }]

test('a thread gets its title even after the daily limit, and the service itself words the question for it', async () => {
  const person = await newMember()
  api.answer = says('Olá')
  const prompt = { provider: 'nossa', stream: true, messages }
  for (let n = 0; n < LIMIT; n++) await (await person.post('/chat', prompt)).text()
  expect((await person.post('/chat', prompt)).status).toBe(429)
  let request!: ScriptedRequest
  api.answer = asked => {
    request = asked
    says(`{"titulo": "Contas", "descricao": "${'42 '.repeat(500)}", "tags": []}`)(asked)
  }
  const answer = await person.call('/chat/aside', { ...fields, messages, aside: { job: 'name', said: 'Oi' } })
  expect(answer.body).toEqual({ done: { title: 'Contas', desc: '42 '.repeat(500).slice(0, 140), tags: [] } })
  expect(request.body.max_tokens).toBe(8000)
  const [question, reminder] = request.body.messages.map(({ content }) => content)
  expect(question).toMatch(/^Com base na conversa abaixo, crie um título curto.+\n\nConversa:\nOi\n\nLANGUAGE/s)
  expect(reminder).toMatch(/^LANGUAGE.+Hoje é quinta-feira, 31 de dezembro de 2026\.$/s)
  expect(JSON.stringify(request.body)).not.toContain('6 × 7')
})

test('a prompt that claims to be a background request counts all the same', async () => {
  const person = await newMember()
  api.answer = says('42')
  const ask = async () => (await person.call('/chat', { provider: 'nossa', messages, aside: true })).status
  expect([await ask(), await ask(), await ask(), await ask()]).toEqual([200, 200, 200, 429])
  // Nor can a prompt hide in the conversation to be named: it can't be longer than a title needs.
  const long = { job: 'name', said: 'a'.repeat(2501) }
  expect((await person.call('/chat/aside', { ...fields, aside: long })).status).toBe(400)
})
