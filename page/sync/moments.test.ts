import { expect, test, vi } from 'vitest'
import { addMissingVersions } from '../../service/hosted/versions'
import type { Thread } from '../threads/thread'
import {
  addPrompt,
  delay,
  markStreaming,
  newBrowser,
  newFolder,
  newSyncedThread,
  openWindow,
  prepare,
  remove,
  removeFolder,
  type TestWindow,
  textsOf,
  untilSynced,
} from './kit'
import { cloud } from './kit-cloud'

/**
 * Forces rare races, with late messages between windows, a slow disk, or a service whose clock is set back. Each could make a
 * device lose a thread or a message for good, or keep one too many.
 */
prepare()

test('a thread that came back after a deletion and is deleted again at once is gone everywhere', async () => {
  const browser = newBrowser('desk')
  const [desk, phone] = [await openWindow(browser, 'again'), await openWindow(newBrowser('phone'), 'again')]
  const thread = await newSyncedThread(desk, phone)
  desk.goOnline(false)
  await remove(desk, thread)
  await addPrompt(phone, phone.state.threads[0], 'more')
  await untilSynced([phone])
  desk.goOnline(true)
  await vi.waitFor(() => expect(desk.state.threads).toHaveLength(1), { interval: 0 })
  browser.isDatabaseStuck = true
  const again = remove(desk, desk.state.threads[0])
  await delay(20)
  browser.isDatabaseStuck = false
  await again
  await untilSynced([desk, phone])
  expect(phone.state.threads).toEqual([])
  await desk.close()
  await phone.close()
})

test.each(['sync', 'cofre'] as const)(
  'a thread that was changed elsewhere comes back, whichever window carries out its deletion: %s',
  async kind => {
    const browser = newBrowser(`desk ${kind}`)
    const [one, other] = [await openWindow(browser, `vain-${kind}`), await openWindow(browser, `vain-${kind}`)]
    const phone = await openWindow(newBrowser(`phone ${kind}`), `vain-${kind}`)
    const thread = await newSyncedThread(one, other, phone)
    thread.kind = kind
    await one.saveThread(thread)
    await delay(200)
    // The first window deletes the thread offline and closes. The second one finds the phone's message before it hears of that.
    one.goOnline(false)
    other.goOnline(false)
    other.inbox.isPaused = true
    await remove(one, thread)
    await one.close()
    await addPrompt(phone, phone.state.threads[0], 'more')
    await untilSynced([phone])
    const { get } = other.live
    other.live.get = async (...place) => {
      const found = await get(...place)
      if (kind === 'sync' && !browser.isDatabaseStuck && other.inbox.isPaused) {
        browser.isDatabaseStuck = true
        other.inbox.isPaused = false
        void delay(30).then(() => (browser.isDatabaseStuck = false))
        await delay(10)
      }
      return found
    }
    other.goOnline(true)
    await delay(200)
    other.inbox.isPaused = false
    await delay(300)
    await untilSynced([other, phone])
    expect(other.state.threads.map(textsOf)).toEqual([['first', 'more']])
    await other.close()
    await phone.close()
  },
)

test('a window that was asleep does not mix up a thread with its former private copy', async () => {
  const browser = newBrowser('desk')
  const [asleep, desk] = [await openWindow(browser, 'asleep'), await openWindow(browser, 'asleep')]
  const phone = await openWindow(newBrowser('phone'), 'asleep')
  const thread = await newSyncedThread(desk, asleep, phone)
  asleep.inbox.isPaused = true
  asleep.goOnline(false)
  thread.kind = 'cofre'
  await addPrompt(desk, thread, 'private')
  const [copy] = phone.state.threads
  await addPrompt(phone, copy, 'more')
  await untilSynced([phone])
  await delay(100)
  // Synced again, it is a thread of its own.
  thread.kind = 'sync'
  await desk.saveThread(thread)
  await untilSynced([desk, phone])
  await addPrompt(phone, copy, 'later')
  await untilSynced([desk, phone])
  asleep.goOnline(true)
  await delay(200)
  asleep.inbox.isPaused = false
  await untilSynced([asleep, desk, phone])
  expect(phone.state.threads.map(textsOf)).toEqual([
    ['first', 'more', 'later'],
    ['first', 'private'],
  ])
  for (const window of [asleep, desk, phone]) await window.close()
})

test('a version that the cloud has refused is never taken for the one that it has', async () => {
  const browser = newBrowser('desk')
  const [desk, other] = [await openWindow(browser, 'tried'), await openWindow(browser, 'tried')]
  const phone = await openWindow(newBrowser('phone'), 'tried')
  const thread = await newSyncedThread(desk, other, phone)
  const [copy] = phone.state.threads
  const { update } = desk.live
  let tries = 0
  desk.live.update = async (...change) => {
    tries++
    // The other window is faster.
    if (tries === 1) await untilSynced([desk, other, phone])
    if (tries !== 2) return update(...change)
    // Then the phone is faster, and this window hears of that only after it has seen its own attempt.
    desk.goOnline(false)
    const sent = update(...change)
    await addPrompt(phone, copy, 'phone')
    await untilSynced([phone])
    await delay(50)
    desk.goOnline(true)
    return sent
  }
  await addPrompt(desk, thread, 'desk')
  await delay(400)
  if (tries < 2) await addPrompt(phone, copy, 'phone')
  await untilSynced([desk, other, phone])
  expect(textsOf(thread)).toEqual(['first', 'desk', 'phone'])
  for (const window of [desk, other, phone]) await window.close()
})

