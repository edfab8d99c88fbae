import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { deleteApp, initializeApp, setLogLevel } from 'firebase/app'
import * as client from 'firebase/database'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type LiveDatabase, openLiveDatabase } from '../../service/hosted/database'
import rules from '../../service/hosted/rules.json'
import { openStore } from '../../service/store'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'

/** STEPS=100000 SEED=7 npx vitest run --project unit page/sync plays longer, or the same again. */
const STEPS = Number(process.env.STEPS ?? 300)
const SEED = Number(process.env.SEED ?? Date.now() % 100_000)

let random = SEED
const below = (most: number) => (random = (random * 48271) % 2147483647) % most
const oneOf = <T>(list: T[]): T | undefined => list[below(list.length)]

let live: LiveDatabase
let port = 0
const cleanUp: (() => unknown)[] = []

beforeAll(async () => {
  const folder = mkdtempSync(join(tmpdir(), 'sync-'))
  const store = await openStore(folder)
  live = await openLiveDatabase({ store, rules, verify: async uid => ({ uid, token: {} }) })
  const server = createServer()
  live.attach(server)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  port = (server.address() as AddressInfo).port
  cleanUp.push(
    () => rmSync(folder, { recursive: true }),
    () => store.close(),
    () => server.close(),
    () => live.close(),
  )
  const { setTimeout } = globalThis
  // The sync's own waits are shorter here; those of the vendor's client stay.
  const shorter: Record<number, number> = { 1500: 30, 2500: 50, 10000: 200, 60000: 300 }
  vi.stubGlobal('setTimeout', (then: () => void, time = 0, ...rest: []) =>
    setTimeout(then, shorter[time] ?? time, ...rest),
  )
  const nothing = { getItem: () => null, setItem() {}, removeItem() {} }
  vi.stubGlobal('localStorage', nothing)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.stubGlobal('navigator', { userAgent: 'test' })
  vi.stubGlobal('document', { hidden: true, addEventListener() {}, documentElement: {}, querySelector: () => null })
})
afterAll(async () => {
  for (const step of cleanUp.reverse()) await step()
  vi.unstubAllGlobals()
})

const { BroadcastChannel, setTimeout: wait } = globalThis
let apps = 0
// Broken connections and full disks are part of the play.
setLogLevel('silent')

/** A browser: what it keeps on its disk, whether that takes no more records, and by how much its clock is wrong. */
interface Browser {
  name: string
  disk: Map<string, string>
  full: boolean
  skew: number
}

