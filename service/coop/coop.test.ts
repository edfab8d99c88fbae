import { expect, test } from 'vitest'
import { startTestService } from '../models/test-service'

const { newPerson, service } = await startTestService()
const ana = await newPerson()

const call = async (path: string, body: object, token?: string) => {
  const answer = await fetch(service.url + path, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
    body: JSON.stringify(body),
  })
  return { status: answer.status, body: await answer.json() }
}
const SIGN_UP = '/identitytoolkit.googleapis.com/v1/accounts:signUp?key=x'

/** A visitor who came by a link: an account without e-mail and password. */
const newGuest = async () => {
  const { body } = await call(SIGN_UP, { returnSecureToken: true })
  return { uid: body.localId as string, token: body.idToken as string }
}

const room = (host: string, ...guests: { uid: string }[]) => ({
  meta: { host: `u_${host}`, threadTitle: 'Nomes' },
  participants: Object.fromEntries(
    [host, ...guests.map(({ uid }) => uid)].map(uid => [`u_${uid}`, { name: 'Ana', color: '#000', online: true }]),
  ),
})

const question = { provider: 'demonstration', stream: true, messages: [{ role: 'user', content: 'oi' }] }
const chatStatus = async (token: string) => {
  const answer = await fetch(`${service.url}/chat`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
    body: JSON.stringify(question),
  })
  await answer.text()
  return answer.status
}

test('a guest can use the models only while they are in the room with a host who is a member', async () => {
  const { live } = service.backend
  const [caio, dora] = [await newGuest(), await newGuest()]
  await live.update({ 'rooms/ABCD': room(ana.uid, caio), 'rooms/WXYZ': room(caio.uid, dora) })
  expect((await call('/coop/room-check', { code: 'ABCD' })).body).toEqual({ hostOnline: true, title: 'Nomes' })
  expect(await chatStatus(caio.token)).toBe(403)
  expect((await call('/coop/guest-enter', { code: 'ABCD' }, caio.token)).status).toBe(200)
  // Older versions stored no host: the guest gets one with the next request.
  await service.backend.store.execute('update guests set host = null')
  expect(await chatStatus(caio.token)).toBe(200)

  // It isn't enough to know the code, or to have been in the room before.
  expect((await call('/coop/guest-enter', { code: 'ABCD' }, dora.token)).status).toBe(403)
  await live.update({ [`rooms/ABCD/participants/u_${caio.uid}/online`]: false })
  expect(await chatStatus(caio.token)).toBe(403)
  await live.update({ [`rooms/ABCD/participants/u_${caio.uid}/online`]: true })

  // Guests can't bring guests, and a code can only lead to a room.
  expect((await call('/coop/room-check', { code: 'WXYZ' })).body).toEqual({ hostOnline: false })
  expect((await call('/coop/guest-enter', { code: 'WXYZ' }, dora.token)).status).toBe(403)
  expect((await call('/coop/guest-enter', { code: '../users' }, dora.token)).status).toBe(400)
  expect(await chatStatus(dora.token)).toBe(403)

  await live.update({ [`rooms/ABCD/participants/u_${ana.uid}/online`]: false })
  expect(await chatStatus(caio.token)).toBe(403)
  expect((await call('/coop/guest-enter', { code: 'ABCD' }, caio.token)).status).toBe(403)
})

