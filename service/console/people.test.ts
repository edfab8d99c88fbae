import { initializeApp } from 'firebase/app'
import { connectAuthEmulator, createUserWithEmailAndPassword, getAuth, updateEmail } from 'firebase/auth'
import { expect, test } from 'vitest'
import type { InviteEntry, MemberEntry } from '../../common/console/people'
import { says, startScriptedApi } from '../../journeys/scripted-api'
import { dayOf, sharedUsageId } from '../access/usage'
import { startTestService } from '../models/test-service'

const api = await startScriptedApi()
api.answer = says('Olá')
const { service, newPerson } = await startTestService({
  MODEL_API_NOSSA: JSON.stringify({ baseUrl: `${api.url}/v1`, models: api.models, label: 'Nossa' }),
})
const { live, members } = service.backend
const boss = await newPerson('superadmin')
const { orgId } = (await boss.call('/admin/org-create', { name: 'Padaria' })).body
const chief = await newPerson('orgadmin', orgId)
const question = { provider: 'nossa', stream: true, messages: [{ role: 'user', content: 'Oi' }] }

const readMembers = async (admin = boss): Promise<MemberEntry[]> => (await admin.call('/admin/users')).body.users

test('nobody can change their own account, and the platform always keeps a SuperAdmin', async () => {
  const own = 'Você não pode alterar a própria conta.'
  const self = (uid: string): [string, object][] => [
    ['user-set-role', { uid, role: 'member', orgId }],
    ['user-set-grants', { uid, grants: {} }],
    ['user-disable', { uid, disabled: true }],
  ]
  for (const [path, body] of self(boss.uid)) {
    expect(await boss.call(`/admin/${path}`, body)).toEqual({ status: 403, body: { error: own } })
  }
  const second = await newPerson()
  await second.call('/admin/bootstrap')
  await boss.call('/admin/superadmin-add', { email: second.email.toUpperCase(), isSure: false })
  expect((await members.get(second.uid))!.role).toBe('superadmin')
  // Of two SuperAdmins who are demoted at the same time, one stays.
  const gone = await Promise.all([boss, second].map(({ uid }) => members.setRole(uid, 'domestic', null)))
  expect(gone.sort()).toEqual([false, true])
  await members.setRole(boss.uid, 'superadmin', null)
  expect((await boss.call('/admin/user-set-role', { uid: second.uid, role: 'domestic' })).status).toBe(200)
  expect(await live.get(`roles/${second.uid}`)).toBe('domestic')
})

test.each<[string, string, object, number]>([
  ['a role that isn’t theirs to give', 'user-set-role', { role: 'superadmin' }, 403],
  ['a SuperAdmin', 'user-disable', { uid: boss.uid, disabled: true }, 403],
  ['another organisation', 'user-set-role', { role: 'member', orgId: 'outra' }, 403],
  ['a code for SuperAdmins', 'invite-create', { code: 'A', role: 'superadmin' }, 400],
  ['a code for outsiders', 'invite-create', { code: 'A', role: 'domestic' }, 403],
])('the administrator of an organisation can’t touch %s', async (_, path, body, status) => {
  const { uid } = await newPerson('member', orgId)
  expect((await chief.call(`/admin/${path}`, { uid, ...body })).status).toBe(status)
})

test('an invitation code leads into its organisation, and only works for the address that it was made for', async () => {
  const create = (body: object, admin = boss) => admin.call('/admin/invite-create', body)
  expect((await create({ code: 'x', role: 'superadmin' })).status).toBe(400)
  expect((await create({ email: 'a@b.co', role: 'member' })).body.error).toBe('Escolha uma empresa.')
  expect((await create({ code: 'x', role: 'member', orgId: 'nenhuma' })).status).toBe(404)
  expect((await create({ code: ' sol-1 ' }, chief)).body).toEqual({ code: 'SOL-1' })
  expect((await create({ code: 'SOL-1', role: 'domestic' })).status).toBe(409)

  const guest = await newPerson('none')
  await service.backend.store.execute({ sql: 'delete from members where uid = ?', args: [guest.uid] })
  const { code } = (await create({ email: 'outra@exemplo.com' }, chief)).body
  await chief.call('/admin/bootstrap')
  expect((await create({ email: chief.email }, chief)).status).toBe(409)
  expect((await guest.call('/claim-invite', { code })).status).toBe(403)
  await chief.call('/admin/invite-revoke', { code: 'SOL-1', active: false })
  expect((await guest.call('/claim-invite', { code: 'SOL-1' })).status).toBe(403)
  await chief.call('/admin/invite-revoke', { code: 'SOL-1', active: true })
  expect((await guest.call('/claim-invite', { code: 'sol-1' })).body).toEqual({ role: 'member', orgId })
  const invites: InviteEntry[] = (await chief.call('/admin/invites')).body.invites
  expect(invites).toEqual([
    { code, role: 'member', orgId, uses: 0, active: true, email: 'outra@exemplo.com' },
    { code: 'SOL-1', role: 'member', orgId, uses: 1, active: true },
  ])
})