/** One window with the page's own modules, loaded anew, against the live database. */
const openWindow = async (browser: Browser, uid: string) => {
  const app = initializeApp({ databaseURL: 'http://localhost?ns=test' }, `window${apps++}`)
  const db = client.getDatabase(app)
  client.connectDatabaseEmulator(db, '127.0.0.1', port, { mockUserToken: uid })
  let closed = false
  /** A disk takes its time. A closed window does nothing any more, whatever it was about to. */
  const running = async <T>(work: () => T): Promise<T> => {
    await new Promise(done => wait(done, Math.random() * 3))
    return closed ? new Promise<T>(() => {}) : work()
  }
  const { disk } = browser
  const beginning = (prefix: string) => [...disk].filter(([key]) => key.startsWith(prefix))
  const storage = {
    set: (key: string, value: string) => running(() => void disk.set(key, value)),
    get: (key: string) => running(() => (disk.has(key) ? { key, value: disk.get(key)! } : null)),
    delete: (key: string) => running(() => void disk.delete(key)),
    all: (prefix: string) => running(() => beginning(prefix).map(([key, value]) => ({ key, value }))),
    change: (keys: string[], change: (before: (string | undefined)[]) => (string | null | undefined)[]) =>
      running(() => {
        const values = change(keys.map(key => disk.get(key)))
        if (browser.full && values.some(value => typeof value === 'string')) throw new Error('The disk is full')
        for (const [at, value] of values.entries()) {
          if (value === null) disk.delete(keys[at])
          else if (value !== undefined) disk.set(keys[at], value)
        }
      }),
  }
  const clock = { offset: 0 }
  const told: string[] = []
  const channels: BroadcastChannel[] = []
  globalThis.BroadcastChannel = class extends BroadcastChannel {
    constructor() {
      super(browser.name)
      channels.push(this)
    }
    postMessage(news: unknown) {
      if (!closed) super.postMessage(news)
    }
  }
  const offsetOf = (ref: client.Query) => /serverTimeOffset/.test(String(ref))
  const onValue = (ref: client.Query, then: (snapshot: { val(): number }) => void, ...rest: []) =>
    offsetOf(ref)
      ? client.onValue(ref, snapshot => then({ val: () => snapshot.val() - browser.skew || 1 }))
      : client.onValue(ref, then, ...rest)

  vi.resetModules()
  vi.doMock('../kernel/storage', () => ({ storage }))
  vi.doMock('../kernel/notice', () => ({ coopToast: (text: string) => void told.push(text) }))
  vi.doMock('../kernel/markup', () => ({ redraw() {} }))
  vi.doMock('../kernel/clock', () => ({ clock, now: () => Date.now() + browser.skew + clock.offset }))
  vi.doMock('../account/hosted', () => ({ initFirebase: async () => ({ db, live: { ...client, onValue } }) }))
  const { state, clearAccountState } = await import('../kernel/state')
  const { services } = await import('../kernel/services')
  const store = await import('../threads/store')
  const threads = await import('../threads/thread')
  const messages = await import('../threads/message')
  await import('./account')

  const signIn = async () => {
    state.currentUser = { userId: uid } as typeof state.currentUser
    await store.loadData()
    await services.sync!.syncInit()
  }
  await signIn()
  const window = {
    browser,
    db,
    told,
    state,
    sync: services.sync!,
    ...store,
    ...threads,
    ...messages,
    online: true,
    goOnline(online: boolean) {
      window.online = online
      if (online) client.goOnline(db)
      else client.goOffline(db)
    },
    /** Out and in again, whatever goes on. */
    signOut() {
      services.sync!.syncStop()
      clearAccountState()
      return signIn()
    },
    /** Without a word, as when the power fails. */
    async close() {
      closed = true
      for (const channel of channels) channel.close()
      window.sync.syncStop()
      client.goOffline(db)
      await deleteApp(app)
    },
  }
  return window
}
type Window = Awaited<ReturnType<typeof openWindow>>

const isVault = ({ kind }: Thread) => kind === 'cofre'

/**
 * All that the Synced threads and the folders are to people. What is a Vault thread on one of the devices is left out:
 * there it went its own way.
 */
const contents = (windows: Window[]) => {
  const apart = new Set(windows.flatMap(({ state }) => state.threads.filter(isVault).map(({ syncId }) => syncId)))
  return windows.map(({ state }) => {
    const threads = state.threads.filter(({ syncId }) => !apart.has(syncId))
    const all: Record<string, object> = {}
    const show = (name: string, fields: object) => {
      all[name in all ? `${name} twice` : name] = fields
    }
    for (const { id, syncId, ...fields } of threads) show(syncId ?? `unnamed ${id}`, fields)
    for (const folder of state.folders) show(folder.id, folder)
    return JSON.parse(JSON.stringify(all)) as Record<string, { unsent?: object }>
  })
}

/** Waits until all windows show the same and nothing is left to send. */
const settle = (windows: Window[]) =>
  vi.waitFor(
    () => {
      const [first, ...others] = contents(windows)
      for (const other of others) expect(other).toEqual(first)
      expect(Object.values(first).filter(({ unsent }) => unsent)).toEqual([])
      expect(Object.keys(first).filter(name => / twice$/.test(name))).toEqual([])
    },
    { timeout: 30_000, interval: 50 },
  )

const newBrowser = (name: string): Browser => ({ name, disk: new Map(), full: false, skew: 0 })

