import { deleteApp, initializeApp, setLogLevel } from 'firebase/app'
import * as client from 'firebase/database'
import { afterAll, beforeAll, expect, vi } from 'vitest'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'
import { cloud, startCloud } from './kit-cloud'

const { BroadcastChannel, setTimeout: wait } = globalThis

export const delay = (time: number) => new Promise(done => wait(done, time))

/** Starts the cloud for the tests of a file, and gives the page's modules what they need of a browser. */
export const prepare = () => {
  let stop: () => Promise<void>
  beforeAll(async () => {
    stop = await startCloud()
    // The sync's own waits are shorter here; those of the vendor's client stay.
    const shorter: Record<number, number> = { 1500: 30, 2500: 50, 10000: 200, 60000: 300 }
    vi.stubGlobal('setTimeout', (then: () => void, time = 0, ...rest: []) => wait(then, shorter[time] ?? time, ...rest))
    vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} })
    vi.spyOn(console, 'error').mockImplementation(() => {})
    vi.stubGlobal('navigator', { userAgent: 'test' })
    vi.stubGlobal('addEventListener', () => {})
    vi.stubGlobal('document', { hidden: true, addEventListener() {}, documentElement: {}, querySelector: () => null })
    // Broken connections and full disks are part of the tests.
    setLogLevel('silent')
  })
  afterAll(async () => {
    await stop()
    vi.unstubAllGlobals()
  })
}

/** A browser: its windows share one disk. */
export interface Browser {
  name: string
  disk: Map<string, string>
  localStorage: Map<string, string>
  /** The keys of the files that it keeps. */
  files: Set<string>
  /** The database does one thing after the other, each within `slowness` ms. */
  queue: Promise<unknown>
  slowness: number
  /** A message between windows is delayed by up to this many ms. */
  lateness: number
  /** The database doesn't answer for now. */
  isDatabaseStuck: boolean
  /** The disk is full. */
  full: boolean
  /** How far the clock is off, in ms. */
  skew: number
}

export const newBrowser = (name: string): Browser => ({
  name,
  disk: new Map(),
  localStorage: new Map(),
  files: new Set(),
  queue: Promise.resolve(),
  slowness: 1,
  lateness: 0,
  isDatabaseStuck: false,
  full: false,
  skew: 0,
})

/** The browser's database, for one window. Once the window is closed, nothing that it had begun is carried out. */
const storageOf = (browser: Browser, isClosed: () => boolean) => {
  const { disk } = browser
  const enqueue = <T>(work: () => T): Promise<T> =>
    new Promise((done, fail) => {
      browser.queue = browser.queue.then(async () => {
        do await delay(Math.random() * browser.slowness)
        while (browser.isDatabaseStuck)
        try {
          if (!isClosed()) done(work())
        } catch (error) {
          fail(error)
        }
      })
    })
  const all = (prefix: string) =>
    enqueue(() => {
      const found = [...disk].filter(([key]) => key.startsWith(prefix))
      return found.map(([key, value]) => ({ key, value })).sort((a, b) => (a.key < b.key ? -1 : 1))
    })
  const checkSpace = (isMore: boolean) => {
    if (browser.full && isMore) throw new Error('The disk is full')
  }
  return {
    set: (key: string, value: string) =>
      enqueue(() => {
        checkSpace(true)
        disk.set(key, value)
      }),
    get: (key: string) => enqueue(() => (disk.has(key) ? { key, value: disk.get(key)! } : null)),
    read: (keys: string[]) => enqueue(() => keys.map(key => disk.get(key))),
    delete: (key: string) => enqueue(() => void disk.delete(key)),
    all,
    async *parts(prefix: string) {
      yield await all(prefix)
    },
    change: (keys: string[], change: (before: (string | undefined)[]) => (string | null | undefined)[]) =>
      enqueue(() => {
        const values = change(keys.map(key => disk.get(key)))
        checkSpace(values.some(value => typeof value === 'string'))
        for (const [at, value] of values.entries()) {
          if (value === null) disk.delete(keys[at])
          else if (value !== undefined) disk.set(keys[at], value)
        }
      }),
  }
}

let apps = 0