test('a code that was only half created is listed, and works once it is activated again', async () => {
  await service.backend.store.execute({
    sql: `insert into invites (code, role, org_id, created_at) values ('MEIO', 'orgadmin', ?, 0)`,
    args: [orgId],
  })
  const person = await newPerson('none')
  await service.backend.store.execute({ sql: 'delete from members where uid = ?', args: [person.uid] })
  expect((await person.call('/claim-invite', { code: 'MEIO' })).status).toBe(403)
  expect((await chief.call('/admin/invite-revoke', { code: 'MEIO', active: true })).status).toBe(200)
  expect((await person.call('/claim-invite', { code: 'MEIO' })).body).toEqual({ role: 'orgadmin', orgId })
})

test.each<[string, string, object]>([
  ['is locked out', 'user-disable', { disabled: true }],
  ['becomes an ordinary member', 'user-set-role', { role: 'member' }],
])('an administrator who %s can’t come back with a code for administrators that they made', async (_, path, body) => {
  const { orgId } = (await boss.call('/admin/org-create', { name: path })).body
  const [former, friend] = [await newPerson('orgadmin', orgId), await newPerson('none')]
  await service.backend.store.execute({ sql: 'delete from members where uid = ?', args: [friend.uid] })
  const codes = { orgadmin: `VOLTO-${path}`.toUpperCase(), member: `EQUIPE-${path}`.toUpperCase() }
  for (const [role, code] of Object.entries(codes)) await former.call('/admin/invite-create', { code, role })
  const oldCode = `ANTIGO-${path}`.toUpperCase()
  await former.call('/admin/invite-create', { code: oldCode, role: 'orgadmin' })
  // Older versions didn't store who made a code.
  await service.backend.store.execute({ sql: 'update invites set made_by = null where code = ?', args: [oldCode] })
  expect((await boss.call(`/admin/${path}`, { uid: former.uid, orgId, ...body })).status).toBe(200)
  for (const code of [codes.orgadmin, oldCode]) {
    expect((await friend.call('/claim-invite', { code })).status).toBe(403)
  }
  const invites: InviteEntry[] = (await boss.call('/admin/invites')).body.invites
  expect(invites.find(({ code }) => code === codes.orgadmin)!.active).toBe(false)
  // The others in the company may count on its codes for members.
  expect((await friend.call('/claim-invite', { code: codes.member })).body).toEqual({ role: 'member', orgId })
})

test('people whose own quota was removed follow that of their role, even if it changes later', async () => {
  const person = await newPerson('member', orgId)
  const grants = (dailyMessages: number) => ({ grants: { nossa: { dailyMessages } } })
  for (const own of [1, 0]) await chief.call('/admin/user-set-grants', { uid: person.uid, ...grants(own) })
  const role = { orgId, role: 'member', features: {} }
  await chief.call('/admin/org-role-save', { ...role, ...grants(1) })
  const answers = await Promise.all([1, 2].map(() => person.post('/chat', question)))
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 429])
  await chief.call('/admin/org-role-save', { ...role, grants: { nossa: {} } })
})

test('disabling an account cuts it off at once, even during an answer, and enabling it restores its role', async () => {
  const ana = await newPerson('member', orgId)
  const stopped = new Promise<void>(done => {
    api.answer = asked => {
      asked.say('Era uma vez')
      void asked.hungUp.then(done)
    }
  })
  const reader = (await ana.post('/chat', question)).body!.getReader()
  await reader.read()
  await chief.call('/admin/user-disable', { uid: ana.uid, disabled: true })
  await expect(reader.read()).rejects.toThrow()
  await stopped
  expect((await ana.call('/me/features')).status).toBe(401)
  const signIn = async () => {
    const answer = await fetch(`${service.url}/identitytoolkit.googleapis.com/v1/accounts:signInWithPassword?key=x`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ email: ana.email, password: 'uma senha boa', returnSecureToken: true }),
    })
    return answer.json()
  }
  expect((await signIn()).error.message).toBe('USER_DISABLED')
  expect((await readMembers(chief)).find(({ uid }) => uid === ana.uid)).toMatchObject({
    disabled: true,
    role: 'member',
  })

  await chief.call('/admin/user-disable', { uid: ana.uid, disabled: false })
  const { idToken } = await signIn()
  const answer = await fetch(`${service.url}/admin/bootstrap`, {
    method: 'POST',
    headers: { authorization: `Bearer ${idToken}` },
    body: '{}',
  })
  expect(await answer.json()).toEqual({ admin: false, role: 'member' })
  api.answer = says('Olá')
})