test('a new device gets the newest threads first, and each change sends one thread', async () => {
  const desk = await openWindow(newBrowser('desk'), 'many')
  for (let n = 0; n < 100; n++) {
    const thread = desk.wholeThread({ id: desk.newId(), title: `${n}` })
    thread.messages.push(desk.newMessage({ role: 'user', content: 'x'.repeat(500), ts: n }))
    desk.addThread(thread)
    await desk.saveThread(thread)
    if (n === 49) await settle([desk])
  }
  await settle([desk])
  const phone = await openWindow(newBrowser('phone'), 'many')
  expect(phone.state.threads.length).toBeLessThan(100)
  expect(phone.state.threads.every(({ title }) => Number(title) >= 50)).toBe(true)
  await settle([desk, phone])
  expect(Object.keys((await live.get('users/many/devices')) as object)).toHaveLength(2)

  const records = async () => (await live.get('users/many/threads')) as Record<string, Thread>
  const before = await records()
  desk.state.threads[7].title = 'other'
  await desk.saveThread(desk.state.threads[7])
  await settle([desk, phone])
  const after = await records()
  expect(Object.keys(after).filter(name => after[name].sentTs !== before[name].sentTs)).toHaveLength(1)

  // One that was never written in goes everywhere too, once its kind was chosen.
  const empty = desk.wholeThread({ id: desk.newId(), title: 'Nova Thread', kind: 'sync' })
  desk.addThread(empty)
  await desk.saveThread(empty)
  await settle([desk, phone])
  await Promise.all([desk.dropThread(empty), desk.sync.removeThreadFromSync(empty)])
  await settle([desk, phone])

  // A name that was buried never comes back, whoever writes.
  const [thread] = phone.state.threads
  await Promise.all([phone.dropThread(thread), phone.sync.removeThreadFromSync(thread)])
  await settle([desk, phone])
  expect(desk.state.threads).toHaveLength(99)
  const late = client.set(client.ref(phone.db, `users/many/threads/${thread.syncId}`), { title: 'late' })
  await expect(late).rejects.toThrow(/permission/i)
  // An erasure that was held up by a broken connection takes nothing with it.
  const held = client.update(client.ref(phone.db, 'users/many'), { wipedTs: Date.now() - 60_000, threads: null })
  await expect(held).rejects.toThrow(/permission/i)
  await desk.close()
  await phone.close()
})

test('a thread that is too big stays on its device and holds up no other', async () => {
  const desk = await openWindow(newBrowser('desk'), 'big')
  const phone = await openWindow(newBrowser('phone'), 'big')
  for (const [title, size] of Object.entries({ big: 11_000_000, small: 10 })) {
    const thread = desk.wholeThread({ id: desk.newId(), title })
    thread.messages.push(desk.newMessage({ role: 'user', content: 'x'.repeat(size) }))
    desk.addThread(thread)
    await desk.saveThread(thread)
  }
  await vi.waitFor(() => expect(phone.state.threads.map(({ title }) => title)).toEqual(['small']), 5000)
  await vi.waitFor(() => expect(desk.told).toEqual([expect.stringContaining('"big" é grande demais')]), 5000)
  await desk.close()
  await phone.close()
})

/** A thread with one exchange, on all of these windows. */
const begin = async (window: Window, ...others: Window[]) => {
  const thread = window.wholeThread({ id: window.newId(), title: 'thread', kind: 'sync' })
  window.addThread(thread)
  for (const role of ['user', 'ai']) thread.messages.push(window.newMessage({ role, content: role, ts: Date.now() }))
  await window.saveThread(thread)
  await settle([window, ...others])
  return thread
}
const growing = (message: ChatMessage) =>
  Object.defineProperty(message, 'isStreaming', { value: true, configurable: true })

test('an answer is never replaced by what had arrived of it, whatever another window writes', async () => {
  const browser = newBrowser('desk')
  const [desk, other] = [await openWindow(browser, 'answers'), await openWindow(browser, 'answers')]
  const thread = await begin(desk, other)
  for (let round = 0; round < 20; round++) {
    const reply = growing(desk.newMessage({ role: 'ai', content: 'half', ts: Date.now() }))
    thread.messages.push(reply)
    await desk.storeThread(thread)
    await vi.waitFor(() => expect(other.state.threads[0].messages).toHaveLength(thread.messages.length))
    void other.saveThread(other.state.threads[0])
    delete reply.isStreaming
    reply.content = 'whole'
    await desk.saveThread(thread)
  }
  await settle([desk, other])
  expect(thread.messages.filter(({ content }) => content === 'whole')).toHaveLength(20)
  await desk.close()
  await other.close()
})

