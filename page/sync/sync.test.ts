import * as client from 'firebase/database'
import { expect, test, vi } from 'vitest'
import type { Thread } from '../threads/thread'
import {
  addPrompt,
  delay,
  markStreaming,
  newBrowser,
  newFolder,
  newSyncedThread,
  newThread,
  openWindow,
  prepare,
  remove,
  textsOf,
  untilSynced,
} from './kit'
import { cloud } from './kit-cloud'

prepare()

test('a new device gets the newest threads first, and each change sends one thread', async () => {
  const desk = await openWindow(newBrowser('desk'), 'many')
  for (let n = 0; n < 100; n++) {
    const thread = desk.wholeThread({ id: desk.newId(), title: `${n}` })
    thread.messages.push(desk.newMessage({ role: 'user', content: 'x'.repeat(500), ts: n }))
    desk.addThread(thread)
    await desk.saveThread(thread)
    if (n === 49) await untilSynced([desk])
  }
  await untilSynced([desk])
  // An old thread with a new message comes with the newest threads.
  await addPrompt(desk, desk.state.threads[3], 'again')
  await untilSynced([desk])
  const phone = await openWindow(newBrowser('phone'), 'many')
  expect(phone.state.threads.length).toBeLessThan(100)
  expect(phone.state.threads.filter(({ title }) => Number(title) < 50).map(({ title }) => title)).toEqual(['3'])
  await untilSynced([desk, phone])
  expect(Object.keys((await cloud.live.get('users/many/devices')) as object)).toHaveLength(2)

  const records = async () => (await cloud.live.get('users/many/threads')) as Record<string, Thread>
  const before = await records()
  // Only threads that the phone never had count as arriving, or its empty lists would flicker with each change elsewhere.
  const arriving = new Set<boolean>()
  phone.onRemoteChange(() => arriving.add(phone.sync.isArriving()))
  desk.state.threads[7].title = 'other'
  await desk.saveThread(desk.state.threads[7])
  await untilSynced([desk, phone])
  expect([...arriving]).toEqual([false])
  const after = await records()
  expect(Object.keys(after).filter(syncId => after[syncId].sentTs !== before[syncId].sentTs)).toHaveLength(1)

  // An empty thread is synced too, once its kind was chosen.
  const empty = desk.wholeThread({ id: desk.newId(), title: 'Nova Thread', kind: 'sync' })
  desk.addThread(empty)
  await desk.saveThread(empty)
  await untilSynced([desk, phone])
  await remove(desk, empty)
  await untilSynced([desk, phone])

  // The `syncId` of a deleted thread can't be used again.
  const [thread] = phone.state.threads
  await remove(phone, thread)
  await untilSynced([desk, phone])
  expect(desk.state.threads).toHaveLength(99)
  const late = client.set(client.ref(phone.db, `users/many/threads/${thread.syncId}`), { title: 'late' })
  await expect(late).rejects.toThrow(/permission/i)
  // An erasure that arrives late, after a broken connection, is refused.
  const held = client.update(client.ref(phone.db, 'users/many'), { wipedTs: Date.now() - 60_000, threads: null })
  await expect(held).rejects.toThrow(/permission/i)
  await desk.close()
  await phone.close()
})

/** THREADS=5000 measures with more. */
const MANY = Number(process.env.THREADS ?? 1000)