test('the service itself refuses disabled accounts, in case a hosted project still lets them in', async () => {
  const ana = await newPerson('member', orgId)
  await members.setDisabled(ana.uid, true)
  expect(await ana.call('/me/features')).toEqual({
    status: 403,
    body: { error: 'Sua conta foi desativada. Fale com quem administra o Velmora.' },
  })
})

test('the console shows people’s profiles and usage', async () => {
  const ana = await newPerson('member', orgId)
  const now = Date.now()
  await live.update({
    [`users/${ana.uid}/profile`]: {
      name: 'Ana Prado',
      onboarded: true,
      toured: 'sim',
      onboard: { role: 'Dev', goal: ['Código'] },
    },
    [`users/${ana.uid}/threads`]: { a: { title: 'x' }, b: { title: 'y' } },
    [`users/${ana.uid}/devices`]: { a: { lastSeen: now }, b: { lastSeen: now - 40 * 86_400_000 }, c: 'nada' },
  })
  await ana.call('/admin/bootstrap')
  await (await ana.post('/chat', question)).text()
  await service.backend.access.usage.flush()
  expect((await readMembers()).find(({ uid }) => uid === ana.uid)).toEqual({
    uid: ana.uid,
    name: 'Ana Prado',
    email: ana.email,
    role: 'member',
    orgId,
    disabled: false,
    usageToday: 1,
    grants: {},
    features: {},
    onboarded: true,
    toured: false,
    touredAt: null,
    nickname: null,
    onboard: { role: 'Dev', goal: ['Código'] },
  })
  // The figures include what the administrator did just now.
  await live.update({ [`users/${chief.uid}/threads`]: { c: { title: 'z' } } })
  const { body } = await chief.call('/admin/metrics')
  expect(body).toMatchObject({
    totalThreads: 3,
    activeDevices: 1,
    nomes: { nossa: 'Nossa' },
    topUsuarios: expect.arrayContaining([{ uid: ana.uid, name: 'Ana Prado', role: 'member', threads: 2, tokens7: 2 }]),
  })
  expect((await boss.call('/admin/user-usage', { uid: ana.uid })).body).toEqual({
    hoje: { nossa: { tokens: 2 } },
    semana: { nossa: { tokens: 2, msgs: 1 } },
    nomes: expect.objectContaining({ nossa: 'Nossa' }),
  })

  // Guests of rooms aren't listed among the heaviest users.
  await service.backend.store.execute({
    sql: `insert into usage select 'visita' || value, ?, 'nossa', 1, 1000, 0, 0, 0, null from json_each('[1,2,3,4,5,6,7,8,9,10]')`,
    args: [dayOf(now)],
  })
  const { topUsuarios } = (await boss.call('/admin/metrics')).body
  expect(topUsuarios).toContainEqual(expect.objectContaining({ uid: ana.uid }))

  // The usage of accounts that began as a person's guests counts for that person.
  await service.backend.store.execute({
    sql: `insert into usage values (?, ?, 'nossa', 4, 1000, 0, 0, 0, null)`,
    args: [sharedUsageId(ana.uid), dayOf(now)],
  })
  expect((await readMembers()).find(({ uid }) => uid === ana.uid)).toMatchObject({ usageToday: 5 })
  expect((await boss.call('/admin/user-usage', { uid: ana.uid })).body.semana).toEqual({
    nossa: { tokens: 1002, msgs: 5 },
  })

  // An absurd number of devices isn't read, since everybody would have to wait for it.
  const endless = Object.fromEntries(Array.from({ length: 20_000 }, (_, at) => [`d${at}`, { lastSeen: now }]))
  await live.update({ [`users/${ana.uid}/devices`]: endless })
  await ana.call('/admin/bootstrap')
  expect((await chief.call('/admin/metrics')).body.activeDevices).toBe(0)
})