test('sync goes on after the clock of the service was set back', async () => {
  const [desk, phone] = [await openWindow(newBrowser('desk'), 'back'), await openWindow(newBrowser('phone'), 'back')]
  const thread = await newSyncedThread(desk, phone)
  cloud.skew = -1000
  await addPrompt(desk, thread, 'more')
  await delay(200)
  cloud.skew = 0
  await untilSynced([desk, phone])
  expect(phone.state.threads.map(textsOf)).toEqual([['first', 'more']])
  await desk.close()
  await phone.close()
})

test('threads from before there were versions are synced', async () => {
  const browser = newBrowser('desk')
  const [desk, phone] = [await openWindow(browser, 'old'), await openWindow(newBrowser('phone'), 'old')]
  const thread = await newSyncedThread(desk, phone)
  await phone.close()
  await desk.close()
  // What an older version left in the cloud and on the device.
  const time = Date.now()
  await cloud.live.update({ [`users/old/threads/${thread.syncId}/sentTs`]: time, 'users/old/versions': null })
  for (const [key, value] of browser.disk)
    if (key.startsWith('pendrel-threads')) browser.disk.set(key, value.replace(/"sentTs":\d+/, `"sentTs":${time}`))
  await addMissingVersions(cloud.live)
  const [again, fresh] = [await openWindow(browser, 'old'), await openWindow(newBrowser('fresh'), 'old')]
  await untilSynced([again, fresh])
  expect(fresh.state.threads.map(textsOf)).toEqual([['first']])
  await addPrompt(fresh, fresh.state.threads[0], 'more')
  await untilSynced([again, fresh])
  expect(again.state.threads.map(textsOf)).toEqual([['first', 'more']])
  await addPrompt(again, again.state.threads[0], 'last')
  await untilSynced([again, fresh])
  await again.close()
  await fresh.close()
})

test('a new thread whose id is taken is stored once, even if it is written twice at the same time', async () => {
  const browser = newBrowser('desk')
  const [one, other] = [await openWindow(browser, 'number'), await openWindow(browser, 'number')]
  other.inbox.isPaused = true
  const [first, second] = [one, other].map(window => {
    const thread = window.wholeThread({ id: 1000, title: 'thread', kind: 'cofre' })
    window.addThread(thread)
    return thread
  })
  await addPrompt(one, first, 'first')
  second.messages.push(other.newMessage({ role: 'user', content: 'second', ts: Date.now() }))
  await Promise.all([other.storeThreads([second]), other.storeThreads([second])])
  await delay(50)
  other.inbox.isPaused = false
  await delay(50)
  const again = await openWindow(browser, 'number')
  for (const window of [one, other, again]) {
    expect(window.state.threads.map(textsOf).sort()).toEqual([['first'], ['second']])
    expect(new Set(window.state.threads.map(({ id }) => id)).size).toBe(2)
    await window.close()
  }
})

test('a deletion is carried out even if another window writes the thread at the same time', async () => {
  const browser = newBrowser('desk')
  const [desk, phone] = [await openWindow(browser, 'moment'), await openWindow(newBrowser('phone'), 'moment')]
  await newSyncedThread(desk, phone)
  const { disk } = browser
  disk.set = (key, value) => {
    disk.set = Map.prototype.set
    return disk.set(key, value.replace(/"copy":"\w+"/, '"copy":"another"'))
  }
  await remove(phone, phone.state.threads[0])
  await untilSynced([desk, phone])
  await delay(200)
  expect(desk.state.threads).toEqual([])
  expect([...disk.keys()].filter(key => key.startsWith('pendrel-threads'))).toEqual([])
  await desk.close()
  await phone.close()
})

test('a thread stays deleted if another window has only changed its tags', async () => {
  const browser = newBrowser('desk')
  const [one, other] = [await openWindow(browser, 'unheard'), await openWindow(browser, 'unheard')]
  await newSyncedThread(one, other)
  one.inbox.isPaused = true
  const [thread] = other.state.threads
  thread.tags = ['viagem']
  await other.saveThread(thread)
  await remove(one, one.state.threads[0])
  one.inbox.isPaused = false
  await untilSynced([one, other])
  expect(one.state.threads).toEqual([])
  await one.close()
  await other.close()
})