/** One window with the page's own modules, loaded anew, against the live database. */
export const openWindow = async (browser: Browser, uid: string) => {
  await cloud.live.update({ [`roles/${uid}`]: 'domestic' })
  const app = initializeApp({ databaseURL: 'http://localhost?ns=test' }, `window${apps++}`)
  const db = client.getDatabase(app)
  client.connectDatabaseEmulator(db, '127.0.0.1', cloud.port, { mockUserToken: uid })
  // Waits for the connection, or the page would start offline, which only a few tests want.
  await new Promise<void>(done => {
    client.onValue(client.ref(db, '.info/connected'), connected => void (connected.val() && done()))
  })
  let closed = false
  const clock = { offset: 0, least: 0 }
  const told: string[] = []
  const inbox = { isPaused: false }
  const channels: BroadcastChannel[] = []
  globalThis.BroadcastChannel = class extends BroadcastChannel {
    constructor() {
      super(browser.name)
      channels.push(this)
    }
    postMessage(news: unknown) {
      if (!closed) super.postMessage(news)
    }
    set onmessage(callback: (event: MessageEvent) => void) {
      let before = Promise.resolve()
      super.onmessage = event => {
        const late = delay(Math.random() * browser.lateness)
        before = before.then(async () => {
          await late
          while (inbox.isPaused) await delay(1)
          if (!closed) callback(event as MessageEvent)
        })
      }
    }
  }
  const offsetOf = (ref: client.Query) => /serverTimeOffset/.test(String(ref))
  const onValue = (ref: client.Query, then: (snapshot: { val(): number }) => void, ...rest: []) =>
    offsetOf(ref)
      ? client.onValue(ref, snapshot => then({ val: () => snapshot.val() - browser.skew || 1 }))
      : client.onValue(ref, then, ...rest)

  vi.resetModules()
  const fileStorage = {
    load: async (key: string) => (browser.files.has(key) ? { id: key } : null),
    delete: async (key: string) => void (closed || browser.files.delete(key)),
  }
  vi.doMock('../kernel/storage', () => ({ storage: storageOf(browser, () => closed) }))
  vi.doMock('../kernel/files', () => ({ fileStorage }))
  vi.doMock('../kernel/local-storage', async original => ({
    ...(await original<object>()),
    readLocal: (key: string) => browser.localStorage.get(key) ?? null,
    writeLocal: (key: string, value: string) => !!browser.localStorage.set(key, value),
  }))
  vi.doMock('../kernel/toast', () => ({ coopToast: (text: string) => void told.push(text) }))
  vi.doMock('../kernel/markup', () => ({ redraw() {} }))
  const now = () => Math.max(Date.now() + browser.skew + clock.offset, clock.least)
  vi.doMock('../kernel/clock', () => ({ clock, now }))
  const live = { ...client, onValue }
  vi.doMock('../account/firebase', () => ({ initFirebase: async () => ({ db, live }) }))
  const { state, clearAccountState } = await import('../kernel/state')
  const { services } = await import('../kernel/services')
  const store = await import('../threads/store')
  const records = await import('../threads/records')
  const indexes = await import('../threads/message-indexes')
  const folders = await import('../threads/folder')
  const { loadData } = await import('../threads/load')
  const threads = await import('../threads/thread')
  const messages = await import('../threads/message')
  const { setThreadKind } = await import('../threads/kind')
  const { deleteFromCloud } = await import('../threads/leftovers')
  await import('./sync')

  const signIn = async () => {
    state.currentUser = { userId: uid } as typeof state.currentUser
    await loadData()
    await services.sync!.syncInit()
  }
  const window = {
    browser,
    now,
    db,
    live: live as unknown as typeof client,
    told,
    state,
    services,
    sync: services.sync!,
    ...store,
    ...records,
    ...indexes,
    ...folders,
    ...threads,
    ...messages,
    setThreadKind,
    deleteFromCloud,
    /** While it is paused, messages from other windows of this browser have to wait. */
    inbox,
    online: true,
    goOnline(online: boolean) {
      window.online = online
      if (online) client.goOnline(db)
      else client.goOffline(db)
    },
    /** Signs out and in again, whatever is running. */
    signInAgain() {
      services.sync!.syncStop()
      clearAccountState()
      return signIn()
    },
    /** Closes the window without any event, as when the power fails. */
    async close() {
      closed = true
      for (const channel of channels) channel.close()
      window.sync.syncStop()
      client.goOffline(db)
      await deleteApp(app)
    },
  }
  await signIn()
  return window
}
export type TestWindow = Awaited<ReturnType<typeof openWindow>>