test('administrators never see the id of a person’s own API, even after it was removed', async () => {
  const ana = await newPerson('member', orgId)
  await ana.call('/me/llm-save', { id: 'segredo', baseUrl: api.url, models: ['modelo-a'] })
  await (await ana.post('/chat', { ...question, provider: 'segredo' })).text()
  for (const change of [() => {}, () => ana.call('/me/llm-delete', { id: 'segredo' })]) {
    await change()
    const { semana, nomes } = (await chief.call('/admin/user-usage', { uid: ana.uid })).body
    expect([Object.keys(semana), JSON.stringify(nomes)]).toEqual([['*'], expect.not.stringContaining('segredo')])
    expect(JSON.stringify((await boss.call('/admin/metrics')).body)).not.toContain('segredo')
  }
})

test('usage stays in the figures of the company that it was for when a person moves to another one', async () => {
  const [ana, next] = await Promise.all([newPerson('member', orgId), newPerson('orgadmin', 'vizinha')])
  await chief.call('/admin/llm-save', { id: 'sigilosa', baseUrl: api.url, models: ['modelo-a'] })
  await (await ana.post('/chat', { ...question, provider: 'sigilosa' })).text()
  await service.backend.access.usage.flush()
  await service.backend.members.setRole(ana.uid, 'member', 'vizinha')
  expect((await chief.call('/admin/metrics')).body.tokensHoje).toMatchObject({ sigilosa: 2 })
  for (const answer of [await next.call('/admin/metrics'), await next.call('/admin/user-usage', { uid: ana.uid })]) {
    expect(answer.status).toBe(200)
    expect(JSON.stringify(answer.body)).not.toContain('sigilosa')
  }
  await chief.call('/admin/llm-delete', { id: 'sigilosa' })
})

test('an organisation gives its people no more than its own quotas, and quotas missing in a request stay', async () => {
  const ana = await newPerson('member', orgId)
  const grant = (dailyMessages: number) => ({ enabled: true, dailyMessages, dailyTokens: 0, dailyImages: 0 })
  await boss.call('/admin/org-set-ceiling', { orgId, ceiling: { nossa: grant(50) } })
  const setGrants = async (grants: object) => {
    await chief.call('/admin/user-set-grants', { uid: ana.uid, grants })
    return (await readMembers()).find(({ uid }) => uid === ana.uid)!.grants
  }
  expect(await setGrants({ nossa: grant(90), outra: grant(7) })).toEqual({ nossa: grant(50), outra: grant(7) })
  // A removed quota isn't stored, so that the person follows the ceiling when it rises.
  expect(await setGrants({ nossa: grant(0) })).toEqual({ outra: grant(7) })
  await chief.call('/admin/org-role-save', { orgId, role: 'member', grants: {}, features: { task: false } })
  expect((await ana.call('/me/features')).body.features).toMatchObject({ busca: true, task: false })
  await boss.call('/admin/org-set-ceiling', { orgId, ceiling: { nossa: { ...grant(50), enabled: false } } })
  expect((await ana.call('/me/features')).body.llmProviders).toEqual([])

  // The list of quotas can't grow endlessly, since it is read with every request.
  for (const name of ['a', 'b']) {
    const many = Object.fromEntries(Array.from({ length: 400 }, (_, at) => [`${name}${at}`, grant(1)]))
    await setGrants(many)
  }
  expect(Object.keys(await setGrants({}))).toHaveLength(500)
})

test('people who leave an organisation lose the settings that it made for them', async () => {
  const { uid, call } = await newPerson('member', orgId)
  await boss.call('/admin/role-features-save', { role: 'domestic', features: { busca: false } })
  await chief.call('/admin/user-set-grants', { uid, grants: { outra: { dailyMessages: 3 } } })
  await chief.call('/admin/user-set-features', { uid, features: { busca: true } })
  const currentSettings = async () => {
    const { grants } = (await readMembers()).find(one => one.uid === uid)!
    return [Object.keys(grants), (await call('/me/features')).body.features.busca]
  }
  await chief.call('/admin/user-set-role', { uid, role: 'orgadmin' })
  expect(await currentSettings()).toEqual([['outra'], true])
  await chief.call('/admin/user-set-role', { uid, role: 'domestic' })
  expect(await currentSettings()).toEqual([[], false])
})