test('a thread stays deleted if another window is just uploading a prompt that is being answered there', async () => {
  const browser = newBrowser('desk')
  const [one, other] = [await openWindow(browser, 'sending'), await openWindow(browser, 'sending')]
  const thread = await newSyncedThread(one, other)
  other.goOnline(false)
  const { update } = one.live
  one.live.update = async (...what) => {
    one.live.update = update
    await vi.waitFor(() => expect(textsOf(other.state.threads[0])).toContain('more'))
    one.inbox.isPaused = true
    await remove(other, other.state.threads[0])
    await update(...what)
    setTimeout(() => {
      one.inbox.isPaused = false
    }, 100)
  }
  const reply = markStreaming(one.newMessage({ role: 'ai', content: 'half', ts: Date.now() }))
  thread.messages.push(one.newMessage({ role: 'user', content: 'more', ts: Date.now() }), reply)
  await one.saveThread(thread)
  await vi.waitFor(() => expect(one.live.update).toBe(update))
  await delay(500)
  other.goOnline(true)
  await delay(500)
  delete reply.isStreaming
  await one.saveThread(thread)
  await untilSynced([one, other])
  expect(one.state.threads).toEqual([])
  await one.close()
  await other.close()
})

test('a tool call survives if the thread was deleted elsewhere just before, although the cloud had all until then', async () => {
  const browser = newBrowser('desk')
  const [one, other] = [await openWindow(browser, 'call'), await openWindow(browser, 'call')]
  const phone = await openWindow(newBrowser('phone'), 'call')
  const thread = await newSyncedThread(one, other, phone)
  // The other window uploads the prompt with the beginning of its answer.
  one.goOnline(false)
  const reply = markStreaming(one.newMessage({ role: 'ai', content: 'half', ts: Date.now() }))
  thread.messages.push(one.newMessage({ role: 'user', content: 'more', ts: Date.now() }), reply)
  await one.saveThread(thread)
  await vi.waitFor(() => expect(textsOf(phone.state.threads[0])).toEqual(['first', 'more', 'half']))
  await vi.waitFor(() => expect(thread.unsent).toBeUndefined())
  one.inbox.isPaused = true
  await remove(phone, phone.state.threads[0])
  await vi.waitFor(() => expect([...browser.disk.keys()].filter(key => key.startsWith('pendrel-threads'))).toEqual([]))
  const card = one.newMessage({ role: 'mcp', content: 'result', ts: Date.now() })
  one.insertBefore(thread, card, reply)
  expect(await one.storeMessages(thread, [card])).toBe(true)
  one.inbox.isPaused = false
  one.goOnline(true)
  await delay(200)
  delete reply.isStreaming
  reply.content = 'whole'
  await one.saveThread(thread)
  await untilSynced([one, other, phone])
  for (const { state } of [one, other, phone])
    expect(state.threads.map(textsOf)).toEqual([['first', 'more', 'result', 'whole']])
  for (const window of [one, other, phone]) await window.close()
})

test('a thread stays deleted if an answer has just begun in another window', async () => {
  const browser = newBrowser('desk')
  const [one, other] = [await openWindow(browser, 'begun'), await openWindow(browser, 'begun')]
  const thread = await newSyncedThread(one, other)
  one.inbox.isPaused = true
  await remove(other, other.state.threads[0])
  const reply = markStreaming(one.newMessage({ role: 'ai', content: 'half', ts: Date.now() }))
  thread.messages.push(reply)
  await one.storeThread(thread)
  one.inbox.isPaused = false
  await delay(500)
  delete reply.isStreaming
  await one.saveThread(thread)
  await untilSynced([one, other])
  expect(one.state.threads).toEqual([])
  await one.close()
  await other.close()
})

test('an erasure of the account removes all threads, even one that another window has just written', async () => {
  const browser = newBrowser('desk')
  const [desk, phone] = [await openWindow(browser, 'erased'), await openWindow(newBrowser('phone'), 'erased')]
  await newSyncedThread(desk, phone)
  const { disk } = browser
  for (const [key, value] of disk) disk.set(key, value.replace(/"copy":"\w+"/, '"copy":"another"'))
  await phone.sync.wipeCloud()
  await delay(300)
  for (const { state } of [desk, phone]) expect(state.threads).toEqual([])
  expect([...disk.keys()].filter(key => key.startsWith('pendrel-threads'))).toEqual([])
  await desk.close()
  await phone.close()
})

test('an edit that follows an erasure of the account survives, although another window removes its older copy', async () => {
  const browser = newBrowser('desk')
  const [one, late] = [await openWindow(browser, 'after'), await openWindow(browser, 'after')]
  const phone = await openWindow(newBrowser('phone'), 'after')
  const thread = await newSyncedThread(one, late, phone)
  for (const window of [one, late]) window.goOnline(false)
  await phone.sync.wipeCloud()
  late.inbox.isPaused = true
  thread.messages[0].content = 'edited'
  await one.saveThread(thread)
  late.goOnline(true)
  await delay(200)
  late.inbox.isPaused = false
  one.goOnline(true)
  await untilSynced([one, late, phone])
  for (const { state } of [one, late, phone]) expect(state.threads.map(textsOf)).toEqual([['edited']])
  for (const window of [one, late, phone]) await window.close()
})

