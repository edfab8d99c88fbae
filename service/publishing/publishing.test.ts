import { expect, test } from 'vitest'
import { startTestService } from '../models/test-service'

const { service, newPerson } = await startTestService()
const [ana, bruno] = [await newPerson(), await newPerson()]

const read = async (token: unknown) => {
  const answer = await fetch(`${service.url}/public/thread`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ token }),
  })
  return { status: answer.status, body: await answer.json() }
}

const thread = (fields = {}) => ({
  threadId: '1767100000000',
  title: 'Lisboa',
  desc: '',
  updatedAt: '30/12/2026, 14:05:09',
  messages: [{ role: 'user', content: 'Oi' }],
  renovar: false,
  token: null,
  ...fields,
})
const publish = async (person: typeof ana, fields = {}) => {
  const answer = await person.post('/public/thread-publish', thread(fields))
  return { status: answer.status, body: await answer.json() }
}

test('a thread has one copy, whichever device publishes it, until its owner turns it off', async () => {
  const [one, other] = await Promise.all([publish(ana), publish(ana)])
  const { token } = one.body
  expect(token).toMatch(/^[A-Za-z\d]{20,}$/)
  expect(other.body.token).toBe(token)
  // An older thread has a different id on each device.
  const messages = [{ role: 'ai', content: 'Olá', reasoning: 'segredo', inactive: true }]
  expect((await publish(ana, { threadId: '7', renovar: true, token, messages })).body.token).toBe(token)
  expect(await read(token)).toEqual({
    status: 200,
    body: {
      token,
      title: 'Lisboa',
      desc: '',
      updatedAt: thread().updatedAt,
      messages: [{ role: 'ai', content: 'Olá' }],
    },
  })

  // Other people can neither change nor remove the copy.
  expect((await publish(bruno, { renovar: true, token, title: 'Minha' })).body.token).not.toBe(token)
  await bruno.post('/public/thread-unpublish', { token })
  expect((await read(token)).body.title).toBe('Lisboa')

  expect((await ana.post('/public/thread-unpublish', { token })).status).toBe(200)
  expect((await read(token)).status).toBe(404)
  expect((await ana.post('/public/thread-unpublish', { token })).status).toBe(200)
  expect((await publish(ana, { threadId: '7' })).body.token).not.toBe(token)
})

const script = '</script><script>alert(1)</script>\u0000\u2028'

test.each<[string, object, number]>([
  [
    'markup and script in every field',
    { title: script, desc: script, messages: [{ role: 'ai', content: script }] },
    200,
  ],
  ['SQL for a thread', { threadId: `1'; drop table published; --` }, 200],
  ['SQL for a token', { token: `' or 1=1 --` }, 400],
  ['a role of the program', { messages: [{ role: 'mcp', content: 'resultado' }] }, 400],
  ['an endless title', { title: 'a'.repeat(2000) }, 400],
  ['5 MB of text', { messages: [{ role: 'ai', content: 'a'.repeat(5_000_000) }] }, 413],
])('a thread is published with its text unchanged, or refused if it is invalid: %s', async (_, fields, status) => {
  const answer = await publish(ana, fields)
  expect(answer.status).toBe(status)
  if (status === 200) expect((await read(answer.body.token)).body).toMatchObject('title' in fields ? fields : {})
})

test.each(['', 'a'.repeat(32), '%', { $ne: '' }, null, 'a'.repeat(5_000_000)])(
  'a guessed token opens no thread: %j',
  async token => {
    const { status, body } = await read(token)
    expect([400, 404, 413]).toContain(status)
    expect(body).toEqual({ error: expect.any(String) })
  },
)

test('publishing needs an account', async () => {
  for (const path of ['/public/thread-publish', '/public/thread-unpublish']) {
    const answer = await fetch(service.url + path, { method: 'POST', body: JSON.stringify(thread()) })
    expect(answer.status).toBe(401)
  }
})