test('while a reply is answered anew, stars stay with theirs, and nobody deletes the answer unseen', async () => {
  const desk = await openWindow(newBrowser('desk'), 'anew')
  const phone = await openWindow(newBrowser('phone'), 'anew')
  const thread = await begin(desk, phone)
  thread.messages.push(desk.newMessage({ role: 'user', content: 'more', ts: Date.now() }))
  thread.messages.push(desk.newMessage({ role: 'ai', content: 'last', ts: Date.now() }))
  const [, reply] = thread.messages
  growing(reply)
  thread.ratings[3] = 5
  await desk.saveThread(thread)
  delete reply.isStreaming
  phone.goOnline(false)
  reply.content = 'new'
  await desk.saveThread(thread)
  await settle([desk])
  expect(thread.messages[3]).toMatchObject({ content: 'last' })
  expect(thread.ratings).toEqual({ 3: 5 })
  // The phone knows the old answer only.
  const [known] = phone.state.threads
  await Promise.all([phone.dropThread(known), phone.sync.removeThreadFromSync(known)])
  phone.goOnline(true)
  await settle([desk, phone])
  expect(phone.state.threads[0]?.messages[1]).toMatchObject({ content: 'new' })
  await desk.close()
  await phone.close()
})

test('a device that took in nothing for a while has everything once there is room', async () => {
  const desk = await openWindow(newBrowser('desk'), 'room')
  for (let count = 0; count < 35; count++) await begin(desk)
  const browser = newBrowser('phone')
  browser.full = true
  const opening = openWindow(browser, 'room')
  await vi.waitFor(() => expect(console.error).toHaveBeenCalledWith('Storage save error:', expect.anything()))
  browser.full = false
  const phone = await opening
  await settle([desk, phone])
  await phone.close()
  const again = await openWindow(browser, 'room')
  await settle([desk, again])
  await desk.close()
  await again.close()
})