test.each(['learns of it meanwhile', 'closes before it learns of it'])(
  'a removed thread leaves no file behind if another window clears up and %s',
  async how => {
    const browser = newBrowser('desk')
    const [one, late] = [await openWindow(browser, how), await openWindow(browser, how)]
    browser.files.add('picture')
    const attachments = [{ name: 'picture', type: '', fid: 'fid#1', storageId: 'picture' }]
    const thread = one.wholeThread({ id: one.newId(), title: 'thread', kind: 'cofre', attachments })
    one.addThread(thread)
    await addPrompt(one, thread, 'first')
    const other = await newSyncedThread(one, late)
    late.inbox.isPaused = true
    await remove(one, thread)
    await one.close()
    const forgetThread = vi.fn(async () => {
      if (how.startsWith('closes')) return
      late.inbox.isPaused = false
      await vi.waitFor(() => expect(late.threadById(thread.id)).toBeUndefined(), { interval: 1 })
    })
    late.services.knowledge = { forgetThread } as unknown as typeof late.services.knowledge
    await late.removeThreadFromDevice(late.threadById(other.id)!)
    await vi.waitFor(() => expect(forgetThread).toHaveBeenCalled())
    await delay(100)
    await late.close()
    const next = await openWindow(browser, how)
    await vi.waitFor(() => expect([...browser.files]).toEqual([]))
    await next.close()
  },
)

test('a window that learns late of a new `syncId` does not duplicate the thread', async () => {
  const browser = newBrowser('desk')
  const [desk, late] = [await openWindow(browser, 'name'), await openWindow(browser, 'name')]
  const phone = await openWindow(newBrowser('phone'), 'name')
  const thread = await newSyncedThread(desk, late, phone)
  late.inbox.isPaused = true
  thread.kind = 'cofre'
  await addPrompt(desk, thread, 'private')
  await addPrompt(phone, phone.state.threads[0], 'more')
  await untilSynced([phone])
  thread.kind = 'sync'
  await desk.saveThread(thread)
  await untilSynced([desk, phone])
  await delay(200)
  const again = await openWindow(browser, 'name')
  for (const { state } of [desk, late, again]) {
    expect(state.threads.map(textsOf).sort()).toEqual([
      ['first', 'more'],
      ['first', 'private'],
    ])
  }
  for (const window of [desk, late, phone, again]) await window.close()
})

test('a new version of a thread is merged even if another window has stored an earlier one', async () => {
  const browser = newBrowser('desk')
  const [desk, late] = [await openWindow(browser, 'fields'), await openWindow(browser, 'fields')]
  const phone = await openWindow(newBrowser('phone'), 'fields')
  late.inbox.isPaused = true
  late.goOnline(false)
  await newSyncedThread(phone, desk)
  desk.goOnline(false)
  // Unlike `saveThread`, `storeThread` doesn't set a later `updatedTs`.
  const [thread] = phone.state.threads
  thread.folder = 'other'
  await phone.storeThread(thread)
  phone.sync.sendSoon()
  await untilSynced([phone])
  await delay(100)
  late.goOnline(true)
  await untilSynced([late, phone])
  late.inbox.isPaused = false
  desk.goOnline(true)
  await untilSynced([desk, late, phone])
  expect(desk.state.threads[0].folder).toBe('other')
  for (const window of [desk, late, phone]) await window.close()
})

test('a thread that was deleted in one window and made private in another still syncs its other copy', async () => {
  const browser = newBrowser('desk')
  const [desk, other] = [await openWindow(browser, 'both'), await openWindow(browser, 'both')]
  const phone = await openWindow(newBrowser('phone'), 'both')
  const thread = await newSyncedThread(desk, other, phone)
  for (const window of [desk, other]) window.goOnline(false)
  other.inbox.isPaused = true
  await remove(desk, thread)
  await addPrompt(phone, phone.state.threads[0], 'more')
  await untilSynced([phone])
  // Without `bornId`, the copy that comes back gets another id here.
  await cloud.live.update({ [`users/both/threads/${thread.syncId}/bornId`]: null })
  desk.goOnline(true)
  await vi.waitFor(() => expect(desk.state.threads).toHaveLength(1))
  const [mine] = other.state.threads
  mine.kind = 'cofre'
  await addPrompt(other, mine, 'private')
  await other.close()
  await addPrompt(phone, phone.state.threads[0], 'later')
  await untilSynced([phone])
  await delay(200)
  expect(desk.state.threads.map(textsOf).sort()).toEqual([
    ['first', 'more', 'later'],
    ['first', 'private'],
  ])
  await desk.close()
  await phone.close()
})

test('changes of different fields in two windows at the same time are both kept', async () => {
  const browser = newBrowser('desk')
  const [one, other] = [await openWindow(browser, 'fields-two'), await openWindow(browser, 'fields-two')]
  const thread = await newSyncedThread(one, other)
  const [copy] = other.state.threads
  for (let round = 0; round < 5; round++) {
    thread.title = `title ${round}`
    copy.desc = `words ${round}`
    await Promise.all(
      round % 2 ? [one.saveThread(thread), other.saveThread(copy)] : [other.saveThread(copy), one.saveThread(thread)],
    )
    await untilSynced([one, other])
    expect(copy).toMatchObject({ title: `title ${round}`, desc: `words ${round}` })
  }
  await one.close()
  await other.close()
})

