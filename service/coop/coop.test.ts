import { expect, test } from 'vitest'
import { startTrial } from '../models/trial'

const { newPerson, service } = await startTrial()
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

/** Somebody who came by a link: an account without e-mail and password. */
const newGuest = async () => {
  const { body } = await call(SIGN_UP, { returnSecureToken: true })
  return { uid: body.localId as string, token: body.idToken as string }
}

const room = (host: string, online: boolean) => ({
  meta: { host: `u_${host}`, threadTitle: 'Nomes' },
  participants: { [`u_${host}`]: { name: 'Ana', color: '#000', online } },
})

const asks = async (token: string) =>
  (await call('/chat', { provider: 'demonstration', messages: [{ role: 'user', content: 'oi' }] }, token)).status

test('a guest asks the models while a member leads the room and is there, and not for a moment longer', async () => {
  const { live } = service.backend
  const [caio, dora] = [await newGuest(), await newGuest()]
  await live.update({ 'rooms/ABCD': room(ana.uid, true), 'rooms/WXYZ': room(caio.uid, true) })
  expect((await call('/coop/room-check', { code: 'ABCD' })).body).toEqual({ hostOnline: true, title: 'Nomes' })
  expect(await asks(caio.token)).toBe(403)
  expect((await call('/coop/guest-enter', { code: 'ABCD' }, caio.token)).status).toBe(200)
  expect(await asks(caio.token)).toBe(200)

  // Guests bring no guests, and codes lead to rooms only.
  expect((await call('/coop/room-check', { code: 'WXYZ' })).body).toEqual({ hostOnline: false })
  expect((await call('/coop/guest-enter', { code: 'WXYZ' }, dora.token)).status).toBe(403)
  expect((await call('/coop/guest-enter', { code: '../users' }, dora.token)).status).toBe(400)
  expect(await asks(dora.token)).toBe(403)

  await live.update({ [`rooms/ABCD/participants/u_${ana.uid}/online`]: false })
  expect(await asks(caio.token)).toBe(403)
  expect((await call('/coop/guest-enter', { code: 'ABCD' }, dora.token)).status).toBe(403)
})

test('a guest becomes a member once the same account has an e-mail and a password', async () => {
  await service.backend.live.update({ 'rooms/EFGH': room(ana.uid, true) })
  const caio = await newGuest()
  expect((await call('/coop/guest-upgrade', {}, caio.token)).status).toBe(403)
  await call('/coop/guest-enter', { code: 'EFGH' }, caio.token)
  expect((await call('/coop/guest-upgrade', {}, caio.token)).status).toBe(403)

  const credentials = { email: 'caio@exemplo.com', password: 'senha do caio' }
  const { body } = await call(SIGN_UP, { ...credentials, idToken: caio.token })
  expect(body).toMatchObject({ localId: caio.uid, email: credentials.email })
  // Nobody takes over an account that has its own.
  expect((await call(SIGN_UP, { email: 'x@exemplo.com', password: 'outra', idToken: body.idToken })).status).toBe(400)
  await service.backend.live.update({ 'rooms/EFGH': null })
  expect((await call('/coop/guest-upgrade', {}, body.idToken)).status).toBe(200)
  expect(await asks(body.idToken)).toBe(200)
})

test('colleagues ask each other into their rooms, and nobody else', async () => {
  const { live } = service.backend
  const [bia, davi, rui] = [await newPerson('member', 'acme'), await newPerson('member', 'acme'), await newPerson()]
  await live.update({ [`users/${davi.uid}/profile/name`]: 'Davi', 'rooms/JKLM': room(bia.uid, true) })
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
})
