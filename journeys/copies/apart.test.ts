import { beforeAll, expect, test } from 'vitest'
import { startService, temporaryFolder } from '../basics'
import { type ScriptedApi, type ScriptedRequest, says, startScriptedApi } from '../scripted-api'
import { type ServiceCopies, sharedBackendOf, startCopies } from './service-copies'

let running: ServiceCopies
let api: ScriptedApi

const askProject = async (call: string, body: object) => {
  const answer = await fetch(`${running.project.url}/identitytoolkit.googleapis.com/v1/accounts:${call}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(body),
  })
  return answer.json()
}
const credentials = (name: string) => ({ email: `${name}@exemplo.com`, password: 'uma senha boa' })

/** Signs up an account. Its requests, by `ask`, go to the copy with the given index. */
const newAccount = async (fields: object) => {
  const { localId: uid, idToken } = await askProject('signUp', fields)
  const ask = async (copy: number, path: string, body: object = {}) => {
    const answer = await fetch(running.copies[copy].url + path, {
      method: 'POST',
      headers: { authorization: `Bearer ${idToken}`, 'content-type': 'application/json' },
      body: JSON.stringify(body),
    })
    return { status: answer.status, body: await answer.json().catch(() => null) }
  }
  return { uid, ask }
}
const join = async (name: string) => {
  const person = await newAccount(credentials(name))
  expect((await person.ask(0, '/claim-invite', { code: running.invite })).status).toBe(200)
  return person
}
let ana: Awaited<ReturnType<typeof join>>

beforeAll(async () => {
  api = await startScriptedApi()
  running = await startCopies({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_NOSSA: JSON.stringify({ baseUrl: `${api.url}/v1`, models: ['modelo-a'] }),
  })
  ana = await join('ana')
})

const question = { provider: 'nossa', stream: true, messages: [{ role: 'user', content: 'Olá' }] }

test('the daily limit counts messages to all copies', async () => {
  await ana.ask(0, '/admin/settings-save', { dailyMessages: 5 })
  const bia = await join('bia')
  // One request to each copy, so that both have loaded Bia's usage.
  await Promise.all([0, 1].map(copy => bia.ask(copy, '/chat', question)))
  const replies = await Promise.all(Array.from({ length: 60 }, (_, at) => bia.ask(at % 2, '/chat', question)))
  await ana.ask(0, '/admin/settings-save', { dailyMessages: 1000 })
  expect(replies.filter(({ status }) => status === 200)).toHaveLength(3)
})

test('a setting that was saved at one copy is returned by the other', async () => {
  const { orgId } = (await ana.ask(0, '/admin/org-create', { name: 'Acme' })).body
  await ana.ask(1, '/admin/org-role-get', { orgId })
  await ana.ask(0, '/admin/org-role-save', { orgId, role: 'member', grants: {}, features: { busca: false } })
  const { roleFeatures } = (await ana.ask(1, '/admin/org-role-get', { orgId })).body
  expect(roleFeatures).toEqual({ member: { busca: false } })
})

test('disabling an account at one copy cuts off its answer at the other', async () => {
  const caio = await join('caio')
  const { token } = (await caio.ask(0, '/me/device-token-create', { name: '' })).body
  /** The status of a request by a program with a device token. */
  const statusForProgram = async () => {
    const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
    const body = JSON.stringify({ messages: question.messages })
    return (await fetch(`${running.copies[1].url}/v1/chat/completions`, { method: 'POST', headers, body })).status
  }
  api.answer = says('Pronto.')
  expect(await statusForProgram()).toBe(200)
  // Hosted projects count in whole seconds: a token from the same second as the disabling would stay valid.
  await new Promise(done => setTimeout(done, 1000))
  const asked = new Promise<ScriptedRequest>(done => {
    api.answer = one => {
      one.say('Era uma vez ')
      done(one)
    }
  })
  void caio.ask(0, '/chat', question).catch(() => {})
  const { hungUp } = await asked
  let isCut = false
  void hungUp.then(() => {
    isCut = true
  })
  api.answer = says('Pronto.')
  await ana.ask(1, '/admin/user-disable', { uid: caio.uid, disabled: true })
  await expect.poll(() => isCut).toBe(true)
  expect((await askProject('signInWithPassword', credentials('caio'))).error.message).toBe('USER_DISABLED')
  await ana.ask(0, '/admin/user-disable', { uid: caio.uid, disabled: false })
  expect(await askProject('signInWithPassword', credentials('caio'))).toMatchObject({ localId: caio.uid })
  expect(await statusForProgram()).toBe(401)
})

test('a guest let in by one copy can use the other', async () => {
  const guest = await newAccount({ returnSecureToken: true })
  const people = [ana, guest].map(({ uid }) => [`u_${uid}`, { name: 'Alguém', color: '#000', online: true }])
  const room = { meta: { host: `u_${ana.uid}` }, participants: Object.fromEntries(people) }
  await running.project.live.update({ 'rooms/SALA': room })
  expect((await guest.ask(0, '/coop/guest-enter', { code: 'SALA' })).status).toBe(200)
  expect((await guest.ask(1, '/chat', { ...question, stream: false })).status).toBe(200)
  await running.project.live.update({ [`rooms/SALA/participants/u_${ana.uid}/online`]: false })
  expect((await guest.ask(1, '/chat', question)).body.error).toMatch(/^O anfitrião saiu da sala/)
})

test('an API stays available when a copy without its variable starts', async () => {
  const { environment } = await sharedBackendOf(running.folder)
  const other = await startService({ ...environment, VELMORA_DATA: running.folder })
  const { llmProviders } = (await ana.ask(0, '/me/features')).body
  expect(llmProviders).toContainEqual(expect.objectContaining({ id: 'nossa' }))
  await other.stop()
})

test('several copies can start for the first time at once', async () => {
  for (let tries = 0; tries < 3; tries++) {
    const VELMORA_DATA = temporaryFolder()
    const { environment } = await sharedBackendOf(VELMORA_DATA)
    const copies = await Promise.all([0, 1, 2].map(() => startService({ ...environment, VELMORA_DATA })))
    expect(new Set(copies.map(({ invite }) => invite)).size).toBe(1)
    await Promise.all(copies.map(copy => copy.stop()))
  }
})