test('a guest stays with their first host when the room gets a new one, unless the new host is a colleague of the first', async () => {
  const { live, access } = service.backend
  const [rui, bia, davi] = [await newPerson(), await newPerson('member', 'bolos'), await newPerson('member', 'bolos')]
  const caio = await newGuest()
  const people = Object.assign({}, ...[rui, bia, davi].map(({ uid }) => room(uid).participants))
  const opened = room(rui.uid, caio)
  await live.update({ 'rooms/HOST': { ...opened, participants: { ...opened.participants, ...people } } })
  const enter = async () => (await call('/coop/guest-enter', { code: 'HOST' }, caio.token)).body.host
  const payers = async () => {
    await access.usage.flush()
    const { rows } = await service.backend.store.execute('select uid, messages from usage')
    return Object.fromEntries(rows.map(({ uid, messages }) => [uid, messages]))
  }
  expect(await enter()).toBe(`u_${rui.uid}`)

  // Bia, who works for a company, is the host now, but only newcomers become her guests.
  await live.update({ 'rooms/HOST/meta/host': `u_${bia.uid}` })
  expect([await enter(), await chatStatus(caio.token)]).toEqual([`u_${rui.uid}`, 200])
  expect(await payers()).toMatchObject({ [rui.uid]: 1 })
  expect(await payers()).not.toHaveProperty(bia.uid)
  await live.update({ [`rooms/HOST/participants/u_${rui.uid}/online`]: false })
  expect([await enter(), await chatStatus(caio.token)]).toEqual([undefined, 403])

  const eva = await newGuest()
  await live.update({ [`rooms/HOST/participants/u_${eva.uid}`]: { name: 'Eva', color: '#000', online: true } })
  const evaEnters = async () => (await call('/coop/guest-enter', { code: 'HOST' }, eva.token)).body.host
  expect(await evaEnters()).toBe(`u_${bia.uid}`)
  await live.update({ 'rooms/HOST/meta/host': `u_${davi.uid}` })
  expect([await evaEnters(), await chatStatus(eva.token)]).toEqual([`u_${davi.uid}`, 200])
  // A guest who was removed from the room can't use the models.
  await live.update({ [`rooms/HOST/participants/u_${eva.uid}`]: null })
  expect(await chatStatus(eva.token)).toBe(403)
})

test('what a guest uses counts for the host, within the host’s limits', async () => {
  const { live, access } = service.backend
  const [bia, caio] = [await newPerson('member', 'padaria'), await newGuest()]
  await live.update({ 'rooms/MNOP': room(bia.uid, caio) })
  await call('/coop/guest-enter', { code: 'MNOP' }, caio.token)
  const full = { enabled: true, dailyMessages: 2, dailyTokens: 0, dailyImages: 0 }
  await access.setPersonal(bia.uid, { grants: { demonstration: full } })
  expect((await bia.post('/chat', question)).status).toBe(200)
  expect(await chatStatus(caio.token)).toBe(200)
  const { status, body } = await call('/chat', question, caio.token)
  expect([status, body.error]).toEqual([429, 'O limite diário do anfitrião acabou. Ele recomeça em {horas} h.'])
  const { rows } = await service.backend.store.execute('select uid, messages from usage order by messages desc')
  expect(rows[0]).toMatchObject({ uid: bia.uid, messages: 2 })

  await access.setPersonal(bia.uid, { grants: { demonstration: { ...full, enabled: false } } })
  expect(await chatStatus(caio.token)).toBe(409)
})

test('a guest becomes a member once the same account has an e-mail and a password', async () => {
  const caio = await newGuest()
  await service.backend.live.update({ 'rooms/EFGH': room(ana.uid, caio) })
  expect((await call('/coop/guest-upgrade', {}, caio.token)).status).toBe(403)
  await call('/coop/guest-enter', { code: 'EFGH' }, caio.token)
  expect((await call('/coop/guest-upgrade', {}, caio.token)).status).toBe(403)

  const credentials = { email: 'caio@exemplo.com', password: 'senha do caio' }
  const { body } = await call(SIGN_UP, { ...credentials, idToken: caio.token })
  expect(body).toMatchObject({ localId: caio.uid, email: credentials.email })
  // An account that has an address already can't be taken over.
  expect((await call(SIGN_UP, { email: 'x@exemplo.com', password: 'outra', idToken: body.idToken })).status).toBe(400)
  await service.backend.live.update({ 'rooms/EFGH': null })
  expect((await call('/coop/guest-upgrade', {}, body.idToken)).status).toBe(200)
  // A SuperAdmin can find the new member by their address at once.
  expect(await service.backend.people.byEmail(credentials.email, true)).toBe(caio.uid)
  expect(await chatStatus(body.idToken)).toBe(200)
})