test(`three devices lose nothing in ${STEPS} random steps from seed ${SEED}`, async () => {
  const browsers = ['a', 'b', 'c'].map(newBrowser)
  // The first one has two windows.
  const windows: Window[] = []
  for (const browser of [browsers[0], ...browsers]) windows.push(await openWindow(browser, 'ana'))
  /** Every message that somebody was shown as stored, with its place and step, and those that were deleted knowingly. */
  const seen = new Map<string, string>()
  const deleted = new Set<string>()
  let step = 0

  const save = async (window: Window, thread: Thread, ...shown: ChatMessage[]) => {
    if (await window.saveThread(thread)) for (const { mid } of shown) seen.set(mid, `${window.browser.name} ${step}`)
  }
  const write = (window: Window, thread: Thread, fields: Partial<ChatMessage>) => {
    const message = window.newMessage({ role: 'ai', ts: Date.now() + window.browser.skew, ...fields })
    thread.messages.push(message)
    return message
  }
  const send = (window: Window, thread: Thread) => {
    thread.activities.push({ summary: `prompt ${step}`, timestamp: '', messageIndex: thread.messages.length })
    const prompt = write(window, thread, { role: 'user', content: `prompt ${step}` })
    return save(window, thread, prompt, write(window, thread, { content: `reply ${step}` }))
  }
  const replies = new Map<Window, [thread: Thread, reply: ChatMessage]>()

  const deeds: Record<string, (window: Window, thread: Thread) => unknown> = {
    send,
    async ask(window, thread) {
      if (replies.has(window)) return
      await save(window, thread, write(window, thread, { role: 'user', content: `question ${step}` }))
      const reply = write(window, thread, { content: 'half' })
      Object.defineProperty(reply, 'isStreaming', { value: true, configurable: true })
      replies.set(window, [thread, reply])
      await window.storeThread(thread)
    },
    async answer(window) {
      const [thread, reply] = replies.get(window) ?? []
      if (!thread || !reply) return
      replies.delete(window)
      delete reply.isStreaming
      reply.content = `answer ${step}`
      await save(window, thread, reply)
    },
    edit(window, thread) {
      const message = oneOf(thread.messages)
      if (message && !message.isStreaming) message.content += ` edited ${step}`
      return save(window, thread)
    },
    tool: (window, thread) =>
      save(window, thread, write(window, thread, { role: 'mcp', args: { 'a.b/c': [null, {}, []], 1: 'x' } })),
    rename(window, thread) {
      thread.title = `title ${step}`
      return save(window, thread)
    },
    archive(window, thread) {
      thread.archived = !thread.archived
      return save(window, thread)
    },
    rate(window, thread) {
      thread.ratings[below(thread.messages.length || 1)] = 1 + below(5)
      return save(window, thread)
    },
    rewind(window, thread) {
      for (const message of thread.messages.slice(below(thread.messages.length + 1))) message.inactive = true
      return save(window, thread)
    },
    takeOut(window, thread) {
      const at = below(thread.messages.length + 1)
      if (thread.messages[at]?.isStreaming) return
      for (const { mid } of thread.messages.splice(at, 1)) deleted.add(mid)
      return save(window, thread)
    },
    remove(window, thread) {
      // Nobody acts in two windows at once: what the other one showed was known too.
      for (const { browser, state } of windows) {
        if (browser !== window.browser) continue
        for (const { mid } of state.threads.find(({ id }) => id === thread.id)?.messages ?? []) deleted.add(mid)
      }
      return Promise.all([window.dropThread(thread), window.sync.removeThreadFromSync(thread)])
    },
    vault(window, thread) {
      thread.kind = isVault(thread) ? 'sync' : 'cofre'
      return save(window, thread)
    },
    file(window, thread) {
      thread.folder = oneOf(window.state.folders)?.id ?? null
      return save(window, thread)
    },
  }
  const others: Record<string, (window: Window) => unknown> = {
    begin(window) {
      const thread = window.wholeThread({ id: window.newId(), title: `thread ${step}` })
      window.addThread(thread)
      return send(window, thread)
    },
    folder({ state, saveFolders }) {
      const folder = oneOf(state.folders)
      if (folder && below(2)) folder.name = `folder ${step}`
      else state.folders.push({ id: `f_${step}`, name: `folder ${step}`, icon: 'folder', color: '' })
      return saveFolders()
    },
    async removeFolder(window) {
      const { state } = window
      const gone = oneOf(state.folders)
      if (!gone) return
      state.folders = state.folders.filter(folder => folder !== gone)
      await Promise.all([window.sync.removeFolderFromSync(gone.id), window.saveFolders()])
      for (const thread of state.threads.filter(({ folder }) => folder === gone.id)) {
        thread.folder = null
        await save(window, thread)
      }
    },
    connection: window => window.goOnline(!window.online),
    clock({ browser }) {
      browser.skew = (below(3) - 1) * 3_600_000
    },
    signOut(window) {
      replies.delete(window)
      return window.signOut()
    },
    async restart(window) {
      replies.delete(window)
      await window.close()
      windows[windows.indexOf(window)] = await openWindow(window.browser, 'ana')
    },
  }
  const often = 'send send send send ask answer answer edit edit rename begin begin connection connection'.split(' ')
  const urn = [...Object.keys(deeds), ...Object.keys(others), ...often]

  for (step = 0; step < STEPS; step++) {
    const window = oneOf(windows)!
    const name = oneOf(urn)!
    const thread = oneOf(window.state.threads)
    if (name in others) await others[name](window)
    else if (thread) await deeds[name](window, thread)
    if (below(3) === 0) await new Promise(done => setTimeout(done, below(30)))
  }

  for (const window of windows) {
    await deeds.answer(window, window.state.threads[0])
    window.goOnline(true)
  }
  await settle(windows)
  const messages = windows.flatMap(({ state }) => state.threads).flatMap(thread => thread.messages)
  const held = new Set(messages.map(({ mid }) => mid))
  expect([...seen].filter(([mid]) => !held.has(mid) && !deleted.has(mid))).toEqual([])
  expect([...seen.keys()].filter(mid => held.has(mid)).length).toBeGreaterThan(seen.size / 4)
  // No finished answer went back to what had arrived of it before.
  const more = new Set(messages.filter(({ content }) => content !== 'half').map(({ mid }) => mid))
  expect([...seen.keys()].filter(mid => held.has(mid) && !more.has(mid) && !deleted.has(mid))).toEqual([])
  // What stands on the disks is what the windows show.
  for (const [at, window] of windows.entries()) {
    const again = await openWindow(window.browser, 'ana')
    const [stored, ...shown] = contents([again, ...windows])
    expect(stored).toEqual(shown[at])
    await window.close()
    await again.close()
  }
}, 3_600_000)
