import { expect, test } from 'vitest'
import { startTestService } from '../models/test-service'
import { responseWith, startFakeVendors } from '../tasks/fake-vendors'

const vendors = await startFakeVendors()
const { newPerson } = await startTestService({ TASK_TOOLS_URL: vendors.url })
const ana = await newPerson()

const save = (plataforma: string, webhook: string) => ana.call('/chat-share/save', { plataforma, webhook })
const send = (plataforma: string) =>
  ana.call('/chat-share/send', { plataforma, titulo: 'Nomes', texto: 'Sessão <a> & b\nhttps://x/?coop=ABCD' })

test('an invitation reaches a channel in the format of its chat', async () => {
  expect((await send('slack')).body.error).toMatch(/^Nenhum webhook do Slack/)
  vendors.script = {
    'POST hooks.slack.com/services/T/B/x': 'ok',
    'POST a.environment.api.powerplatform.com/flow': responseWith(202, ''),
    'POST chat.googleapis.com/v1/spaces/s/messages': { name: 'm' },
  }
  await save('slack', ' https://hooks.slack.com/services/T/B/x ')
  await save('teams', 'https://a.environment.api.powerplatform.com:443/flow?sig=s')
  await save('googlechat', 'https://chat.googleapis.com/v1/spaces/s/messages?key=k&token=t')
  expect((await ana.call('/chat-share/status')).body).toEqual({ apps: { slack: true, teams: true, googlechat: true } })
  for (const chat of ['slack', 'teams', 'googlechat']) expect((await send(chat)).status).toBe(200)
  const [slack, teams, google] = vendors.requests
  expect(slack.body).toEqual({ text: 'Sessão &lt;a&gt; &amp; b\nhttps://x/?coop=ABCD' })
  expect(teams.query).toEqual({ sig: 's' })
  expect(teams.body.attachments[0].content.body.map(({ text }: { text: string }) => text)).toEqual([
    'Nomes',
    'Sessão <a> & b',
    'https://x/?coop=ABCD',
  ])
  expect(google).toMatchObject({
    query: { key: 'k', token: 't' },
    body: { text: expect.stringMatching(/^Sessão <a>/) },
  })

  vendors.script = { 'POST hooks.slack.com/services/T/B/x': responseWith(404, 'no_service') }
  expect(await send('slack')).toMatchObject({ status: 424, body: { error: expect.stringMatching(/^O Slack recusou/) } })
  for (const answer of ['hangs up', responseWith(502, '<html>')]) {
    vendors.script = { 'POST hooks.slack.com/services/T/B/x': answer }
    expect((await send('slack')).body.error).toMatch(/^Não foi possível falar com o Slack .* veja no canal/)
  }
  await save('slack', '')
  expect((await ana.call('/chat-share/status')).body.apps.slack).toBe(false)
})

test.each([
  ['slack', 'http://hooks.slack.com/services/x'],
  ['slack', 'https://hooks.slack.com.exemplo.com/services/x'],
  ['slack', 'https://hooks.slack.com:8443/x'],
  ['slack', 'https://hooks.slack.com@10.0.0.1/x'],
  ['teams', 'https://outlook.office.com/webhook/x'],
  ['googlechat', 'https://hooks.slack.com/services/x'],
  ['googlechat', 'chat.googleapis.com'],
])('for %s, %s is refused as a webhook', async (chat, address) => {
  expect((await save(chat, address)).status).toBe(400)
})
