import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { deleteApp, initializeApp, setLogLevel } from 'firebase/app'
import * as client from 'firebase/database'
import { afterEach, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { ROOM_PARTS } from '../../../common/rooms'
import { watchMemory } from '../../memory'
import { openStore } from '../../store'
import ownRules from '../rules.json'
import { openLiveDatabase } from './index'

// Several tests send requests that are refused, which the client would log.
setLogLevel('silent')

const OPEN = { rules: { '.read': true, '.write': true } }

const cleanUp: (() => unknown)[] = []
afterEach(async () => {
  for (const step of cleanUp.splice(0).reverse()) await step()
})

const newFolder = () => {
  const folder = mkdtempSync(join(tmpdir(), 'live-'))
  cleanUp.push(() => rmSync(folder, { recursive: true }))
  return folder
}

type Options = { folder?: string } & Partial<Parameters<typeof openLiveDatabase>[0]>

const revoked = new Set<string>()

/** A service whose tokens are just user ids; that of "late" ends soon, that of "long" in an hour. */
const serve = async ({ rules = OPEN as unknown, folder = newFolder(), ...limits }: Options = {}) => {
  const store = await openStore(folder)
  const live = await openLiveDatabase({
    store,
    rules,
    ...limits,
    verify: async token => {
      const seconds = { late: 0.3, long: 3600 }[token]
      if (token === 'forged' || revoked.has(token)) return null
      return {
        uid: token,
        token: {
          email: `${token}@exemplo.com`,
          ...(seconds && { exp: Date.now() / 1000 + seconds }),
        },
      }
    },
  })
  const server = createServer()
  live.attach(server)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  cleanUp.push(async () => {
    await live.close()
    server.close()
    store.close()
  })
  return { live, port, address: `http://127.0.0.1:${port}` }
}

let apps = 0
const connect = (port: number, uid?: string) => {
  const app = initializeApp({ databaseURL: 'http://localhost?ns=test' }, `app${apps++}`)
  const database = client.getDatabase(app)
  client.connectDatabaseEmulator(database, '127.0.0.1', port, uid === undefined ? {} : { mockUserToken: uid })
  cleanUp.push(() => {
    client.goOffline(database)
    return deleteApp(app)
  })
  return Object.assign((path?: string) => client.ref(database, path), { database })
}

const value = async (query: client.Query) => (await client.get(query)).val()

/** Resolves to the first value of a query that `passes`, so that no test has to wait for a fixed time. */
const until = <T>(query: client.Query, passes: (value: T) => boolean) =>
  new Promise<T>((resolve, reject) => {
    const stop = client.onValue(
      query,
      snapshot => {
        if (!passes(snapshot.val())) return
        queueMicrotask(() => stop())
        resolve(snapshot.val())
      },
      reject,
    )
  })

test('keeps data as the hosted database does', async () => {
  const { port } = await serve()
  const write = connect(port, 'ana')
  const read = connect(port)
  const long = 'ação '.repeat(30_000)
  const cases: [path: string, written: unknown, kept: unknown, seenAt?: string][] = [
    ['empty', { a: null, b: [], c: { d: {} }, e: 0 }, { e: 0 }],
    ['list', { 0: 'a', 1: 'b', 3: 'd' }, ['a', 'b', undefined, 'd']],
    ['sparse', { 1: 'a', 9: 'b' }, { 1: 'a', 9: 'b' }],
    ['long/a/b/c/d', long, long],
    ['long/a/b/c/d/e', 1, { d: { e: 1 } }, 'long/a/b/c'],
    ['short', 1, 1],
    ['short/a/b', 2, { a: { b: 2 } }, 'short'],
    ['short/a/b/c/d/e', null, { a: { b: 2 } }, 'short'],
    ['short/a/b', null, null, 'short'],
  ]
  for (const [path, written, kept, seenAt = path] of cases) {
    await client.set(write(path), written)
    expect(await value(read(seenAt)), path).toEqual(kept)
  }
  expect(await value(read('long'))).toEqual({ a: { b: { c: { d: { e: 1 } } } } })

  const before = Date.now()
  await client.set(write('server'), { time: client.serverTimestamp(), count: client.increment(2) })
  await client.update(write('server'), { 'deep/er': 1, count: client.increment(3) })
  const { time, ...rest } = await value(read('server'))
  expect(rest).toEqual({ count: 5, deep: { er: 1 } })
  expect(time).toBeGreaterThanOrEqual(before)
})

test('tells every listener of each change, and never of a half-finished one', async () => {
  const { port, live } = await serve()
  const at = connect(port)
  const seen: unknown[] = []
  client.onValue(at('room/one'), snapshot => seen.push(snapshot.val()))
  await until(at('room/one'), found => found === null)
  await client.update(connect(port)('room'), { 'one/a': 1, 'one/b/c': 2, two: 3 })
  await until(at('room/one'), found => found !== null)
  await live.update({ 'room/one/a': null, 'room/one/b': 'leaf' })
  await until(at('room/one/b'), found => found === 'leaf')
  await live.update({ room: { one: { b: { d: [true] } } } })
  await until(at('room/one/b/d'), found => found !== null)
  await live.update({ room: null })
  await until(at('room/one'), found => found === null)
  expect(seen).toEqual([null, { a: 1, b: { c: 2 } }, { b: 'leaf' }, { b: { d: [true] } }, null])
})

test('loses none of many simultaneous transactions', async () => {
  const { port, live } = await serve()
  const clients = Array.from({ length: 5 }, () => connect(port))
  const take = (at: (typeof clients)[0]) =>
    client.runTransaction(at('a/b/c/d'), (old: { n: number; by: string } | null) => ({ n: (old?.n ?? 0) + 1, by: 'x' }))
  for (let round = 0; round < 4; round++)
    await Promise.all([...clients.map(take), live.transact('a/b/c/d/n', n => Number(n) + 1)])
  expect(await live.get('a/b/c/d')).toEqual({ n: 24, by: 'x' })
  expect(await live.transact('a/b/c/d', () => undefined)).toEqual({ committed: false, value: { n: 24, by: 'x' } })
})

test('agrees with clients on the hash of every value', async () => {
  const { port, live } = await serve()
  const at = connect(port)
  const ends = [1e21, 3e-300, 3e-308, 1e-310, 5e-324, Number.MAX_VALUE]
  const numbers = [0, 1, -1, 0.1, 8, 2 ** 29, 2 ** -58, -(2 ** 47), Date.now(), ...ends]
  const values = [
    ...numbers,
    'ação 🐝',
    'half an emoji \ud83d',
    '',
    true,
    { 10: 1, 9: 2, a: { '-1': 3, Z: 4, '01': 5 }, é: 6 },
  ]
  for (const [i, kept] of values.entries()) {
    await live.update({ [`hash/${i}`]: kept })
    let runs = 0
    const stop = client.onValue(at(`hash/${i}`), () => {})
    await until(at(`hash/${i}`), found => found !== null)
    // A client that expects another hash would run again and again.
    await client.runTransaction(at(`hash/${i}`), () => `${++runs} run`)
    stop()
    expect(runs, JSON.stringify(kept)).toBe(1)
  }
})

test('keeps the windows of queries right while their data changes', async () => {
  const { port, live } = await serve()
  const queries = (ref: client.DatabaseReference) => [
    client.query(ref, client.orderByKey(), client.limitToLast(3)),
    client.query(ref, client.orderByKey(), client.startAfter('4'), client.endAt('k2')),
    client.query(ref, client.orderByChild('n'), client.limitToFirst(3)),
    client.query(ref, client.orderByChild('n'), client.startAt(3), client.limitToLast(2)),
    client.query(ref, client.orderByChild('deep/s'), client.equalTo('b')),
    client.query(ref, client.orderByChild('n'), client.endBefore(5, 'k1')),
    client.query(ref, client.orderByValue(), client.limitToLast(2)),
    client.query(ref, client.limitToFirst(2)),
  ]
  // A client that listens to all data evaluates queries itself, and so shows what is right.
  let seed = 7
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below
  for (const path of ['list', 'deep/er/list', 'one/two/three/four/list']) {
    const reference = connect(port)
    const querying = connect(port)
    const views: unknown[][] = []
    const listen = (at: typeof querying) => {
      const view: unknown[] = []
      views.push(view)
      queries(at(path)).forEach((query, i) => void client.onValue(query, snapshot => (view[i] = snapshot.val())))
    }
    client.onValue(reference(path), () => {})
    await until(reference(path), () => true)
    listen(querying)
    const late = connect(port)
    for (let step = 1; step <= 60; step++) {
      const change = () => {
        const key = `${path}/${random(2) ? 'k' : ''}${random(8)}`
        const full = { n: random(9), deep: { s: 'abc'[random(3)] } }
        const [suffix, data] = [
          ['', full],
          ['', full],
          ['', null],
          ['', random(9)],
          ['/n', random(9)],
          ['/deep/s', 'b'],
        ][random(6)]!
        return [key + suffix, data] as const
      }
      const [first, second] = [change(), change()]
      const apart = first[0].split('/').at(path.split('/').length) !== second[0].split('/').at(path.split('/').length)
      if (random(30) === 0) await live.update({ [path]: { k1: { n: 4 }, 3: { n: 1 }, 7: 'x' } })
      await live.update({ [first[0]]: first[1], ...(apart && { [second[0]]: second[1] }), step })
      // In the middle, another client subscribes to the same queries.
      if (step === 20) {
        listen(late)
        await Promise.all(queries(late(path)).map(query => until(query, () => true)))
      }
      await Promise.all([reference, querying, late].map(at => until(at('step'), found => found === step)))
      const right = await Promise.all(queries(reference(path)).map(value))
      for (const view of views) expect(view, `${path}, step ${step}`).toEqual(right)
    }
  }
})

test('carries out the farewells of a client, even when the service ended first', async () => {
  const folder = newFolder()
  const rules = { rules: { '.read': true, '.write': '!root.child("locked").exists()' } }
  const first = await serve({ folder, rules })
  const at = connect(first.port)
  await client.set(at('online'), { ana: true, bia: true, caio: true })
  await client.onDisconnect(at('online/ana')).remove()
  await client.onDisconnect(at('online')).update({ bia: client.serverTimestamp(), 'log/bia': 'left' })
  await client.onDisconnect(at('online/caio')).remove()
  await client.onDisconnect(at('online/caio')).cancel()
  const watcher = connect(first.port)
  await until(watcher('online/ana'), found => found === true)
  client.goOffline(at.database)
  await until(watcher('online/ana'), found => found === null)
  expect(await first.live.get('online')).toEqual({ bia: expect.any(Number), caio: true, log: { bia: 'left' } })

  const chatty = connect(first.port, 'ana')
  await client.onDisconnect(chatty('online/notes')).set('x'.repeat(10_000))
  await expect(client.onDisconnect(chatty('log/x')).set('x'.repeat(60_000))).rejects.toThrow(/too_big/i)
  await client.onDisconnect(chatty()).cancel()

  // A client closes its connection just as its network fails: nothing more arrives from it.
  const { ask, socket } = await speak(first.port)
  expect(await ask('o', { p: 'online/ana', d: 'gone' })).toMatchObject({ s: 'ok' })
  const goodbye = Date.now()
  socket.pause()
  socket.close()
  await until(watcher('online/ana'), found => found === 'gone')
  expect(Date.now() - goodbye).toBeLessThan(10_000)

  // A farewell that the rules refuse by then is not written.
  const late = connect(first.port)
  await client.onDisconnect(late('online/caio')).remove()
  await first.live.update({ locked: true })
  client.goOffline(late.database)
  await first.live.close()
  expect(await (await serve({ folder, rules })).live.get('online/caio')).toBe(true)
})

test('the rules let people reach their own data and nothing else', async () => {
  const { port, live, address } = await serve({ rules: ownRules })
  const kept = {
    users: { ana: { lang: 'pt' }, bia: { lang: 'es' } },
    invites: { ABC: { role: 'Member' } },
    roles: { ana: 'domestic', bia: 'domestic', gil: 'guest', rui: 'locked' },
    else: 1,
  }
  await live.update(kept)
  const people = { nobody: connect(port), stranger: connect(port, 'bia'), owner: connect(port, 'ana') }
  // Anybody can sign up, or join a room by its link. Such accounts have a short profile, and nothing that could fill the project.
  for (const uid of ['gil', 'eva']) {
    const own = connect(port, uid)
    const attempts: [place: string, written: unknown, allowed: boolean][] = [
      ['profile/name', uid, true],
      ['profile/avatar', 'x'.repeat(50_000), true],
      ['profile/avatar', 'x'.repeat(100_001), false],
      ['profile/context', 'x'.repeat(8001), false],
      ['profile/more', 'x', false],
      ['more', 'x', false],
      ['profile', null, true],
    ]
    for (const [place, written, allowed] of attempts) {
      expect(await isRefused(client.set(own(`users/${uid}/${place}`), written)), `${uid}: ${place}`).toBe(!allowed)
    }
  }
  type Attempt = (at: (typeof people)['owner']) => Promise<unknown>
  const attempts: [string, Attempt, allowed: string][] = [
    ['read own', at => client.get(at('users/ana')), 'owner'],
    ['listen', at => until(at('users/ana/lang'), () => true), 'owner'],
    ['write own', at => client.update(at('users/ana'), { 'threads/1': { sentTs: 1 }, 'versions/1': 1 }), 'owner'],
    ['write without the next version', at => client.set(at('users/ana/threads/1'), { sentTs: 1 }), ''],
    ['delete own', at => client.remove(at('users/ana')), 'owner'],
    ['transact', at => client.runTransaction(at('users/ana/n'), n => (n ?? 0) + 1), 'owner'],
    ['leave word', at => client.onDisconnect(at('users/ana/online')).set(false), 'owner'],
    ['write two places', at => client.update(at(), { 'users/ana/a': 1, 'users/bia/a': 1 }), ''],
    ['list users', at => client.get(at('users')), ''],
    ['read all', at => client.get(at()), ''],
    ['replace all', at => client.set(at(), null), ''],
    ['read an invitation', at => client.get(at('invites/ABC')), ''],
    ['write an invitation', at => client.set(at('invites/ABC/role'), 'SuperAdmin'), ''],
    ['read the rest', at => client.get(at('else')), ''],
  ]
  for (const [what, attempt, allowed] of attempts)
    for (const [who, at] of Object.entries(people)) {
      const outcome = await attempt(at).then(
        () => 'allowed',
        error => String(error),
      )
      if (allowed.includes(who)) expect(outcome, `${who}: ${what}`).toBe('allowed')
      else expect(outcome, `${who}: ${what}`).toMatch(/permission.denied/i)
    }
  expect(await live.get('')).toEqual({ ...kept, users: { ana: { n: 1 }, bia: kept.users.bia } })

  const status = async (path: string, init?: RequestInit) =>
    (await live.rest(new Request(address + path, init)))?.status
  const bearer = { headers: { authorization: 'Bearer ana' } }
  expect(await status('/users/ana.json')).toBe(401)
  expect(await status('/users/ana.json?auth=bia')).toBe(401)
  expect(await status('/users/ana.json?auth=forged')).toBe(401)
  expect(await status('/users/ana.json?auth=ana')).toBe(200)
  expect(await status('/users/ana/x.json', { ...bearer, method: 'PUT', body: '1' })).toBe(200)
  expect(await status('/users/bia/x.json', { ...bearer, method: 'PUT', body: '1' })).toBe(401)
})

/** Splits a long message as the vendor's clients do: the number of frames, and then the frames. */
const framesOf = (message: string) => {
  const frames = message.match(/.{1,16384}/gs)!
  return frames.length > 1 ? [String(frames.length), ...frames] : frames
}

/** Speaks the protocol itself, for what the vendor's client never does or shows. */
const speak = async (port: number, last = '') => {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/.ws?v=5&ns=test&ls=${last}`)
  cleanUp.push(() => socket.terminate())
  const heard: { r?: number; a?: string; b: Record<string, unknown> }[] = []
  const waiting: (() => void)[] = []
  let frames = 0
  let text = ''
  socket.on('message', data => {
    const frame = data.toString()
    if (!frames && /^\d+$/.test(frame)) return void (frames = Number(frame))
    text += frame
    if (--frames > 0) return
    heard.push(JSON.parse(text).d)
    frames = 0
    text = ''
    for (const check of waiting.splice(0)) check()
  })
  const [hello] = await once(socket, 'message')
  const session: string = JSON.parse(hello.toString()).d.d.s
  let requests = 0
  const ask = async (a: string, b: object) => {
    const r = ++requests
    for (const frame of framesOf(JSON.stringify({ t: 'd', d: { r, a, b } }))) socket.send(frame)
    for (;;) {
      const answer = heard.find(message => message.r === r)
      if (answer) return answer.b
      await new Promise<void>(resolve => waiting.push(resolve))
    }
  }
  return { socket, session, heard, ask }
}

test('a listener ends when its token or the data no longer allow it', async () => {
  const rules = { rules: { room: { '.read': 'root.child("members").child(auth.uid).exists()' } } }
  const { port, live } = await serve({ rules })
  await live.update({ members: { ana: true, late: true }, room: 'open' })
  const { ask, heard, socket } = await speak(port)
  expect(await ask('q', { p: 'room', h: '' })).toMatchObject({ s: 'permission_denied' })
  expect(await ask('auth', { cred: 'forged' })).toMatchObject({ s: 'invalid_token' })
  expect(await ask('auth', { cred: 'ana' })).toMatchObject({ s: 'ok' })
  expect(await ask('q', { p: 'room', h: '' })).toMatchObject({ s: 'ok' })
  await live.update({ 'members/ana': null, room: 'secret' })
  expect(await ask('g', { p: 'room' })).toMatchObject({ s: 'permission_denied' })
  expect(JSON.stringify(heard)).not.toContain('secret')
  expect(heard.filter(message => message.a === 'c')).toEqual([{ a: 'c', b: { p: 'room' } }])

  expect(await ask('auth', { cred: 'late' })).toMatchObject({ s: 'ok' })
  expect(await ask('q', { p: 'room', q: { l: 1, vf: 'l' }, t: 1, h: '' })).toMatchObject({ s: 'ok' })
  while (heard.at(-1)?.a !== 'c') await once(socket, 'message')
  expect(heard.slice(-2)).toMatchObject([{ a: 'ac' }, { a: 'c', b: { p: 'room', q: [{ l: 1, vf: 'l' }] } }])
})

test('data that is larger than the cache is read and changed without loss', async () => {
  const { live, address } = await serve()
  const text = 'x'.repeat(1024 * 1024)
  const names = Array.from({ length: 40 }, (_, i) => `t${i + 10}`)
  for (const name of names) await live.update({ [`users/ana/threads/${name}`]: { name, text } })
  const query = 'orderBy="$key"&startAt="threads"'
  const answer = await live.rest(new Request(`${address}/users/ana.json?${query}`))
  const { threads } = (await answer!.json()) as { threads: Record<string, { name: string }> }
  await live.update(Object.fromEntries(names.map(name => [`users/ana/threads/${name}/read`, true])))
  const kept = (await live.get('users/ana/threads')) as Record<string, { name: string }>
  expect(Object.values(threads).map(thread => thread?.name)).toEqual(names)
  expect(Object.values(kept).map(thread => thread?.name)).toEqual(names)
})

test('data that would fill the memory can only be read in parts', async () => {
  const { live, address } = await serve()
  const text = 'x'.repeat(1024 * 1024)
  for (let i = 10; i < 80; i++) await live.update({ [`users/ana/threads/t${i}`]: { i, text } })
  const status = async (query: string) => (await live.rest(new Request(`${address}/users/ana${query}`)))!.status
  expect(await status('.json')).toBe(413)
  expect(await status('.json?orderBy="$key"')).toBe(413)
  expect(await status('/threads.json?orderBy="i"&startAt=0')).toBe(413)
  expect(await status('/threads.json?orderBy="i"&limitToLast=5')).toBe(200)
  expect(await status('.json?shallow=true')).toBe(200)
})

test('a session ends soon after its token was revoked', async () => {
  const { port, live } = await serve({ rules: ownRules })
  await live.update({ 'roles/long': 'domestic' })
  const { ask, heard, socket } = await speak(port)
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  cleanUp.push(() => vi.useRealTimers())
  await ask('auth', { cred: 'long' })
  vi.advanceTimersByTime(60_000)
  expect(await ask('p', { p: 'users/long/x', d: 1 })).toMatchObject({ s: 'ok' })
  revoked.add('long')
  vi.advanceTimersByTime(60_000)
  while (heard.at(-1)?.a !== 'ac') await once(socket, 'message')
  expect(await ask('p', { p: 'users/long/x', d: 2 })).toMatchObject({ s: 'permission_denied' })
})

test('a client that reconnects before its loss was noticed stays online', async () => {
  const { port, live } = await serve()
  const first = await speak(port)
  expect(await first.ask('o', { p: 'online/ana', d: false })).toMatchObject({ s: 'ok' })
  const second = await speak(port, first.session)
  expect(await live.get('online/ana')).toBe(false)
  await second.ask('p', { p: 'online/ana', d: true })
  await live.close()
  expect(first.socket.readyState).toBe(WebSocket.CLOSED)
  expect(await live.get('online/ana')).toBe(true)
})

test('a client that reconnects gets only what changed', async () => {
  const { port, live } = await serve()
  await live.update({ 'users/ana/threads': Object.fromEntries(Array.from({ length: 50 }, (_, i) => [`t${i}`, { i }])) })
  const at = connect(port)
  const seen = vi.fn()
  client.onValue(at('users/ana/threads'), snapshot => seen(snapshot.size))
  await until(at('users/ana/threads'), found => found !== null)
  // The count of messages with data, which the client keeps for tests.
  const { _repo: repo } = at.database as unknown as { _repo: { dataUpdateCount: number } }
  const again = async () => {
    const before = repo.dataUpdateCount
    client.goOffline(at.database)
    client.goOnline(at.database)
    await client.set(at('mark'), Math.random())
    return repo.dataUpdateCount - before
  }
  expect(await again()).toBe(0)
  client.goOffline(at.database)
  await live.update({ 'users/ana/threads/t7': null })
  expect(await again()).toBe(1)
  expect(seen.mock.calls).toEqual([[50], [49]])
})

test('a long list is sent while others write, and is right at the end', async () => {
  const { port, live } = await serve()
  const threads = Object.fromEntries(
    Array.from({ length: 1000 }, (_, i) => [`t${i}`, { n: 0, text: 'é'.repeat(5000) }]),
  )
  await live.update({ 'users/ana/threads': threads })
  const at = connect(port)
  const whole = until<Record<string, { n: number } | undefined>>(at('users/ana/threads'), found => found?.new?.n === 1)
  for (let i = 0; i < 300; i++)
    await live.update({ [`users/ana/threads/t${i * 3}/n`]: i, [`users/ana/threads/t${i * 3 + 1}`]: null })
  await live.update({ 'users/ana/threads/new/n': 1 })
  expect(await whole).toEqual(await live.get('users/ana/threads'))
})

test('refuses data that is too long or invalid, and drops a client that does not read', async () => {
  const { port, live } = await serve()
  const at = connect(port, 'ana')
  await expect(client.set(at('a'), Array(3).fill('x'.repeat(6_000_000)))).rejects.toThrow(/too_big.*16 MB/is)
  await client.set(at('a'), 'still there')

  const { ask, socket } = await speak(port)
  for (const [p, d] of [
    ['a.b', 1],
    ['a', { 'b/c': 1 }],
    ['a', { '.sv': 'time' }],
    [Array(33).fill('a').join('/'), 1],
    ['x'.repeat(800), 1],
  ])
    expect(await ask('p', { p, d }), `${p}`).toMatchObject({ s: 'invalid' })
  expect(await ask('m', { p: 'a', d: { b: 1, 'b/c': 1 } })).toMatchObject({ s: 'invalid' })
  expect(await ask('nonsense', {})).toMatchObject({ s: 'invalid' })
  // An infinite number couldn't be stored, and all other writes in the same transaction would fail with it.
  await live.update({ n: 1e308 })
  expect(await ask('p', { p: 'n', d: { '.sv': { increment: 1e308 } } })).toMatchObject({ s: 'invalid' })
  await live.update({ n: null })
  const deep = '['.repeat(20_000) + ']'.repeat(20_000)
  for (const message of ['null', '{"t":"d"}', `{"t":"d","d":{"r":${deep},"a":"s"}}`]) {
    const other = await speak(port)
    other.socket.send(message)
    await once(other.socket, 'close')
  }
  expect(await live.get('')).toEqual({ a: 'still there' })

  expect(await ask('q', { p: 'a', h: '' })).toMatchObject({ s: 'ok' })
  for (let t = 1; t <= 20; t++) await ask('q', { p: '', q: { l: t, vf: 'l' }, t, h: '' })
  socket.pause()
  const closed = once(socket, 'close')
  // Each update adds to what waits for the client.
  for (let i = 0; i < 20; i++) await live.update({ a: 'xy'[i % 2]!.repeat(5_000_000) })
  socket.resume()
  await closed
})

test('a merge of many keys copies its thread once, and one of too many is refused', async () => {
  const { port, live } = await serve()
  const { ask } = await speak(port)
  expect(await ask('auth', { cred: 'ana' })).toMatchObject({ s: 'ok' })
  const keys = (from: number, count: number) =>
    Object.fromEntries(Array.from({ length: count }, (_, i) => [`k${from + i}`, i]))
  const place = 'users/ana/threads/t'
  await live.update({ [place]: keys(0, 90_000) })
  expect(await ask('m', { p: place, d: keys(90_000, 1000) })).toMatchObject({ s: 'ok' })
  expect(await ask('m', { p: place, d: keys(0, 12_000) })).toMatchObject({ s: 'too_big' })
  expect(
    await ask('m', { p: place, d: Object.fromEntries(Object.keys(keys(0, 999)).map(key => [key, null])) }),
  ).toMatchObject({ s: 'ok' })
  expect(Object.keys((await live.get(place)) as object)).toHaveLength(90_001)
})

test('strangers can only send short messages, and unfinished messages of members are limited', async () => {
  const memory = watchMemory({ account: 3_000_000, accounts: 3_000_000, strangers: 3_000_000 })
  let drops = 0
  const open: typeof memory.open = (address, drop) =>
    memory.open(address, () => {
      drops++
      drop()
    })
  const { port, live } = await serve({ memory: { ...memory, open } })
  const stranger = await speak(port)
  const long = 'x'.repeat(14_000_000)
  expect(await stranger.ask('p', { p: 'a', d: long })).toMatchObject({ s: 'permission_denied' })

  // A client that disconnects before its answer comes leaves nothing in memory.
  await live.update({ a: 'x'.repeat(500_000) })
  for (let i = 0; i < 10; i++) {
    const { ask, socket } = await speak(port)
    await ask('s', {})
    void ask('g', { p: 'a' })
    await new Promise(setImmediate)
    socket.terminate()
    await once(socket, 'close')
  }
  const [greedy, modest] = [await speak(port), await speak(port)]
  for (const { ask } of [greedy, modest]) await ask('auth', { cred: 'ana' })
  // The limit of listeners applies to the account, not to each of its connections.
  const listened = await Promise.all(Array.from({ length: 1000 }, (_, i) => greedy.ask('q', { p: `b/${i}`, h: '' })))
  expect(listened.every(({ s }) => s === 'ok')).toBe(true)
  expect(await modest.ask('q', { p: 'b', h: '' })).toMatchObject({ s: 'too_big' })
  const dropped = once(greedy.socket, 'close')
  for (const frame of framesOf(long).slice(0, -1)) greedy.socket.send(frame)
  await dropped

  // Queries count too: they are kept, to be sent back when their client may no longer listen.
  const curious = await speak(port)
  await curious.ask('auth', { cred: 'ana' })
  const tired = once(curious.socket, 'close')
  for (let t = 1; t <= 300; t++) void curious.ask('q', { p: 'a', t, q: { i: '.key', of: 'x'.repeat(10_000) } })
  await tired
  // Long answers, which are only read from the store once they are sent, count while they wait.
  await live.update({ a: 'x'.repeat(2_500_000) })
  const deaf = await speak(port)
  await deaf.ask('auth', { cred: 'ana' })
  deaf.socket.pause()
  const before = drops
  for (let i = 0; i < 5; i++) void deaf.ask('q', { p: 'a', h: 'another' })
  await vi.waitFor(() => expect(drops).toBeGreaterThan(before))
  expect(await modest.ask('p', { p: 'a', d: 1 })).toMatchObject({ s: 'ok' })
})

test('a long message right after the sign-in is accepted', async () => {
  const { port, live } = await serve()
  const { socket, heard } = await speak(port)
  const write = framesOf(JSON.stringify({ t: 'd', d: { r: 9, a: 'p', b: { p: 'a', d: 'x'.repeat(1_000_000) } } }))
  socket.send('{"t":"d","d":{"r":8,"a":"auth","b":{"cred":"ana"}}}')
  for (const frame of write) socket.send(frame)
  while (!heard.some(({ r }) => r === 9)) await once(socket, 'message')
  expect(heard.at(-1)!.b).toMatchObject({ s: 'ok' })
  expect(await live.get('a')).toHaveLength(1_000_000)
})

test('a full account can delete, but store nothing more', async () => {
  const folder = newFolder()
  const quotaOf = (uid: string) => (uid === 'ana' ? 300_000 : 1000)
  const first = await serve({ folder, quotaOf })
  const at = connect(first.port, 'ana')
  const thread = 'x'.repeat(100_000)
  const write = (name: string, value: unknown) => client.set(at(`users/ana/threads/${name}`), value)
  await Promise.all(['a', 'b'].map(name => write(name, thread)))
  // Both at once would be too much.
  const both = await Promise.allSettled(['c', 'd'].map(name => write(name, thread.slice(0, 60_000))))
  expect(both.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  await expect(write('e', thread)).rejects.toMatchObject({ code: 'QUOTA_EXCEEDED' })
  await expect(client.set(at('users/bia/x'), thread)).rejects.toMatchObject({ code: 'QUOTA_EXCEEDED' })
  await write('a', 'short')
  await write('b', null)
  await write('e', thread)
  await write('b', thread.slice(0, 50_000))
  await first.live.close()

  const second = connect((await serve({ folder, quotaOf })).port, 'ana')
  await expect(client.set(second('users/ana/threads/f'), thread)).rejects.toMatchObject({ code: 'QUOTA_EXCEEDED' })
})

/** What a client writes to open a room as its host. */
const opened = (uid: string, code: string, meta = {}) => ({
  [`founders/${code}`]: uid,
  [`rooms/${code}/meta`]: { host: `u_${uid}`, ...meta },
})

test('a room counts towards the quota of its founder', async () => {
  const quotaOf = (part: string) => ({ ana: 25_000, bia: 3000 })[part] ?? 20_000
  const { port, live } = await serve({ rules: ownRules, quotaOf })
  await live.update({ roles: { ana: 'domestic', bia: 'domestic' } })
  const [ana, bia] = ['ana', 'bia'].map(uid => connect(port, uid))
  const enter = async (at: typeof ana, uid: string, code: string) =>
    client.set(at(`rooms/${code}/participants/u_${uid}`), { name: uid, color: '#fff', online: true })
  const say = (at: typeof ana, uid: string, code: string) =>
    client.set(client.push(at(`rooms/${code}/chat`)), {
      by: `u_${uid}`,
      text: 'x'.repeat(2000),
      ts: client.serverTimestamp(),
    })
  for (const [at, uid, code] of [
    [ana, 'ana', 'ANAS'],
    [bia, 'bia', 'BIAS'],
  ] as const) {
    await client.update(at(), opened(uid, code))
    await enter(at, uid, code)
  }
  await say(bia, 'bia', 'BIAS')
  await expect(say(bia, 'bia', 'BIAS')).rejects.toMatchObject({ code: 'QUOTA_EXCEEDED' })

  // In the room of somebody else, nothing counts towards one's own quota, even after becoming the host.
  await enter(bia, 'bia', 'ANAS')
  await client.set(ana('rooms/ANAS/meta/next'), 'u_bia')
  await client.update(bia('rooms/ANAS/meta'), { host: 'u_bia', next: null })
  for (let lines = 0; lines < 8; lines++) await say(bia, 'bia', 'ANAS')
  await expect(client.set(ana('users/ana/x'), 'x'.repeat(10_000))).rejects.toMatchObject({ code: 'QUOTA_EXCEEDED' })
  await say(bia, 'bia', 'ANAS')
  await expect(say(bia, 'bia', 'ANAS')).rejects.toMatchObject({ code: 'QUOTA_EXCEEDED' })
  await client.set(ana('users/ana/x'), 'x'.repeat(4000))
  await client.remove(bia('rooms/ANAS'))
  await client.set(ana('users/ana/x'), 'x'.repeat(15_000))
})

test('a locked-out account can neither read nor write, but others see it leave', async () => {
  const { port, live } = await serve({ rules: ownRules })
  await live.update({ roles: { ana: 'member', bia: 'member' } })
  const [ana, bia] = ['ana', 'bia'].map(uid => connect(port, uid))
  await client.update(ana(), opened('ana', 'SALA'))
  const entry = bia('rooms/SALA/participants/u_bia')
  await client.set(entry, { name: 'Bia', color: '#fff', online: true })
  const lost = ['users/bia', 'rooms/SALA', 'rooms/SALA/meta'].map(
    place => new Promise(done => client.onValue(bia(place), () => {}, done)),
  )
  const isLocked = until(bia('roles/bia'), role => role === 'locked')
  await live.update({ 'roles/bia': 'locked' })
  await Promise.all([isLocked, ...lost])
  const line = { by: 'u_bia', text: 'Oi', ts: client.serverTimestamp() }
  for (const attempt of [
    client.set(bia('users/bia/profile/name'), 'Bia'),
    client.set(bia('rooms/SALA/chat/a'), line),
    client.update(bia(), opened('bia', 'OUTRA')),
    client.get(bia('rooms/SALA/meta')),
    client.update(entry, { color: '#000' }),
  ])
    await expect(attempt).rejects.toThrow(/permission.denied/i)
  await client.update(entry, { online: false })
})

test('answers plain HTTP requests', async () => {
  const { live, address } = await serve()
  const ask = async (method: string, path: string, body?: unknown) => {
    const response = await live.rest(
      new Request(address + path, { method, body: body && JSON.stringify(body) } as RequestInit),
    )
    return response && [response.status, response.status === 204 ? null : await response.json()]
  }
  const people = { ana: { age: 30 }, josé: { age: 20 }, bia: { age: 40 } }
  expect(await ask('PUT', '/people.json', people)).toEqual([200, people])
  expect(await ask('PATCH', '/.json', { 'people/bia/age': 41, list: ['a', 'b'] })).toMatchObject([200, {}])
  expect(await ask('PUT', '/silent.json?print=silent', 1)).toEqual([204, null])
  const [, { name }] = (await ask('POST', '/log.json', { '.sv': 'timestamp' })) as [number, { name: string }]
  expect(await ask('GET', `/log/${name}.json`)).toEqual([200, expect.any(Number)])
  const cases: [string, unknown][] = [
    ['/people/jos%C3%A9/age.json', 20],
    ['/list.json', ['a', 'b']],
    ['/nothing.json', null],
    ['/people.json?shallow=true', { ana: true, josé: true, bia: true }],
    ['/people.json?orderBy="age"&limitToLast=1', { bia: { age: 41 } }],
    ['/people.json?orderBy="age"&startAfter=20&endAt=40', { ana: { age: 30 } }],
    ['/people.json?orderBy="$key"&equalTo="ana"', { ana: { age: 30 } }],
    ['/people.json?orderBy="$key"&startAfter="ana"&limitToFirst=1', { bia: { age: 41 } }],
  ]
  for (const [path, expected] of cases) expect(await ask('GET', path), path).toEqual([200, expected])
  expect(await ask('DELETE', '/people.json')).toEqual([200, null])
  expect(await ask('GET', '/people.json')).toEqual([200, null])
  expect(await ask('GET', '/people.json?limitToLast=1')).toMatchObject([
    400,
    { error: expect.stringContaining('orderBy') },
  ])
  expect(await ask('GET', '/%ff.json')).toMatchObject([400, {}])
  expect(await ask('GET', '/people')).toBe(null)
})

test('a kill loses nothing that was acknowledged and leaves nothing half written', async () => {
  const folder = newFolder()
  const program = `
    const { runnerImport } = await import('vite')
    const load = async file => (await runnerImport('${import.meta.dirname}/' + file, { configFile: false })).module
    const [{ openLiveDatabase }, { openStore }] = [await load('index.ts'), await load('../../store.ts')]
    const rules = { rules: { '.read': true, '.write': true } }
    const live = await openLiveDatabase({ store: await openStore('${folder}'), rules, verify: async () => null })
    const server = (await import('node:http')).createServer()
    live.attach(server)
    server.listen(0, '127.0.0.1', () => console.log(server.address().port))`
  const service = spawn(process.execPath, ['--input-type=module', '-e', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const ended = once(service, 'exit')
  cleanUp.push(() => service.kill('SIGKILL'))
  const [port] = await once(service.stdout, 'data')
  const at = connect(Number(port))
  await client.set(at('online/ana'), true)
  await client.onDisconnect(at('online/ana')).set('gone')

  const acknowledged: string[] = []
  const writeOn = async (writer: number) => {
    for (let i = 0; ; i++) {
      const key = `k${writer}-${i}`
      await client.update(at(), { [`one/x/y/${key}`]: i, [`two/${key}/n`]: i })
      acknowledged.push(key)
    }
  }
  for (let writer = 0; writer < 30; writer++) void writeOn(writer)
  while (acknowledged.length < 500) await new Promise(setImmediate)
  service.kill('SIGKILL')
  await ended
  client.goOffline(at.database)

  const { live } = await serve({ folder })
  const [one, two] = (await Promise.all([live.get('one/x/y'), live.get('two')])) as Record<string, unknown>[]
  expect(Object.keys(one!).sort()).toEqual(Object.keys(two!).sort())
  expect(acknowledged.filter(key => !(key in one!))).toEqual([])
  expect(await live.get('online/ana')).toBe('gone')
})

const isRefused = (attempt: Promise<unknown>) =>
  attempt.then(
    () => false,
    error => /permission/i.test(error.message) || Promise.reject(error),
  )

test('a room from before codes had founders stays with its host', async () => {
  const { port, live } = await serve({ rules: ownRules })
  await live.update({ roles: { ana: 'member', bia: 'member' }, 'rooms/VELHA/meta/host': 'u_ana' })
  const [ana, bia] = ['ana', 'bia'].map(uid => connect(port, uid))
  expect(await isRefused(client.update(bia(), opened('bia', 'VELHA')))).toBe(true)
  expect(await isRefused(client.update(ana(), opened('ana', 'VELHA')))).toBe(false)
})

test('only its participants can use a room, and only its host can lead it', async () => {
  const { port, live } = await serve({ rules: ownRules })
  await live.update({ roles: { ana: 'member', bia: 'member', caio: 'member', rui: 'domestic', gil: 'guest' } })
  const nobody = connect(port)
  const people = Object.fromEntries(['ana', 'bia', 'caio', 'eva', 'gil', 'rui'].map(uid => [uid, connect(port, uid)]))
  const now = client.serverTimestamp()
  const entry = { name: 'Alguém', color: '#7c6ff7', online: true, isHost: false, ts: now }
  const message = (by: string, more = {}) => ({ role: 'user', content: 'Oi', coopAuthor: `u_${by}`, ts: now, ...more })
  const chat = (by: string) => ({ by: `u_${by}`, byName: 'Eu', text: 'Oi', ts: now })
  const turn = (by: string | null) => ({ holder: by && `u_${by}`, ts: now })
  const ended = Object.fromEntries(ROOM_PARTS.map(part => [part, null]))
  const card = (by: string, more = {}) => ({ owner: 'u_ana', resumo: 'Plano', updatedBy: `u_${by}`, ts: now, ...more })
  /** What the next host writes to take over the room. */
  const accept = (from: string, to: string) => ({
    'meta/host': `u_${to}`,
    'meta/next': null,
    [`participants/u_${to}/isHost`]: true,
    [`participants/u_${from}/isHost`]: false,
  })

  const reply = (by: string, more = {}) =>
    message(by, { role: 'ai', mid: 'r', coopReplyTo: `u_${by}`, coopReplyColor: '#e8745c', ...more, changedTs: now })

  // Caio opens the room, hands it over to Ana, and leaves. Bia takes part as a member, Gil as a guest, Eva without an accepted
  // invitation. Rui only knows the code.
  const attempts: [who: string, place: string, written: unknown, allowed: boolean][] = [
    ['caio', 'participants/u_caio', entry, false],
    ['caio', 'meta', { host: 'u_ana' }, false],
    ['caio', 'meta', { host: 'u_caio' }, false],
    ['caio', '/', opened('caio', 'SALA2345', { threadTitle: 'x'.repeat(201) }), false],
    ['gil', '/', opened('gil', 'SALA2345'), false],
    ['caio', '/', opened('caio', 'SALA2345', { hostLang: 'pt', threadTitle: 'Plano', createdAt: now }), true],
    ['caio', 'participants/u_caio', { ...entry, isHost: true }, true],
    ['ana', 'participants/u_ana', { ...entry, isHost: true }, false],
    ['ana', 'participants/u_ana', entry, true],
    ['bia', 'participants/u_bia', { ...entry, avatar: 'data:image/png;base64,AAAA' }, false],
    ['bia', 'participants/u_bia', { ...entry, avatar: 'https://fotos.example/bia.png' }, true],
    ['bia', 'participants/u_bia/name', 'Ana', false],
    ['gil', 'participants/u_gil', entry, false],
    ['gil', 'participants/u_gil', { ...entry, guest: true }, true],
    ['gil', 'participants/u_gil/guest', null, false],
    ['eva', 'participants/u_eva', entry, false],
    ['eva', 'participants/u_eva', { ...entry, guest: true }, true],
    ['eva', 'participants/u_eva/guest', false, false],
    // Only somebody who was asked, and agrees, becomes the host, and never a guest.
    ['caio', '', accept('caio', 'ana'), false],
    ['caio', 'meta/host', 'u_ana', false],
    ['caio', 'meta/next', 'u_gil', false],
    ['caio', 'meta/next', 'u_rui', false],
    ['ana', 'meta/next', 'u_ana', false],
    ['ana', '', accept('caio', 'ana'), false],
    ['caio', 'meta/next', 'u_bia', true],
    ['ana', '', accept('caio', 'ana'), false],
    ['ana', 'meta/next', null, false],
    ['bia', 'meta/next', null, true],
    ['bia', '', accept('caio', 'bia'), false],
    ['caio', 'meta/next', 'u_ana', true],
    ['ana', 'meta', { host: 'u_ana', threadTitle: 'Meu' }, false],
    ['ana', 'meta/host', 'u_ana', false],
    ['ana', '', accept('caio', 'ana'), true],
    ['caio', 'participants/u_caio/online', false, true],
    ['caio', '', null, false],
    ['caio', 'code/session', { title: 'x' }, false],
    ['bia', 'meta/host', 'u_bia', false],
    ['bia', 'participants/u_ana/online', false, false],
    ['bia', 'typing/u_ana', { text: 'x' }, false],
    ['bia', 'typing/u_bia', { name: 'Bia', color: '#fff', text: 'x', ts: now }, true],
    ['bia', 'typing/u_bia', { text: 'x'.repeat(2001) }, false],
    ['rui', 'messages/m0', message('rui'), false],
    ['bia', 'messages/m1', message('ana'), false],
    ['bia', 'messages/m1', message('bia', { role: 'system' }), false],
    ['bia', 'messages/m1', message('bia', { content: 'x'.repeat(20_001) }), false],
    ['bia', 'messages/m1', message('bia'), true],
    ['bia', 'messages/m1', message('bia', { content: 'Outra coisa' }), false],
    ['ana', 'messages/m1', null, false],
    // Nobody can backdate a message or write it in another's name, and only the host adds what was said earlier.
    ['bia', 'messages/m2', message('bia', { ts: 1 }), false],
    ['bia', 'messages/m2/coopAuthor', 'u_bia', false],
    ['bia', 'messages/m2', message('bia', { quoted: true, coopName: 'Ana' }), false],
    ['ana', 'messages/m2', message('ana', { quoted: true, coopName: 'Davi' }), true],
    // Only the person who asked adds a model's answer. They can also replace it, while they have the turn.
    ['bia', 'messages/r1', reply('bia'), true],
    ['bia', 'messages/r1', reply('bia', { content: 'Melhor' }), false],
    ['bia', 'turn', turn('bia'), true],
    ['bia', 'messages/r1', reply('bia', { role: 'user' }), false],
    ['bia', 'messages/r1', reply('bia', { mid: 'x' }), false],
    ['bia', 'messages/r1', reply('bia', { coopReplyTo: 'u_ana' }), false],
    ['bia', 'messages/r1', reply('bia', { content: 'Melhor' }), true],
    ['bia', 'turn', turn(null), true],
    ['ana', 'messages/r2', reply('ana'), true],
    ['ana', 'messages/r3', reply('ana', { coopReplyTo: null }), true],
    ['gil', 'messages/r4', reply('gil'), true],
    ...['bia', 'gil', 'ana'].flatMap((who): [string, string, unknown, boolean][] => [
      [who, 'turn', turn(who), true],
      ...['r1', 'r2', 'r3', 'r4']
        .filter(at => !{ bia: ['r1'], gil: ['r4'], ana: ['r2', 'r3'] }[who]!.includes(at))
        .map((at): [string, string, unknown, boolean] => [who, `messages/${at}`, reply(who), false]),
      [who, 'turn', turn(null), true],
    ]),
    ['eva', 'messages/r5', message('eva'), true],
    // Only the host, who adds what was said earlier, can add an answer to somebody else's question, or to none.
    ['gil', 'messages/r6', reply('gil', { coopReplyTo: 'u_ana' }), false],
    ['bia', 'messages/r6', reply('bia', { coopReplyTo: 'u_ana' }), false],
    ['bia', 'messages/r6', reply('bia', { coopReplyTo: null }), false],
    ['ana', 'messages/r6', reply('ana', { coopReplyTo: 'u_bia' }), true],
    ['rui', 'chat/l1', chat('rui'), false],
    ['bia', 'chat/l1', chat('ana'), false],
    ['bia', 'chat/l1', { ...chat('bia'), ts: 1 }, false],
    ['bia', 'chat/l1', chat('bia'), true],
    ['rui', 'turn', turn('rui'), false],
    ['bia', 'turn', turn('ana'), false],
    ['bia', 'turn', turn('bia'), true],
    // The host can free a turn that somebody doesn't give back. The others have to wait until that person has left.
    ['ana', 'turn', turn('ana'), false],
    ['gil', 'turn', turn(null), false],
    ['ana', 'turn', { ...turn(null), freedBy: 'u_ana' }, true],
    ['bia', 'turn', { ...turn('bia'), freedBy: 'u_ana' }, false],
    ['bia', 'turn', turn('bia'), true],
    ['bia', 'participants/u_bia/online', false, true],
    ['gil', 'turn', turn('gil'), true],
    ['gil', 'turn', turn(null), true],
    ['rui', 'estruturas/c1', card('rui'), false],
    ['bia', 'estruturas/c1', card('bia', { passos: Array(13).fill('x') }), false],
    // A plan keeps its owner, who alone can carry it out.
    ['bia', 'estruturas/c1', card('bia'), false],
    ['ana', 'estruturas/c1', card('ana'), true],
    ['bia', 'estruturas/c1', card('bia', { owner: 'u_bia' }), false],
    ['bia', 'estruturas/c1', card('bia', { ramos: [{ nome: 'Um', detalhe: 'x' }], passos: Array(12).fill('x') }), true],
    // Events of a coding agent can only be written in rooms that are made for it.
    ['ana', 'code/events/e1', { type: 'x' }, false],
    ['bia', 'code/suggestions/s1', { by: 'u_bia', text: 'x', ts: now, status: 'pending' }, false],
    ['bia', 'meta/code', true, false],
    ['ana', 'meta/code', true, true],
    ['bia', 'code/events/e1', { type: 'x' }, false],
    ['ana', 'code/events/e1', { type: 'x' }, true],
    ['bia', 'code/suggestions/s1', { by: 'u_bia', text: 'x', ts: now, status: 'sent' }, false],
    ['bia', 'code/suggestions/s1', { by: 'u_bia', text: 'x', ts: now, status: 'pending' }, true],
    ['bia', 'code/suggestions/s1/status', 'sent', false],
    ['ana', 'code/suggestions/s1/status', 'sent', true],
    ['ana', 'whatever', 1, false],
    // Only the host removes people, and they can't come back.
    ['bia', 'participants/u_gil', null, false],
    ['bia', 'removed/u_gil', true, false],
    ['ana', 'removed/u_ana', true, false],
    ['ana', '', { 'participants/u_gil': null, 'typing/u_gil': null, 'removed/u_gil': true }, true],
    ['gil', 'participants/u_gil', { ...entry, guest: true }, false],
    ['gil', 'removed/u_gil', null, false],
    ['gil', 'turn', turn('gil'), false],
    ['gil', 'messages/r7', message('gil'), false],
    // The host ends the room in a single write, which can't add anything in somebody else's name.
    ['bia', '', ended, false],
    ['ana', '', { ...ended, messages: { r8: message('bia') } }, false],
    ['ana', '', ended, true],
    // Only the founder can open a removed room again, and may also take back the lead.
    ['bia', 'participants/u_bia/online', false, false],
    ['bia', 'turn', turn(null), false],
    ['ana', '/', opened('ana', 'SALA2345'), false],
    ['caio', '/', opened('caio', 'SALA2345'), true],
    ['gil', 'participants/u_gil', { ...entry, guest: true }, false],
    ['bia', 'participants/u_bia', entry, true],
    ['caio', 'participants/u_caio', entry, true],
    ['caio', 'meta/next', 'u_bia', true],
    ['bia', '', accept('caio', 'bia'), true],
    // A later host can't keep the founder out either.
    ['bia', '', { 'participants/u_caio': null, 'removed/u_caio': true }, true],
    ['caio', 'participants/u_caio', entry, false],
    ['caio', '', { 'meta/host': 'u_caio', 'removed/u_caio': null }, true],
    ['caio', 'participants/u_caio', entry, true],
    ['caio', '', null, true],
  ]
  for (const [who, place, written, allowed] of attempts) {
    const at = people[who](place === '/' ? undefined : `rooms/SALA2345/${place}`)
    const isMerge = written && (!place || place === '/')
    const attempt = isMerge ? client.update(at, written) : client.set(at, written)
    expect(await isRefused(attempt), `${who}: ${place} ${JSON.stringify(written)}`.slice(0, 200)).toBe(!allowed)
  }
  expect(await live.get('rooms')).toBeNull()

  // With the code alone, people can see who is there. To read messages, they have to join.
  await live.update({ 'rooms/SALA2345': { meta: { host: 'u_ana' }, messages: { m1: { content: 'Oi' } } } })
  expect(await value(people.rui('rooms/SALA2345/meta/host'))).toBe('u_ana')
  expect(await value(people.rui('rooms/SALA2345/participants'))).toBeNull()
  expect(await isRefused(value(people.rui('rooms/SALA2345/messages')))).toBe(true)
  await client.set(people.rui('rooms/SALA2345/participants/u_rui'), entry)
  expect(await value(people.rui('rooms/SALA2345/messages/m1/content'))).toBe('Oi')
  expect(await isRefused(value(nobody('rooms/SALA2345/meta')))).toBe(true)
  expect(await isRefused(value(people.ana('rooms')))).toBe(true)
  expect(await isRefused(client.set(people.ana('rooms/sala/meta'), { host: 'u_ana' }))).toBe(true)
})

test('nobody can flood the room of somebody else', async () => {
  const { port, live } = await serve({ rules: ownRules })
  const people = Object.fromEntries(
    ['ana', 'bia', 'caio', 'dora', 'eva', 'fabio'].map(uid => [uid, connect(port, uid)]),
  )
  const entry = { name: 'Alguém', color: '#7c6ff7', online: true }
  const participants = { u_ana: entry, u_bia: entry, u_caio: entry, u_dora: entry, u_eva: entry, u_fabio: entry }
  const room = { meta: { host: 'u_ana', code: true }, participants }
  await live.update({ 'rooms/SALA2345': room, 'founders/SALA2345': 'fabio' })
  const say = (uid: string, place: string) => {
    const said = { role: 'user', coopAuthor: `u_${uid}`, ts: client.serverTimestamp() }
    return client.set(client.push(people[uid](`rooms/SALA2345/${place}`)), said).catch(({ code }) => code)
  }
  for (const [uid, taken] of [
    ['bia', 100],
    ['ana', 300],
    ['fabio', 300],
  ] as const) {
    const answers = await Promise.all(Array.from({ length: 300 }, () => say(uid, 'messages')))
    const refused = answers.filter(answer => answer === 'TOO_FAST').length
    expect(300 - refused).toBeGreaterThanOrEqual(taken)
    // One more is allowed each second, which adds up on a busy machine.
    expect(300 - refused).toBeLessThan(taken + 60)
  }

  const suggest = (count: number, text: string) => {
    const suggestion = { by: 'u_caio', text, status: 'pending' }
    const all = Array.from({ length: count }, () => [client.push(people.caio()).key, suggestion])
    return client.update(people.caio('rooms/SALA2345/code/suggestions'), Object.fromEntries(all))
  }
  await expect(suggest(101, 'Oi')).rejects.toMatchObject({ code: 'TOO_FAST' })
  await suggest(30, 'x'.repeat(4000))
  // Each suggestion rewrites the record with all of them.
  await expect(suggest(30, 'x'.repeat(4000))).rejects.toMatchObject({ code: 'TOO_FAST' })

  const plan = (key: string, executado: string) =>
    client.update(people.dora(`rooms/SALA2345/estruturas/${key}`), { owner: 'u_dora', updatedBy: 'u_dora', executado })
  for (let plans = 0; plans < 10; plans++) await plan(`p${plans}`, 'x'.repeat(190_000))
  await expect(plan('p10', 'x'.repeat(190_000))).rejects.toMatchObject({ code: 'TOO_FAST' })
  // The plans that exist can still be edited.
  for (let words = 0; words < 20; words++) await plan('p0', 'y'.repeat(190_000 - words))

  // Frequent updates, such as of what somebody types, cost less: about 500 are allowed at once.
  const write = (place: string, data: unknown) =>
    client.set(people.eva(`rooms/SALA2345/${place}`), data).then(
      () => 'ok',
      ({ code }) => code,
    )
  const type = (ts: number) => write('typing/u_eva', { name: 'Eva', color: '#000', text: 'Oi', ts })
  expect(new Set(await Promise.all(Array.from({ length: 400 }, (_, ts) => type(ts))))).toEqual(new Set(['ok']))
  const again = await Promise.all(
    Array.from({ length: 600 }, (_, ts) => write('participants/u_eva', { ...entry, guest: true, ts })),
  )
  expect(again.filter(answer => answer === 'TOO_FAST').length).toBeGreaterThan(200)
  expect(await write('participants/u_eva/online', false)).toBe('ok')
})

test('data in a room needs the right fields, and none may be too long', async () => {
  const { port, live } = await serve({ rules: ownRules })
  const entry = { name: 'Bia', color: '#7c6ff7', online: true }
  await live.update({ 'rooms/SALA2345': { meta: { host: 'u_ana' }, participants: { u_bia: entry } } })
  const bia = connect(port, 'bia')
  const write = (place: string, data: unknown) => client.set(bia(`rooms/SALA2345/${place}`), data)
  const message = (more: object) => ({ role: 'user', coopAuthor: 'u_bia', ts: client.serverTimestamp(), ...more })
  const card = (more: object) => ({ owner: 'u_bia', updatedBy: 'u_bia', ...more })
  const source = { title: '', url: 'https://exemplo.com' }
  const plan = { ramos: [{ nome: 'Um' }], perguntas: ['Um?'], passos: ['Um'] }
  await write('messages/m1', message({ sources: [source], estruturaSnapshot: card(plan) }))
  await write('estruturas/e1', card(plan))
  await write('typing/u_bia', { name: 'Bia', text: 'Oi' })
  const long = 'x'.repeat(100_000)
  for (const plan of [{ ramos: long }, { ramos: [long] }, { perguntas: long }, { passos: long }]) {
    expect(await isRefused(write('estruturas/e2', card(plan)))).toBe(true)
    expect(await isRefused(write('messages/m2', message({ estruturaSnapshot: card(plan) })))).toBe(true)
  }
  for (const more of [{ sources: long }, { sources: [long] }, { estruturaSnapshot: long }])
    expect(await isRefused(write('messages/m2', message(more)))).toBe(true)
  expect(await isRefused(write('typing/u_bia', long))).toBe(true)
  expect(await isRefused(write('turn', long))).toBe(true)
})

test('an error report is written once by its sender, and only SuperAdmins can read and settle it', async () => {
  const quotaOf = (part: string) => (part === 'reports/ana' ? 5000 : 1_000_000)
  const { port, live } = await serve({ rules: ownRules, quotaOf })
  await live.update({ roles: { ana: 'member', bia: 'orgadmin', eva: 'superadmin' } })
  const people = Object.fromEntries(['ana', 'bia', 'eva', 'rui'].map(uid => [uid, connect(port, uid)]))
  const report = (uid: string, more = {}) => ({
    uid,
    email: `${uid}@exemplo.com`,
    msg: 'Travou',
    lang: 'pt',
    ua: 'Chromium',
    ts: 1,
    status: 'aberto',
    ...more,
  })
  const picture = (length: number) => ({ img: `data:image/jpeg;base64,${'A'.repeat(length)}` })
  // Rui has an account, and no accepted invitation.
  const attempts: [who: string, place: string, written: unknown, allowed: boolean][] = [
    ['rui', 'r0', report('rui'), false],
    ['ana', 'r1', report('bia'), false],
    ['ana', 'r1', report('ana', { email: 'bia@exemplo.com' }), false],
    ['ana', 'r1', report('ana', { status: 'resolvido' }), false],
    ['ana', 'r1', report('ana', { msg: 'x'.repeat(5001) }), false],
    ['ana', 'r1', report('ana', { img: 'https://espia.exemplo/x.png' }), false],
    ['ana', 'r1', report('ana', { html: '<b>' }), false],
    ['ana', 'r1', { uid: 'ana' }, false],
    ['ana', '', { r1: report('ana') }, false],
    ['ana', '~'.repeat(20), report('ana'), false],
    ['ana', 'r1', report('ana', picture(2000)), true],
    ['ana', 'r1', report('ana'), false],
    ['ana', 'r1/msg', 'Outra coisa', false],
    ['ana', 'r1', null, false],
    ['bia', 'r1/status', 'resolvido', false],
    ['eva', 'r1/msg', 'Nada', false],
    ['eva', 'r1/status', 'feito', false],
    ['eva', 'r1/status', 'resolvido', true],
    ['eva', 'r1/status', 'aberto', true],
    ['eva', 'r9/status', 'aberto', false],
  ]
  // Keys must have the form that clients give them, which sorts by time: others could hide real reports from the console.
  const named = (place: string) => `bugReports/${place.replace(/^r/, '-PA6oXESO1WXWFyATjU')}`
  for (const [who, place, written, allowed] of attempts) {
    const attempt = client.set(people[who](named(place)), written)
    expect(await isRefused(attempt), `${who}: ${place} ${JSON.stringify(written)}`.slice(0, 200)).toBe(!allowed)
  }
  for (const who of ['ana', 'bia', 'rui']) {
    expect(await isRefused(client.get(people[who](named('r1')))), who).toBe(true)
  }
  expect(await isRefused(client.get(people.eva('roles')))).toBe(true)
  expect(Object.keys((await client.get(people.eva('bugReports'))).val())).toHaveLength(1)

  // Reports have a quota, and deleting them makes room again.
  const another = () => client.set(people.ana(named('r2')), report('ana', picture(2000)))
  await expect(another()).rejects.toMatchObject({ code: 'QUOTA_EXCEEDED' })
  await client.remove(people.eva(named('r1')))
  await another()
})
