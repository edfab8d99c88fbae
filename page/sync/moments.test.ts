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
import type { Thread } from '../threads/thread'

/**
 * Rare moments, forced: a window whose news from the other windows are late, a slow disk, a service whose clock is set
 * back. In each of them a device once stayed without a thread or a message for good, or kept one too many.
 */

let live: LiveDatabase
let port = 0
const cleanUp: (() => unknown)[] = []

beforeAll(async () => {
  const folder = mkdtempSync(join(tmpdir(), 'sync-'))
  const store = await openStore(folder)
  live = await openLiveDatabase({
    store,
    rules,
    verify: async uid => ({ uid, token: {} }),
    now: () => Date.now() + skew,
  })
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
/** The error of the service's clock. */
let skew = 0
// Broken connections and full disks are part of the play.
setLogLevel('silent')

/** A browser: what it keeps on its disk, whether that takes no more records, and by how much its clock is wrong. */
interface Browser {
  name: string
  /** It does one thing after the other, as the browser's database does, and nothing while it is held up. */
  line: Promise<unknown>
  held: boolean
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
  /** A closed window does nothing any more, whatever it was about to. */
  const running = <T>(work: () => T): Promise<T> =>
    new Promise((done, fail) => {
      browser.line = browser.line.then(async () => {
        do await new Promise(done => wait(done, 1))
        while (browser.held)
        try {
          if (!closed) done(work())
        } catch (error) {
          fail(error)
        }
      })
    })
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
    set onmessage(heard: (event: MessageEvent) => void) {
      super.onmessage = async event => {
        while (window.isDeaf) await new Promise(done => wait(done, 1))
        if (!closed) heard(event as MessageEvent)
      }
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
  const live = { ...client, onValue }
  vi.doMock('../account/hosted', () => ({ initFirebase: async () => ({ db, live }) }))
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
    live: live as unknown as typeof client,
    told,
    state,
    sync: services.sync!,
    ...store,
    ...threads,
    ...messages,
    online: true,
    /** What other windows of this browser say waits. */
    isDeaf: false,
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
    { timeout: 5000, interval: 50 },
  )

const newBrowser = (name: string): Browser => ({
  name,
  line: Promise.resolve(),
  held: false,
  disk: new Map(),
  full: false,
  skew: 0,
})

const pause = (time: number) => new Promise(done => wait(done, time))

const say = async (window: Window, thread: Thread, content: string) => {
  thread.messages.push(window.newMessage({ role: 'user', content, ts: Date.now() }))
  await window.saveThread(thread)
}

const begin = async (window: Window, ...others: Window[]) => {
  const thread = window.wholeThread({ id: window.newId(), title: 'thread', kind: 'sync' })
  window.addThread(thread)
  await say(window, thread, 'first')
  await settle([window, ...others])
  // What the change has set off is over.
  await pause(100)
  return thread
}

const remove = (window: Window, thread: Thread) =>
  Promise.all([window.dropThread(thread), window.sync.removeThreadFromSync(thread)])

const textsOf = (thread: Thread) => thread.messages.map(({ content }) => content)

test('a thread that came back and is deleted again at once goes everywhere', async () => {
  const browser = newBrowser('desk')
  const [desk, phone] = [await openWindow(browser, 'again'), await openWindow(newBrowser('phone'), 'again')]
  const thread = await begin(desk, phone)
  desk.goOnline(false)
  await remove(desk, thread)
  await say(phone, phone.state.threads[0], 'more')
  await settle([phone])
  desk.goOnline(true)
  await vi.waitFor(() => expect(desk.state.threads).toHaveLength(1), { interval: 0 })
  browser.held = true
  const again = remove(desk, desk.state.threads[0])
  await pause(20)
  browser.held = false
  await again
  await settle([desk, phone])
  expect(phone.state.threads).toEqual([])
  await desk.close()
  await phone.close()
})

test.each(['sync', 'cofre'] as const)('what one window deletes in vain comes back, by whichever: %s', async kind => {
  const browser = newBrowser(`desk ${kind}`)
  const [one, other] = [await openWindow(browser, `vain-${kind}`), await openWindow(browser, `vain-${kind}`)]
  const phone = await openWindow(newBrowser(`phone ${kind}`), `vain-${kind}`)
  const thread = await begin(one, other, phone)
  thread.kind = kind
  await one.saveThread(thread)
  await pause(200)
  // The first window deletes it offline and closes. The second finds that it was written in, before it hears of that.
  one.goOnline(false)
  other.goOnline(false)
  other.isDeaf = true
  await remove(one, thread)
  await one.close()
  await say(phone, phone.state.threads[0], 'more')
  await settle([phone])
  const { get } = other.live
  other.live.get = async (...place) => {
    const found = await get(...place)
    if (kind === 'sync' && !browser.held && other.isDeaf) {
      browser.held = true
      other.isDeaf = false
      wait(() => (browser.held = false), 30)
      await pause(10)
    }
    return found
  }
  other.goOnline(true)
  await pause(200)
  other.isDeaf = false
  await pause(300)
  await settle([other, phone])
  expect(other.state.threads.map(textsOf)).toEqual([['first', 'more']])
  await other.close()
  await phone.close()
})

test('a window that slept takes no thread for another one', async () => {
  const browser = newBrowser('desk')
  const [asleep, desk] = [await openWindow(browser, 'asleep'), await openWindow(browser, 'asleep')]
  const phone = await openWindow(newBrowser('phone'), 'asleep')
  const thread = await begin(desk, asleep, phone)
  asleep.isDeaf = true
  asleep.goOnline(false)
  thread.kind = 'cofre'
  await say(desk, thread, 'private')
  const [copy] = phone.state.threads
  await say(phone, copy, 'more')
  await settle([phone])
  await pause(100)
  // Back among the Synced ones, it is a thread of its own.
  thread.kind = 'sync'
  await desk.saveThread(thread)
  await settle([desk, phone])
  await say(phone, copy, 'later')
  await settle([desk, phone])
  asleep.goOnline(true)
  await pause(200)
  asleep.isDeaf = false
  await settle([asleep, desk, phone])
  expect(phone.state.threads.map(textsOf)).toEqual([
    ['first', 'more', 'later'],
    ['first', 'private'],
  ])
  for (const window of [asleep, desk, phone]) await window.close()
})

test('what was only tried to be sent is never taken for what the cloud has', async () => {
  const browser = newBrowser('desk')
  const [desk, other] = [await openWindow(browser, 'tried'), await openWindow(browser, 'tried')]
  const phone = await openWindow(newBrowser('phone'), 'tried')
  const thread = await begin(desk, other, phone)
  const [copy] = phone.state.threads
  const { update } = desk.live
  let tries = 0
  desk.live.update = async (...change) => {
    tries++
    // The other window is faster.
    if (tries === 1) await settle([desk, other, phone])
    if (tries !== 2) return update(...change)
    // And then the phone, of which this window hears only after it has seen its own attempt.
    desk.goOnline(false)
    const sent = update(...change)
    await say(phone, copy, 'phone')
    await settle([phone])
    await pause(50)
    desk.goOnline(true)
    return sent
  }
  await say(desk, thread, 'desk')
  await pause(400)
  if (tries < 2) await say(phone, copy, 'phone')
  await settle([desk, other, phone])
  expect(textsOf(thread)).toEqual(['first', 'desk', 'phone'])
  for (const window of [desk, other, phone]) await window.close()
})

test('the clock of the service may be set back', async () => {
  const [desk, phone] = [await openWindow(newBrowser('desk'), 'back'), await openWindow(newBrowser('phone'), 'back')]
  const thread = await begin(desk, phone)
  skew = -1000
  await say(desk, thread, 'more')
  await pause(200)
  skew = 0
  await settle([desk, phone])
  expect(phone.state.threads.map(textsOf)).toEqual([['first', 'more']])
  await desk.close()
  await phone.close()
})

test('records from before there were versions', async () => {
  const browser = newBrowser('desk')
  const [desk, phone] = [await openWindow(browser, 'old'), await openWindow(newBrowser('phone'), 'old')]
  const thread = await begin(desk, phone)
  await phone.close()
  await desk.close()
  // What an earlier build left in the cloud and on the device, and what the service makes of it once.
  const time = Date.now()
  await live.update({ [`users/old/threads/${thread.syncId}/sentTs`]: time, 'users/old/versions': null })
  for (const [key, value] of browser.disk)
    if (key.startsWith('pendrel-threads')) browser.disk.set(key, value.replace(/"sentTs":\d+/, `"sentTs":${time}`))
  await live.update({ [`users/old/versions/${thread.syncId}`]: time })
  const [again, fresh] = [await openWindow(browser, 'old'), await openWindow(newBrowser('fresh'), 'old')]
  await settle([again, fresh])
  expect(fresh.state.threads.map(textsOf)).toEqual([['first']])
  await say(fresh, fresh.state.threads[0], 'more')
  await settle([again, fresh])
  expect(again.state.threads.map(textsOf)).toEqual([['first', 'more']])
  await say(again, again.state.threads[0], 'last')
  await settle([again, fresh])
  await again.close()
  await fresh.close()
})

test('a thread whose number is taken stands on the device once, however often it is written meanwhile', async () => {
  const browser = newBrowser('desk')
  const [one, other] = [await openWindow(browser, 'number'), await openWindow(browser, 'number')]
  other.isDeaf = true
  const [first, second] = [one, other].map(window => {
    const thread = window.wholeThread({ id: 1000, title: 'thread', kind: 'cofre' })
    window.addThread(thread)
    return thread
  })
  await say(one, first, 'first')
  second.messages.push(other.newMessage({ role: 'user', content: 'second', ts: Date.now() }))
  await Promise.all([other.storeThreads([second]), other.storeThreads([second])])
  await pause(50)
  other.isDeaf = false
  await pause(50)
  const again = await openWindow(browser, 'number')
  for (const window of [one, other, again]) {
    expect(window.state.threads.map(textsOf).sort()).toEqual([['first'], ['second']])
    expect(new Set(window.state.threads.map(({ id }) => id)).size).toBe(2)
    await window.close()
  }
})

test('a deletion is carried out, whatever another window writes in that moment', async () => {
  const browser = newBrowser('desk')
  const [desk, phone] = [await openWindow(browser, 'moment'), await openWindow(newBrowser('phone'), 'moment')]
  await begin(desk, phone)
  const { disk } = browser
  disk.set = (key, value) => {
    disk.set = Map.prototype.set
    return disk.set(key, value.replace(/"copy":"\w+"/, '"copy":"another"'))
  }
  await remove(phone, phone.state.threads[0])
  await settle([desk, phone])
  await pause(200)
  expect(desk.state.threads).toEqual([])
  expect([...disk.keys()].filter(key => key.startsWith('pendrel-threads'))).toEqual([])
  await desk.close()
  await phone.close()
})

test('nothing outlives the erasing of the account, whatever another window has just written', async () => {
  const browser = newBrowser('desk')
  const [desk, phone] = [await openWindow(browser, 'erased'), await openWindow(newBrowser('phone'), 'erased')]
  await begin(desk, phone)
  const { disk } = browser
  for (const [key, value] of disk) disk.set(key, value.replace(/"copy":"\w+"/, '"copy":"another"'))
  await phone.sync.wipeCloud()
  await pause(300)
  for (const { state } of [desk, phone]) expect(state.threads).toEqual([])
  expect([...disk.keys()].filter(key => key.startsWith('pendrel-threads'))).toEqual([])
  await desk.close()
  await phone.close()
})

test('a window that hears late of a new name takes no thread twice', async () => {
  const browser = newBrowser('desk')
  const [desk, late] = [await openWindow(browser, 'name'), await openWindow(browser, 'name')]
  const phone = await openWindow(newBrowser('phone'), 'name')
  const thread = await begin(desk, late, phone)
  late.isDeaf = true
  thread.kind = 'cofre'
  await say(desk, thread, 'private')
  await say(phone, phone.state.threads[0], 'more')
  await settle([phone])
  thread.kind = 'sync'
  await desk.saveThread(thread)
  await settle([desk, phone])
  await pause(200)
  const again = await openWindow(browser, 'name')
  for (const { state } of [desk, late, again]) {
    expect(state.threads.map(textsOf).sort()).toEqual([
      ['first', 'more'],
      ['first', 'private'],
    ])
  }
  for (const window of [desk, late, phone, again]) await window.close()
})

test('a thread that another window has in an earlier version is taken in as the cloud has it', async () => {
  const browser = newBrowser('desk')
  const [desk, late] = [await openWindow(browser, 'fields'), await openWindow(browser, 'fields')]
  const phone = await openWindow(newBrowser('phone'), 'fields')
  late.isDeaf = true
  late.goOnline(false)
  await begin(phone, desk)
  desk.goOnline(false)
  // As when its folder was deleted: that is no change by a person, and has no later time.
  const [thread] = phone.state.threads
  thread.folder = 'other'
  await phone.storeThread(thread)
  phone.sync.threadChanged(thread)
  await settle([phone])
  await pause(100)
  late.goOnline(true)
  await settle([late, phone])
  late.isDeaf = false
  desk.goOnline(true)
  await settle([desk, late, phone])
  expect(desk.state.threads[0].folder).toBe('other')
  for (const window of [desk, late, phone]) await window.close()
})

test('a thread that was deleted in one window and made private in another hides no news of the other copy', async () => {
  const browser = newBrowser('desk')
  const [desk, other] = [await openWindow(browser, 'both'), await openWindow(browser, 'both')]
  const phone = await openWindow(newBrowser('phone'), 'both')
  const thread = await begin(desk, other, phone)
  for (const window of [desk, other]) window.goOnline(false)
  other.isDeaf = true
  await remove(desk, thread)
  await say(phone, phone.state.threads[0], 'more')
  await settle([phone])
  // Without it, the copy that comes back has another number here.
  await live.update({ [`users/both/threads/${thread.syncId}/bornId`]: null })
  desk.goOnline(true)
  await vi.waitFor(() => expect(desk.state.threads).toHaveLength(1))
  const [mine] = other.state.threads
  mine.kind = 'cofre'
  await say(other, mine, 'private')
  await other.close()
  await say(phone, phone.state.threads[0], 'later')
  await settle([phone])
  await pause(200)
  expect(desk.state.threads.map(textsOf).sort()).toEqual([
    ['first', 'more', 'later'],
    ['first', 'private'],
  ])
  await desk.close()
  await phone.close()
})