const isLocalOnly = ({ kind, unsent }: Thread) => kind === 'cofre' || !!unsent?.apart

const plain = <T>(value: T): T => JSON.parse(JSON.stringify(value))

/** The threads that a window shows, and those that its browser has stored, by id. */
const shownAndStored = ({ browser: { disk }, state, parseStoredThread, stepsKey }: TestWindow) => {
  const prefix = `pendrel-threads:${state.currentUser!.userId}/`
  const keys = [...disk.keys()].filter(key => key.startsWith(prefix))
  const records = keys.map(key => parseStoredThread(key, disk.get(key), disk.get(stepsKey(key)))!.record)
  const byId = (threads: Thread[]) => Object.fromEntries(threads.map(thread => [thread.id, thread]))
  return [byId(plain(state.threads)), byId(plain(records))]
}

/** Fails unless all windows show the same, and everything is stored and synced. */
const expectSynced = (windows: TestWindow[]) => {
  for (const window of windows) {
    const [shown, stored] = shownAndStored(window)
    expect(shown, window.browser.name).toEqual(stored)
    expect(Object.keys(shown)).toHaveLength(window.state.threads.length)
    // No deletion is waiting.
    expect([...window.browser.disk.keys()].filter(key => key.startsWith('pendrel-deletions:'))).toEqual([])
  }
  const synced = windows.map(({ state }) => state.threads.filter(thread => !isLocalOnly(thread)))
  for (const threads of synced) {
    expect(threads.filter(({ unsent, syncId }) => unsent || !syncId)).toEqual([])
    const syncIds = threads.map(({ syncId }) => syncId)
    expect(syncIds).toHaveLength(new Set(syncIds).size)
  }
  // A thread that is private in one window may differ in the others.
  const apart = new Set(windows.flatMap(({ state }) => state.threads.filter(isLocalOnly).map(({ syncId }) => syncId)))
  const contents = synced.map((threads, at) => {
    const common = threads
      .filter(({ syncId }) => !apart.has(syncId))
      .map(({ id, syncId, ...fields }) => [syncId, fields])
    const folders = windows[at].state.folders.map(folder => [folder.id, folder])
    return plain({ ...Object.fromEntries(common), ...Object.fromEntries(folders) })
  })
  for (const other of contents) expect(other).toEqual(contents[0])
}

export const untilSynced = (windows: TestWindow[], more = {}) =>
  vi.waitFor(() => expectSynced(windows), { interval: 100, ...more })

export const addPrompt = (window: TestWindow, thread: Thread, content: string) => {
  thread.messages.push(window.newMessage({ role: 'user', content, ts: Date.now() }))
  return window.saveThread(thread)
}

/** Creates a thread with a first message. */
export const newThread = async (window: TestWindow) => {
  const thread = window.wholeThread({ id: window.newId(), title: 'thread', kind: 'sync' })
  window.addThread(thread)
  await addPrompt(window, thread, 'first')
  return thread
}

/** Creates a thread, and waits until all of these windows have it. */
export const newSyncedThread = async (window: TestWindow, ...others: TestWindow[]) => {
  const thread = await newThread(window)
  await untilSynced([window, ...others])
  // Lets the work that follows a sync finish.
  await delay(100)
  return thread
}

export const remove = (window: TestWindow, thread: Thread) =>
  Promise.all([window.deleteFromCloud(thread), window.removeThreadFromDevice(thread)])

/** Marks a message as being written, as the page does. This mark is never stored. */
export const markStreaming = (message: ChatMessage) =>
  Object.defineProperty(message, 'isStreaming', { value: true, configurable: true })

export const textsOf = (thread: Thread) => thread.messages.map(({ content }) => content)

export const newFolder = (window: TestWindow, id: string) =>
  window.changeFolders(folders =>
    folders.some(folder => folder.id === id)
      ? folders
      : [...folders, { id, name: id, icon: 'folder', color: '', updatedTs: window.now() }],
  )

export const removeFolder = (window: TestWindow, id: string) =>
  Promise.all([
    window.sync.removeFolderFromSync(id),
    window.changeFolders(folders => folders.filter(folder => folder.id !== id)),
  ])
