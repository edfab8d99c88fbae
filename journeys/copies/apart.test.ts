import { beforeAll, expect, test } from 'vitest'
import { startOne, temporaryFolder } from '../ground'
import { type Asked, type ScriptedApi, says, startScriptedApi } from '../scripted-api'
import { type Several, sharedBy, startSeveral } from './several'

let all: Several
let api: ScriptedApi

/** Somebody with an account, who puts each question to the copy that the test names. */
const join = async (name: string) => {
  const signUp = await fetch(`${all.project.url}/identitytoolkit.googleapis.com/v1/accounts:signUp`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ email: `${name}@exemplo.com`, password: 'uma senha boa' }),
  })
  const { localId: uid, idToken } = await signUp.json()
  const ask = async (copy: number, path: string, body: object = {}) => {
    const answer = await fetch(all.copies[copy].url + path, {
      method: 'POST',
      headers: { authorization: `Bearer ${idToken}`, 'content-type': 'application/json' },
      body: JSON.stringify(body),
    })
    return { status: answer.status, body: await answer.json().catch(() => null) }
  }
  expect((await ask(0, '/claim-invite', { code: all.invite })).status).toBe(200)
  return { uid, ask }
}
let ana: Awaited<ReturnType<typeof join>>

beforeAll(async () => {
  api = await startScriptedApi()
  all = await startSeveral({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_NOSSA: JSON.stringify({ baseUrl: `${api.url}/v1`, models: ['modelo-a'] }),
  })
  ana = await join('ana')
})

const question = { provider: 'nossa', stream: true, messages: [{ role: 'user', content: 'Olá' }] }

test('a day’s limit holds for all copies together', async () => {
  await ana.ask(0, '/admin/settings-save', { dailyMessages: 5 })
  const bia = await join('bia')
  // Both copies know her by now.
  await Promise.all([0, 1].map(copy => bia.ask(copy, '/chat', question)))
  const rest = await Promise.all(Array.from({ length: 20 }, (_, at) => bia.ask(at % 2, '/chat', question)))
  await ana.ask(0, '/admin/settings-save', { dailyMessages: 1000 })
  expect(rest.filter(({ status }) => status === 200)).toHaveLength(3)
})

test('what was set at one copy is what the other shows, and builds on', async () => {
  const { orgId } = (await ana.ask(0, '/admin/org-create', { name: 'Acme' })).body
  await ana.ask(1, '/admin/org-role-get', { orgId })
  await ana.ask(0, '/admin/org-role-save', { orgId, role: 'member', grants: {}, features: { busca: false } })
  const { roleFeatures } = (await ana.ask(1, '/admin/org-role-get', { orgId })).body
  expect(roleFeatures).toEqual({ member: { busca: false } })
})

test('who is locked out at one copy gets no more of an answer from the other', async () => {
  const caio = await join('caio')
  const asked = new Promise<Asked>(done => {
    api.answer = one => {
      one.say('Era uma vez ')
      done(one)
    }
  })
  void caio.ask(0, '/chat', question).catch(() => {})
  const { hungUp, end } = await asked
  api.answer = says('Pronto.')
  await ana.ask(1, '/admin/user-disable', { uid: caio.uid, disabled: true })
  const late = new Promise(done => setTimeout(done, 10_000, 'goes on'))
  const outcome = await Promise.race([hungUp.then(() => 'cut'), late])
  end()
  expect(outcome).toBe('cut')
})

test('copies may start for the first time at the same moment', async () => {
  for (let tries = 0; tries < 5; tries++) {
    const VELMORA_DATA = temporaryFolder()
    const { environment } = await sharedBy(VELMORA_DATA)
    const copies = await Promise.all([0, 1, 2].map(() => startOne({ ...environment, VELMORA_DATA })))
    await Promise.all(copies.map(copy => copy.stop()))
  }
})