test(`with ${MANY} threads a start with nothing new reads only their versions, and an edit sends one thread`, async () => {
  const record = (n: number) => ({
    title: `${n}`,
    kind: 'sync',
    sentTs: Date.now(),
    updatedTs: Date.now(),
    bornId: n + 1,
  })
  const message = { mid: 'm', role: 'user', content: 'x'.repeat(2000) }
  const changes: Record<string, unknown> = {}
  for (let n = 0; n < MANY; n++) {
    const syncId = `vx_abcdef_${n.toString(36).padStart(8, '0')}_abcdefg`
    const thread = { ...record(n), messages: [message] }
    Object.assign(changes, { [`users/all/threads/${syncId}`]: thread, [`users/all/versions/${syncId}`]: thread.sentTs })
  }
  await cloud.live.update(changes)
  const browser = newBrowser('desk')
  browser.slowness = 0
  const first = await openWindow(browser, 'all')
  await vi.waitFor(() => expect(first.state.threads).toHaveLength(MANY), { interval: 100 })
  await delay(200)
  await first.close()

  cloud.sockets.clear()
  const desk = await openWindow(browser, 'all')
  await vi.waitFor(() => expect(desk.sync.isArriving()).toBe(false))
  const [socket] = cloud.sockets
  expect(socket.bytesWritten).toBeLessThan(MANY * 60)
  const before = socket.bytesRead
  const [thread] = desk.state.threads
  thread.title = 'other'
  await desk.saveThread(thread)
  await vi.waitFor(() => expect(thread.unsent).toBeUndefined())
  expect(socket.bytesRead - before).toBeLessThan(4000)
  await desk.close()
})

test('a thread that is too big stays on its device and does not hold up the others', async () => {
  const desk = await openWindow(newBrowser('desk'), 'big')
  const phone = await openWindow(newBrowser('phone'), 'big')
  for (const [title, size] of Object.entries({ big: 11_000_000, small: 10 })) {
    const thread = desk.wholeThread({ id: desk.newId(), title })
    thread.messages.push(desk.newMessage({ role: 'user', content: 'x'.repeat(size) }))
    desk.addThread(thread)
    await desk.saveThread(thread)
  }
  await vi.waitFor(() => expect(phone.state.threads.map(({ title }) => title)).toEqual(['small']))
  await vi.waitFor(() => expect(desk.told).toEqual([expect.stringContaining('"big" é grande demais')]))
  await desk.close()
  await phone.close()
})

test('a full account is reported once, and syncs again when there is room', async () => {
  const desk = await openWindow(newBrowser('desk'), 'full')
  const [first, second, third] = ['a', 'b', 'c'].map(title =>
    desk.wholeThread({ id: desk.newId(), title, kind: 'sync' }),
  )
  for (const thread of [first, second, third]) {
    desk.addThread(thread)
    await addPrompt(desk, thread, 'x'.repeat(12_000))
    if (thread === first) await untilSynced([desk])
  }
  await vi.waitFor(() => expect(desk.told).toEqual([expect.stringContaining('Sua conta está cheia')]))
  await remove(desk, second)
  await remove(desk, first)
  await untilSynced([desk])
  expect(Object.keys((await cloud.live.get('users/full/threads')) as object)).toEqual([third.syncId])
  expect(desk.told).toHaveLength(1)
  await desk.close()
})

test('a complete answer is never replaced by its first half when another window saves the thread', async () => {
  const browser = newBrowser('desk')
  const [desk, other] = [await openWindow(browser, 'answers'), await openWindow(browser, 'answers')]
  const thread = await newSyncedThread(desk, other)
  for (let round = 0; round < 20; round++) {
    const reply = markStreaming(desk.newMessage({ role: 'ai', content: 'half', ts: Date.now() }))
    thread.messages.push(reply)
    await desk.storeThread(thread)
    await vi.waitFor(() => expect(other.state.threads[0].messages).toHaveLength(thread.messages.length))
    void other.saveThread(other.state.threads[0])
    delete reply.isStreaming
    reply.content = 'whole'
    await desk.saveThread(thread)
  }
  await untilSynced([desk, other])
  expect(thread.messages.filter(({ content }) => content === 'whole')).toHaveLength(20)
  await desk.close()
  await other.close()
})