test('a person can be appointed to run an organisation, and a SuperAdmin stays one', async () => {
  const ana = await newPerson()
  await Promise.all([ana, boss].map(one => one.call('/admin/bootstrap')))
  const { orgId } = (await boss.call('/admin/org-create', { name: 'Livraria' })).body
  const organisation = async () =>
    (await boss.call('/admin/org-list')).body.orgs.find((one: { orgId: string }) => one.orgId === orgId)
  const appoint = async (email: string) =>
    (await boss.call('/admin/org-set-admin', { orgId, email, isSure: false })).body
  expect(await organisation()).toMatchObject({ members: 0, adminUid: null })
  // A page from before an update doesn't send `isSure`, and is told to reload.
  const { body: refused } = await boss.call('/admin/org-set-admin', { orgId, email: ana.email })
  expect(refused.error).toContain('Recarregue a página')
  expect(await appoint(ana.email)).toEqual({ manteveSuperadmin: false })
  expect(await organisation()).toMatchObject({ members: 1, adminUid: ana.uid })
  expect(await appoint(boss.email)).toEqual({ manteveSuperadmin: true })
  expect(await organisation()).toMatchObject({ members: 2, adminUid: boss.uid })
  expect((await boss.call('/admin/bootstrap')).body.role).toBe('superadmin')
  // Both belong to the organisation now, and stay in it as SuperAdmins.
  await boss.call('/admin/superadmin-add', { email: ana.email, isSure: false })
  for (const { uid } of [ana, boss]) expect(await members.get(uid)).toEqual({ uid, role: 'superadmin', orgId })
})

test('nobody gets a role that is meant for another person by using their e-mail address', async () => {
  const auth = getAuth(initializeApp({ apiKey: 'x' }))
  connectAuthEmulator(auth, service.url, { disableWarnings: true })
  const claim = async (code: string) => {
    const authorization = `Bearer ${await auth.currentUser!.getIdToken()}`
    const headers = { 'content-type': 'application/json', authorization }
    const body = JSON.stringify({ code })
    expect((await fetch(`${service.url}/claim-invite`, { method: 'POST', headers, body })).status).toBe(200)
    await fetch(`${service.url}/admin/bootstrap`, { method: 'POST', headers, body: '{}' })
  }
  const codeFor = async (email: string, admin: typeof boss) =>
    (await admin.call('/admin/invite-create', { email, role: 'member', orgId })).body.code
  await boss.call('/admin/invite-create', { code: 'TODOS', role: 'member', orgId })
  const targetEmail = 'diretora@exemplo.com'
  const signUp = (email: string) => createUserWithEmailAndPassword(auth, email, 'uma senha boa')

  // If the service can't tell whose address it is, it changes nothing until the administrator confirms.
  const attempts: [who: string, act: () => Promise<unknown>, expected: number | string][] = [
    [
      'joined with another address and changed to this one',
      async () => {
        const code = await codeFor('membro@exemplo.com', boss)
        const { user } = await signUp('membro@exemplo.com')
        const headers = { 'content-type': 'application/json', authorization: `Bearer ${await user.getIdToken()}` }
        await fetch(`${service.url}/claim-invite`, { method: 'POST', headers, body: JSON.stringify({ code }) })
        await updateEmail(user, targetEmail)
        await claim(code)
      },
      409,
    ],
    ['signed up with the address and an open code', () => signUp(targetEmail).then(() => claim('TODOS')), 'unsure'],
    [
      'was invited at the address by the administrator of an organisation',
      async () => {
        const code = await codeFor(targetEmail, chief)
        await signUp(targetEmail)
        await claim(code)
      },
      'unsure',
    ],
    [
      'was invited at the address by a SuperAdmin',
      async () => {
        const code = await codeFor(targetEmail, boss)
        await signUp(targetEmail)
        await claim(code)
      },
      'done',
    ],
  ]
  for (const [who, act, expected] of attempts) {
    await act()
    for (const path of ['superadmin-add', 'org-set-admin']) {
      const { status, body } = await boss.call(`/admin/${path}`, { email: targetEmail, orgId, isSure: false })
      expect(status === 200 ? (body.unsure ? 'unsure' : 'done') : status, `${who}: ${path}`).toBe(expected)
    }
    const { uid } = auth.currentUser!
    expect((await members.get(uid))!.role, who).toBe(expected === 'done' ? 'superadmin' : 'member')
    await updateEmail(auth.currentUser!, `${uid.toLowerCase()}@exemplo.com`)
    await service.backend.people.refresh(service.backend, { uid, email: auth.currentUser!.email!, token: {} }, 0)
  }
})