test('instructions and tags from three windows are combined, even if the confirmation of an upload was lost', async () => {
  const browser = newBrowser('desk')
  const [one, other] = [await openWindow(browser, 'said'), await openWindow(browser, 'said')]
  const phone = await openWindow(newBrowser('phone'), 'said')
  await newSyncedThread(one, other, phone)
  const write = (window: TestWindow, directive: string) => {
    const [thread] = window.state.threads
    thread.directive = directive
    thread.tags.push(directive)
    return window.saveThread(thread)
  }
  // The phone uploads its text before it has merged the others, and never gets the confirmation.
  const { get, update } = phone.live
  let sent = () => {}
  const isSent = new Promise<void>(done => (sent = done))
  phone.live.get = async (...place) => {
    phone.live.get = get
    await isSent
    return get(...place)
  }
  phone.live.update = async (...change) => {
    phone.live.update = update
    await update(...change)
    sent()
    throw new Error('The answer was lost')
  }
  await Promise.all([write(one, 'a'), write(other, 'b')])
  await untilSynced([one, other])
  await write(phone, 'c')
  await untilSynced([one, other, phone])
  expect(phone.state.threads[0].directive!.split('\n\n').sort()).toEqual(['a', 'b', 'c'])
  for (const { state } of [one, other, phone]) expect([...state.threads[0].tags].sort()).toEqual(['a', 'b', 'c'])
  // A text that was written over the combined one replaces it.
  await write(other, 'd')
  await untilSynced([one, other, phone])
  expect(phone.state.threads[0].directive).toBe('d')
  for (const window of [one, other, phone]) await window.close()
})

test('an edit that is not saved yet survives a change from another window', async () => {
  const browser = newBrowser('desk')
  const [one, other] = [await openWindow(browser, 'written'), await openWindow(browser, 'written')]
  const thread = await newSyncedThread(one, other)
  thread.messages[0].content = 'first, rewritten'
  one.markUnwritten(thread)
  await addPrompt(other, other.state.threads[0], 'more')
  await delay(200)
  expect(thread.messages[0].content).toBe('first, rewritten')
  await one.saveThread(thread)
  await untilSynced([one, other])
  expect(other.state.threads.map(textsOf)).toEqual([['first, rewritten', 'more']])
  await one.close()
  await other.close()
})

test('an answer that ends after signing out and in again is shown in full', async () => {
  const desk = await openWindow(newBrowser('desk'), 'logout')
  const thread = await newSyncedThread(desk)
  const reply = markStreaming(desk.newMessage({ role: 'ai', content: 'half', ts: Date.now() }))
  thread.messages.push(reply)
  await desk.storeThread(thread)
  await desk.signInAgain()
  await untilSynced([desk])
  expect(desk.state.threads.map(textsOf)).toEqual([['first', 'half']])
  delete reply.isStreaming
  reply.content = 'whole'
  await desk.saveThread(thread)
  await untilSynced([desk])
  expect(desk.state.threads.map(textsOf)).toEqual([['first', 'whole']])
  await desk.close()
})

test('signing out and in again while threads are being loaded loses nothing', async () => {
  const desk = await openWindow(newBrowser('desk'), 'hasty')
  await newSyncedThread(desk)
  await newFolder(desk, 'f_1')
  desk.browser.slowness = 50
  const first = desk.signInAgain()
  await vi.waitUntil(() => desk.state.folders.length, { interval: 1 })
  await desk.signInAgain()
  expect(desk.state.folders.map(({ id }) => id)).toContain('f_1')
  expect(desk.state.threads.map(textsOf)).toEqual([['first']])
  await first
  await desk.close()
})

test('a thread that comes back with a lower version after an erasure is merged and stays in sync', async () => {
  const [desk, phone] = [await openWindow(newBrowser('desk'), 'lower'), await openWindow(newBrowser('phone'), 'lower')]
  const thread = await newSyncedThread(desk, phone)
  const version = thread.sentTs! - 500
  const place = `users/lower/threads/${thread.syncId}`
  await cloud.live.update({
    [`${place}/title`]: 'back',
    [`${place}/sentTs`]: version,
    [`users/lower/versions/${thread.syncId}`]: version,
  })
  await vi.waitFor(() => expect(thread).toMatchObject({ title: 'back', sentTs: version }))
  await untilSynced([desk, phone])
  await Promise.all([addPrompt(desk, thread, 'desk'), addPrompt(phone, phone.state.threads[0], 'phone')])
  await untilSynced([desk, phone])
  expect(textsOf(thread).sort()).toEqual(['desk', 'first', 'phone'])
  await desk.close()
  await phone.close()
})