test('accounts made by a person’s guests share one limit, apart from that person’s, until an administrator sets another', async () => {
  const { live, access } = service.backend
  const [admin, bia] = [await newPerson('superadmin'), await newPerson()]
  const newAccount = async (code: string, host: string) => {
    const guest = await newGuest()
    await live.update({ [`rooms/${code}`]: room(host, guest) })
    await call('/coop/guest-enter', { code }, guest.token)
    const credentials = { email: `${code}@exemplo.com`, password: 'uma senha boa' }
    const { body } = await call(SIGN_UP, { ...credentials, idToken: guest.token })
    await call('/coop/guest-upgrade', {}, body.idToken)
    return { uid: guest.uid, token: body.idToken as string }
  }
  const three = { enabled: true, dailyMessages: 3, dailyTokens: 0, dailyImages: 0 }
  await access.setPersonal(bia.uid, { grants: { demonstration: three } })
  const first = await newAccount('PRIMEIRA', bia.uid)
  // Accounts made by their own guests share it too.
  const second = await newAccount('SEGUNDA', first.uid)
  const answers = [await chatStatus(first.token), await chatStatus(second.token), await chatStatus(first.token)]
  expect(answers).toEqual([200, 200, 200])
  expect([await chatStatus(first.token), await chatStatus(second.token)]).toEqual([429, 429])
  expect((await bia.post('/chat', question)).status).toBe(200)
  // Their own APIs count for themselves.
  const own = { id: 'sua', label: 'Sua', isOwn: true }
  const expense = await access.countRequest((await service.backend.members.get(first.uid))!, own, 'prompt')
  expect(expense.usageKey.uid).toBe(first.uid)

  expect(
    (await admin.call('/admin/user-set-grants', { uid: first.uid, grants: { demonstration: three } })).status,
  ).toBe(200)
  expect([await chatStatus(first.token), await chatStatus(second.token)]).toEqual([200, 429])
})

test('people can invite only colleagues into their rooms', async () => {
  const { live } = service.backend
  const [bia, davi, rui] = [await newPerson('member', 'acme'), await newPerson('member', 'acme'), await newPerson()]
  await live.update({ [`users/${davi.uid}/profile/name`]: 'Davi', 'rooms/JKLM': room(bia.uid) })
  expect((await bia.call('/coop/company-members')).body).toEqual({
    empresa: 'acme',
    membros: [{ uid: davi.uid, nome: 'Davi' }],
  })
  expect((await rui.call('/coop/company-members')).body).toEqual({ empresa: null, membros: [] })

  expect((await bia.call('/coop/invite', { roomId: 'JKLM', uid: davi.uid })).body).toEqual({ ok: true })
  expect(await live.get(`users/${davi.uid}/coopInvites`)).toEqual({ JKLM: { deNome: 'Ana', titulo: 'Nomes' } })
  for (const [who, uid] of [
    [bia, rui.uid],
    [rui, davi.uid],
    [rui, ana.uid],
    [davi, bia.uid],
  ] as const) {
    expect((await who.call('/coop/invite', { roomId: 'JKLM', uid })).status).toBe(403)
  }

  await service.backend.members.setDisabled(davi.uid, true)
  expect((await bia.call('/coop/company-members')).body.membros).toMatchObject([{ nome: 'Davi', disabled: true }])
  expect((await bia.call('/coop/invite', { roomId: 'JKLM', uid: davi.uid })).status).toBe(403)
})

test('visitors see that a room is full, and can only sign up if they have been in a room', async () => {
  const others = await Promise.all([1, 2, 3, 4, 5].map(newGuest))
  await service.backend.live.update({ 'rooms/CHEIA': room(ana.uid, ...others) })
  expect((await call('/coop/room-check', { code: 'CHEIA' })).body).toMatchObject({ hostOnline: true, isFull: true })
  const [late, first] = [await newGuest(), others[0]]
  expect((await call('/coop/guest-upgrade', { asks: true }, late.token)).status).toBe(403)
  await call('/coop/guest-enter', { code: 'CHEIA' }, first.token)
  expect((await call('/coop/guest-upgrade', { asks: true }, first.token)).status).toBe(200)
  // Without an address and a password, a guest doesn't become a member.
  expect((await call('/coop/guest-upgrade', {}, first.token)).status).toBe(403)
})