test('while an answer is being written, the complete messages are uploaded only once', async () => {
  const desk = await openWindow(newBrowser('desk'), 'once')
  const phone = await openWindow(newBrowser('phone'), 'once')
  const thread = await newSyncedThread(desk, phone)
  const [card, reply] = ['mcp', 'ai'].map(role =>
    markStreaming(desk.newMessage({ role, content: '…', ts: Date.now() })),
  )
  thread.messages.push(desk.newMessage({ role: 'user', content: 'more', ts: Date.now() }), card, reply)
  await desk.saveThread(thread)
  await vi.waitFor(() => expect(textsOf(phone.state.threads[0])).toEqual(['first', 'more']))
  await delay(200)
  const { sentTs } = thread
  await delay(500)
  expect(thread.sentTs).toBe(sentTs)
  // Nor does each step of an answer send the thread.
  delete card.isStreaming
  await desk.storeMessages(thread, [card])
  desk.sync.sendSoon()
  await delay(500)
  expect(thread.sentTs).toBe(sentTs)
  delete reply.isStreaming
  await desk.saveThread(thread)
  await untilSynced([desk, phone])
  expect(textsOf(phone.state.threads[0])).toHaveLength(4)
  await desk.close()
  await phone.close()
})

test('ratings stay in place while a reply is regenerated, and a device that only knows the old one cannot delete the thread', async () => {
  const desk = await openWindow(newBrowser('desk'), 'anew')
  const phone = await openWindow(newBrowser('phone'), 'anew')
  const thread = await newSyncedThread(desk, phone)
  thread.messages.push(desk.newMessage({ role: 'ai', content: 'old', ts: Date.now() }))
  await desk.saveThread(thread)
  await untilSynced([desk, phone])
  thread.messages.push(desk.newMessage({ role: 'user', content: 'more', ts: Date.now() }))
  thread.messages.push(desk.newMessage({ role: 'ai', content: 'last', ts: Date.now() }))
  const [, reply] = thread.messages
  markStreaming(reply)
  thread.ratings[3] = 5
  await desk.saveThread(thread)
  delete reply.isStreaming
  phone.goOnline(false)
  reply.content = 'new'
  await desk.saveThread(thread)
  await untilSynced([desk])
  expect(thread.messages[3]).toMatchObject({ content: 'last' })
  expect(thread.ratings).toEqual({ 3: 5 })
  // The phone knows the old answer only.
  const [known] = phone.state.threads
  await remove(phone, known)
  phone.goOnline(true)
  await untilSynced([desk, phone])
  expect(phone.state.threads[0]?.messages[1]).toMatchObject({ content: 'new' })
  await desk.close()
  await phone.close()
})

test('a device with a full disk gets everything once there is room', async () => {
  const desk = await openWindow(newBrowser('desk'), 'room')
  await Promise.all(Array.from({ length: 35 }, () => newThread(desk)))
  await untilSynced([desk])
  const browser = newBrowser('phone')
  browser.full = true
  const opening = openWindow(browser, 'room')
  await vi.waitFor(() => expect(console.error).toHaveBeenCalledWith('Storage save error:', expect.anything()))
  browser.full = false
  const phone = await opening
  await untilSynced([desk, phone])
  await phone.close()
  const again = await openWindow(browser, 'room')
  await untilSynced([desk, again])
  await desk.close()
  await again.close()
})

test('a device without room to note an erasure syncs again once there is some', async () => {
  const desk = await openWindow(newBrowser('desk'), 'erased')
  await desk.sync.wipeCloud()
  const browser = newBrowser('phone')
  browser.full = true
  const phone = await openWindow(browser, 'erased')
  browser.full = false
  await newSyncedThread(desk, phone)
  await desk.close()
  await phone.close()
})

test('damaged records neither stop the sync nor keep out what the cloud has', async () => {
  const browser = newBrowser('desk')
  const desk = await openWindow(browser, 'damaged')
  await newSyncedThread(desk)
  await newFolder(desk, 'home')
  await untilSynced([desk])
  await delay(100)
  await desk.close()
  const { disk } = browser
  disk.set('pendrel-sync:damaged', '{"wiped":1}')
  for (const [key, text] of disk) disk.set(key, text.slice(0, -1))
  const again = await openWindow(browser, 'damaged')
  await newFolder(again, 'work')
  await untilSynced([again])
  expect(again.state.threads.map(textsOf)).toEqual([['first']])
  expect(again.folderById('home')).toBeDefined()
  await again.close()
})