test('the latest changes survive when the cloud is restored from a backup', async () => {
  const desk = await openWindow(newBrowser('desk'), 'backup')
  const thread = await newSyncedThread(desk)
  const places = ['threads', 'versions'].map(part => `users/backup/${part}/${thread.syncId}`)
  const backup = await Promise.all(places.map(async place => [place, await cloud.live.get(place)]))
  thread.title = 'last'
  await desk.saveThread(thread)
  await untilSynced([desk])
  await cloud.live.update(Object.fromEntries(backup))
  await vi.waitFor(async () => expect(await cloud.live.get(`${places[0]}/title`)).toBe('last'))
  expect(thread.title).toBe('last')
  await desk.close()
})

test.each(['renamed', 'made private'])(
  'a thread that is %s while its upload waits for the connection stays so',
  async change => {
    const [desk, phone] = [await openWindow(newBrowser('desk'), change), await openWindow(newBrowser('phone'), change)]
    const thread = await newSyncedThread(desk, phone)
    const [copy] = phone.state.threads
    const { get } = desk.live
    let asked = 0
    let answer = () => {}
    const answered = new Promise<void>(done => (answer = done))
    desk.live.get = async (...place) => {
      asked++
      await answered
      return get(...place)
    }
    // The cloud's copy is read twice: for the download, and for the upload.
    await addPrompt(phone, copy, 'more')
    await vi.waitFor(() => expect(asked).toBe(1))
    thread.title = 'one'
    await addPrompt(desk, thread, 'desk')
    await vi.waitFor(() => expect(asked).toBe(2))
    if (change === 'renamed') thread.title = 'other'
    else thread.kind = 'cofre'
    await desk.saveThread(thread)
    await addPrompt(phone, copy, 'later')
    await untilSynced([phone])
    answer()
    await untilSynced([desk, phone])
    await delay(200)
    await untilSynced([desk, phone])
    expect([copy.title, textsOf(copy)]).toEqual(
      change === 'renamed' ? ['other', ['first', 'more', 'desk', 'later']] : ['thread', ['first', 'more', 'later']],
    )
    await desk.close()
    await phone.close()
  },
)

test('uploading a thread while it is being saved does not undo the changes of others', async () => {
  const listeners: (() => void)[] = []
  const addEventListener = (_: string, listener: () => void) => listeners.push(listener)
  vi.stubGlobal('document', { ...document, addEventListener })
  const browser = newBrowser('desk')
  const desk = await openWindow(browser, 'saved')
  const deskListeners = [...listeners]
  const phone = await openWindow(newBrowser('phone'), 'saved')
  const thread = await newSyncedThread(desk, phone)
  browser.isDatabaseStuck = true
  phone.state.threads[0].title = 'phone'
  await phone.saveThread(phone.state.threads[0])
  await untilSynced([phone])
  await delay(100)
  thread.desc = 'desk'
  void desk.saveThread(thread)
  desk.sync.sendSoon()
  // As when the page is hidden, which uploads at once.
  for (const listener of deskListeners) listener()
  await delay(200)
  browser.isDatabaseStuck = false
  await untilSynced([desk, phone])
  expect(thread).toMatchObject({ title: 'phone', desc: 'desk' })
  await desk.close()
  await phone.close()
})

test.each(['new', 'known'])('an upload whose confirmation was lost does not undo later changes: %s', async kind => {
  const [account, browser] = [`unheard-${kind}`, newBrowser('desk')]
  const [desk, phone] = [await openWindow(browser, account), await openWindow(newBrowser('phone'), account)]
  const known = kind === 'known' && (await newSyncedThread(desk, phone))
  const { update } = desk.live
  desk.live.update = async (...change) => {
    await update(...change)
    return new Promise(() => {})
  }
  const thread = known || desk.wholeThread({ id: desk.newId(), kind: 'sync' })
  if (!known) desk.addThread(thread)
  thread.title = 'one'
  await addPrompt(desk, thread, 'more')
  await vi.waitFor(() => expect(phone.state.threads).toMatchObject([{ title: 'one' }]))
  desk.goOnline(false)
  thread.title = 'other'
  await desk.saveThread(thread)
  // The phone's change has to be the later one, even if the clocks differ a little.
  await delay(100)
  await addPrompt(phone, phone.state.threads[0], 'last')
  await untilSynced([phone])
  await desk.close()
  const again = await openWindow(browser, account)
  await untilSynced([again, phone])
  expect(phone.state.threads).toMatchObject([{ title: 'other' }])
  expect(textsOf(phone.state.threads[0]).slice(-2)).toEqual(['more', 'last'])
  await again.close()
  await phone.close()
})

test('a thread that another window has uploaded is not duplicated while it is being edited here', async () => {
  const browser = newBrowser('desk')
  const [one, other] = [await openWindow(browser, 'once'), await openWindow(browser, 'once')]
  one.goOnline(false)
  other.goOnline(false)
  const thread = one.wholeThread({ id: one.newId(), title: 'thread', kind: 'sync' })
  one.addThread(thread)
  await addPrompt(one, thread, 'first')
  await other.signInAgain()
  other.inbox.isPaused = true
  const [copy] = other.state.threads
  one.goOnline(true)
  await untilSynced([one])
  copy.title = 'typed'
  other.markUnwritten(copy)
  other.goOnline(true)
  await delay(300)
  expect(other.state.threads).toHaveLength(1)
  other.inbox.isPaused = false
  await other.saveThread(copy)
  await untilSynced([one, other])
  expect(thread.title).toBe('typed')
  await one.close()
  await other.close()
})

