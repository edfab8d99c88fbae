import { expect, test } from 'vitest'
import { dayOf } from './access/usage'
import { startTestService } from './models/test-service'

const { service, newPerson } = await startTestService()
const { store, live, guests } = service.backend
const DAY = 86_400_000
const ago = (days: number) => Date.now() - days * DAY

const newGuest = async (): Promise<string> => {
  const answer = await fetch(`${service.url}/identitytoolkit.googleapis.com/v1/accounts:signUp?key=x`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: '{"returnSecureToken":true}',
  })
  return (await answer.json()).localId
}

test('only old usage, empty rooms and unused guest accounts are removed', async () => {
  const ana = await newPerson()
  const day = dayOf(Date.now())
  for (const back of [0, 6, 7, 8, 9, 400]) {
    const sql = `insert into usage (uid, day, api, messages, tokens, images) values (?, ?, 'x', 1, 1, 0)`
    await store.execute({ sql, args: [ana.uid, day - back] })
  }

  const room = (days: number, more = {}) => ({
    meta: { host: `u_${ana.uid}`, createdAt: ago(days) },
    participants: { [`u_${ana.uid}`]: { name: 'Ana', color: '#000', online: false, ts: ago(days), ...more } },
    messages: { m: { content: 'Oi' } },
  })
  await live.update({
    rooms: {
      VAZIA: { ...room(181), removed: { u_gil: true } },
      NOVA: room(179),
      VOLTOU: room(400, { ts: ago(3) }),
      ABERTA: room(400, { online: true }),
    },
    'founders/VAZIA': ana.uid,
  })

  const [gone, away, there] = [await newGuest(), await newGuest(), await newGuest()]
  for (const [uid, made, used] of [
    [gone, 400, 181],
    [away, 400, 100],
    [there, 10, 10],
  ] as const) {
    await store.batch([
      { sql: 'update identity_accounts set createdAt = ? where uid = ?', args: [ago(made), uid] },
      { sql: 'update identity_sessions set usedAt = ? where uid = ?', args: [ago(used), uid] },
      { sql: `insert into guests (uid, room) values (?, 'VAZIA')`, args: [uid] },
    ])
    await live.update({ [`users/${uid}/profile/name`]: 'Caio', [`roles/${uid}`]: 'guest' })
  }
  // An account with a password stays, however long it is unused.
  await store.execute({ sql: 'update identity_accounts set createdAt = 0 where uid = ?', args: [ana.uid] })
  await store.execute({ sql: 'update identity_sessions set usedAt = 0 where uid = ?', args: [ana.uid] })

  for (let times = 0; times < 2; times++) await service.tidy()
  const days = (await store.execute('select day from usage order by day')).rows.map(row => day - Number(row.day))
  expect(days).toEqual([8, 7, 6, 0])
  expect((await live.keys('rooms')).sort()).toEqual(['ABERTA', 'NOVA', 'VAZIA', 'VOLTOU'])
  expect(await live.get('rooms/VAZIA')).toEqual({ removed: { u_gil: true } })
  expect(await live.get('founders/VAZIA')).toBe(ana.uid)
  expect(await Promise.all([gone, away, there].map(guests.isGuest))).toEqual([false, true, true])
  expect(await Promise.all([gone, away].map(uid => live.get(`roles/${uid}`)))).toEqual([null, 'guest'])
  expect(await live.get(`users/${gone}`)).toBeNull()
  const { rows } = await store.execute('select uid from identity_accounts')
  expect(rows.map(({ uid }) => uid).sort()).toEqual([ana.uid, away, there].sort())
})