test('all devices carry out an erasure even if one with a fast clock has erased the account before', async () => {
  const browser = newBrowser('desk')
  const [desk, phone] = [await openWindow(browser, 'fast'), await openWindow(newBrowser('phone'), 'fast')]
  phone.goOnline(false)
  browser.skew = 7_200_000
  await desk.sync.wipeCloud()
  const erasing = phone.sync.wipeCloud()
  phone.goOnline(true)
  await erasing
  const tablet = await openWindow(newBrowser('tablet'), 'fast')
  await newFolder(tablet, 'f_1')
  await untilSynced([desk, phone, tablet])
  expect(desk.state.folders.map(({ id }) => id)).toContain('f_1')
  for (const window of [desk, phone, tablet]) await window.close()
})

test('folder changes in two windows at the same time are all kept', async () => {
  const browser = newBrowser('desk')
  const [one, other] = [await openWindow(browser, 'projects'), await openWindow(browser, 'projects')]
  const changes = [newFolder(one, 'f_1'), newFolder(one, 'f_2'), newFolder(other, 'f_3'), removeFolder(other, 'lazer')]
  await changes[0]
  expect(one.state.folders.map(({ id }) => id)).toContain('f_2')
  await Promise.all(changes)
  await delay(100)
  await untilSynced([one, other])
  expect(one.state.folders.map(({ name }) => name).sort()).toEqual(['Pessoal', 'Trabalho', 'f_1', 'f_2', 'f_3'])
  await one.close()
  await other.close()
})

test('an old icon name in the cloud does not make two windows overwrite each other forever', async () => {
  const browser = newBrowser('desk')
  const one = await openWindow(browser, 'icons')
  const old = { name: 'old', icon: 'fa-gamepad', color: '', updatedTs: Date.now() }
  await one.live.update(one.live.ref(one.db, 'users/icons/folders/f_1'), old)
  const other = await openWindow(browser, 'icons')
  await untilSynced([one, other])
  await delay(300)
  const written = vi.spyOn(browser.disk, 'set')
  await delay(300)
  expect(written).not.toHaveBeenCalled()
  expect(other.state.folders.at(-1)).toMatchObject({ name: 'old', icon: 'gamepad-2' })
  await one.close()
  await other.close()
})

test('a thread stays here until its kind is chosen, and making it private deletes what older versions sent', async () => {
  const browser = newBrowser('desk')
  const [desk, other] = [await openWindow(browser, 'unchosen'), await openWindow(browser, 'unchosen')]
  const phone = await openWindow(newBrowser('phone'), 'unchosen')
  const windows = [desk, other, phone]
  const attachments = [{ name: 'segredo.txt', type: 'text/plain', fid: 'f1', content: 'segredo' }]
  const inCloud = async () => JSON.stringify(await cloud.live.get('users/unchosen/threads'))

  const thread = desk.wholeThread({ id: desk.newId(), title: 'Nova Thread', attachments })
  desk.addThread(thread)
  await desk.saveThread(thread)
  const chosen = desk.wholeThread({ id: desk.newId(), title: 'chosen', kind: 'sync' })
  desk.addThread(chosen)
  await addPrompt(desk, chosen, 'first')
  await vi.waitFor(() => expect(phone.state.threads).toHaveLength(1))
  expect(await inCloud()).not.toContain('segredo')
  desk.setThreadKind(thread, 'cofre')

  const sentTs = Date.now()
  const old = { title: 'old', sentTs, updatedTs: sentTs, attachments }
  // Neither window hears which id the other one gives the thread.
  for (const { inbox } of [desk, other]) inbox.isPaused = true
  await cloud.live.update({ 'users/unchosen/threads/vx_old': old, 'users/unchosen/versions/vx_old': sentTs })
  const named = ({ state }: TestWindow) => state.threads.find(({ title }) => title === 'old')
  await vi.waitFor(() => expect(windows.every(named)).toBe(true))
  expect(named(other)!.id).toBe(named(desk)!.id)
  for (const { inbox } of [desk, other]) inbox.isPaused = false
  desk.setThreadKind(named(desk)!, 'cofre')
  await vi.waitFor(async () => expect(await inCloud()).not.toContain('segredo'))
  await untilSynced(windows)
  expect(windows.map(one => named(one)?.kind)).toEqual(['cofre', 'cofre', undefined])

  // Once a prompt was sent, the other devices keep what they have.
  desk.setThreadKind(chosen, 'cofre')
  await addPrompt(desk, chosen, 'private')
  await untilSynced(windows)
  expect(phone.state.threads.map(textsOf)).toEqual([['first']])
  for (const window of windows) await window.close()
})

test.each(['new', 'known'])(
  'a deleted thread stays deleted on a device that missed the confirmation of its last upload: %s',
  async kind => {
    const account = `arrived-${kind}`
    const browser = newBrowser('phone')
    const [desk, phone] = [await openWindow(newBrowser('desk'), account), await openWindow(browser, account)]
    const known = kind === 'known' && (await newSyncedThread(phone, desk))
    const { update } = phone.live
    phone.live.update = async (...change) => {
      await update(...change)
      return new Promise(() => {})
    }
    const thread = known || phone.wholeThread({ id: phone.newId(), kind: 'sync' })
    if (!known) phone.addThread(thread)
    await addPrompt(phone, thread, 'last')
    await vi.waitFor(() => expect(desk.state.threads.flatMap(textsOf)).toContain('last'))
    await phone.close()
    await remove(desk, desk.state.threads[0])
    await untilSynced([desk])
    const again = await openWindow(browser, account)
    await untilSynced([desk, again])
    expect([desk, again].flatMap(({ state }) => state.threads)).toEqual([])
    await desk.close()
    await again.close()
  },
)

test('a device that can’t delete a thread’s knowledge tries again, but asks the service only once', async () => {
  const desk = await openWindow(newBrowser('desk'), 'knowledge')
  const requests: string[] = []
  let isBroken = true
  const forgetThread = async (_: Thread, { atService }: { atService: boolean }) => {
    requests.push(atService ? 'both' : 'device')
    if (isBroken) throw new Error('The database is closed')
  }
  desk.services.knowledge = { stopAnalyses: async () => {}, forgetThread } as never
  await remove(desk, await newSyncedThread(desk))
  await vi.waitFor(() => expect(requests).toContain('both'))
  // The next deletion tries again.
  isBroken = false
  await remove(desk, await newSyncedThread(desk))
  await vi.waitFor(() => expect(requests.filter(one => one === 'both')).toHaveLength(2))
  expect(requests).toContain('device')
  await desk.close()
})

test('a thread that comes back after a deletion has its files, even if the window was closed meanwhile', async () => {
  const browser = newBrowser('phone')
  const [desk, phone] = [await openWindow(newBrowser('desk'), 'files'), await openWindow(browser, 'files')]
  const attachFile = (thread: Thread, storageId: string) => {
    browser.files.add(storageId)
    thread.attachments.push({ name: storageId, type: '', fid: `fid#${storageId}`, storageId })
    return phone.saveThread(thread)
  }
  const [kept, gone] = [await newSyncedThread(phone, desk), await newSyncedThread(phone, desk)]
  // Both threads show one file, as a private branch and its origin may. Quotes have another form in the stored thread.
  await Promise.all([
    attachFile(kept, 'the "kept" one'),
    attachFile(gone, 'gone'),
    attachFile(gone, 'shared'),
    attachFile(kept, 'shared'),
  ])
  await untilSynced([desk, phone])
  phone.goOnline(false)
  await Promise.all([remove(phone, kept), remove(phone, gone)])
  // Longer than any window takes to hear of the deletion.
  await delay(1500)
  await addPrompt(desk, desk.state.threads.find(({ syncId }) => syncId === kept.syncId)!, 'more')
  await phone.close()
  const again = await openWindow(browser, 'files')
  await untilSynced([desk, again])
  await vi.waitFor(() => expect([...browser.files]).toEqual(['the "kept" one', 'shared']))
  // Nothing is left to clear up.
  await vi.waitFor(() => expect([...browser.disk.keys()].filter(key => key.startsWith('pendrel-remains'))).toEqual([]))
  expect(again.state.threads.map(textsOf)).toEqual([['first', 'more']])
  await desk.close()
  await again.close()
})

test.each(['offline', 'signed out', 'away for long'])(
  'the files of a deleted thread are kept until no other device can still write in it: %s',
  async where => {
    const [account, browser] = [`follows-${where}`, newBrowser('desk')]
    const [desk, phone] = [await openWindow(browser, account), await openWindow(newBrowser('phone'), account)]
    const thread = await newSyncedThread(desk, phone)
    browser.files.add('photo')
    thread.attachments.push({ name: 'photo', type: '', fid: 'fid#photo', storageId: 'photo' })
    await desk.saveThread(thread)
    await untilSynced([desk, phone])
    await delay(300)
    if (where === 'signed out') phone.sync.syncStop()
    await delay(100)
    phone.goOnline(false)
    if (where === 'away for long') {
      const devices = (await cloud.live.get(`users/${account}/devices`)) as object
      const away = Object.keys(devices).map(id => [`users/${account}/devices/${id}/lastSeen`, 1])
      await cloud.live.update(Object.fromEntries(away))
    }
    await remove(desk, thread)
    if (where === 'offline') {
      await delay(2000)
      expect([...browser.files]).toEqual(['photo'])
      phone.goOnline(true)
    }
    await vi.waitFor(() => expect([...browser.files]).toEqual([]), { timeout: 5000 })
    await desk.close()
    await phone.close()
  },
)
