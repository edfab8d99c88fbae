import { expect, test, vi } from 'vitest'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'
import {
  delay,
  markStreaming,
  newBrowser,
  newFolder,
  openWindow,
  prepare,
  remove,
  removeFolder,
  type TestWindow,
  untilSynced,
} from './kit'
import { cloud } from './kit-cloud'

/**
 * GAMES=20 STEPS=1500 SEED=7 node node_modules/vitest/vitest.mjs run --project unit page/sync/game plays more and longer games.
 * With the same seed, the windows do the same things in the same order, though not at the same moments.
 */
const GAMES = Number(process.env.GAMES ?? 1)
const STEPS = Number(process.env.STEPS ?? 300)
const SEED = Number(process.env.SEED ?? 1 + (Date.now() % 100_000))
const seeds = Array.from({ length: GAMES }, (_, game) => SEED + game)
/** How many steps are played between two checks. */
const ROUND = 150

/** How long the windows may take to agree, on a busy machine. */
const PATIENCE = { timeout: 300_000 }

let random = 0
const below = (most: number) => (random = (random * 48271) % 2147483647) % most
const oneOf = <T>(list: T[]): T | undefined => list[below(list.length)]

prepare()

const filesOf = ({ attachments }: Thread) => attachments.map(({ storageId }) => storageId!)

const play = async (seed: number) => {
  random = seed
  const account = `ana${seed}`
  const browsers = ['a', 'b', 'c'].map(newBrowser)
  // The first browser has three windows.
  const windows: TestWindow[] = []
  for (const browser of [browsers[0], browsers[0], ...browsers]) windows.push(await openWindow(browser, account))
  /** The messages that were reported as stored, with their times, and the messages and files that were deleted on purpose. */
  const seen = new Map<string, number>()
  const deleted = new Set<string>()
  const forget = (threads: Thread[]) => {
    for (const { mid } of threads.flatMap(({ messages }) => messages)) deleted.add(mid)
    for (const key of threads.flatMap(filesOf)) deleted.add(key)
  }
  /** The files whose threads were reported as stored, with their times. */
  const attached = new Map<string, number>()
  const windowsOf = (window: TestWindow) => windows.filter(({ browser }) => browser === window.browser)
  let step = 0

  const save = async (window: TestWindow, thread: Thread, ...shown: ChatMessage[]) => {
    if (await window.saveThread(thread)) for (const { mid } of shown) seen.set(mid, thread.updatedTs)
  }
  const write = (window: TestWindow, thread: Thread, fields: Partial<ChatMessage>) => {
    const message = window.newMessage({ role: 'ai', ts: Date.now() + window.browser.skew, ...fields })
    thread.messages.push(message)
    return message
  }
  const send = (window: TestWindow, thread: Thread) => {
    thread.activities.push({ summary: `prompt ${step}`, timestamp: '', messageIndex: thread.messages.length })
    const prompt = write(window, thread, { role: 'user', content: `prompt ${step}` })
    return save(window, thread, prompt, write(window, thread, { content: `reply ${step}` }))
  }
  const replies = new Map<TestWindow, [thread: Thread, reply: ChatMessage]>()
  /** Threads that were deleted in a window of the same browser while they were being answered. */
  const leaving = new Set<Thread>()
  const answer = async (window: TestWindow) => {
    const [thread, reply] = replies.get(window) ?? []
    if (!thread || !reply) return
    replies.delete(window)
    delete reply.isStreaming
    reply.content = `answer ${step}`
    await save(window, thread, reply)
  }

  const threadSteps: Record<string, (window: TestWindow, thread: Thread) => unknown> = {
    send,
    async ask(window, thread) {
      if (replies.has(window)) return
      await save(window, thread, write(window, thread, { role: 'user', content: `question ${step}` }))
      replies.set(window, [thread, markStreaming(write(window, thread, { content: 'half' }))])
      await window.storeThread(thread)
    },
    edit(window, thread) {
      const message = oneOf(thread.messages)
      if (message && !message.isStreaming) message.content += ` edited ${step}`
      return save(window, thread)
    },
    tool: (window, thread) =>
      save(window, thread, write(window, thread, { role: 'mcp', args: { 'a.b/c': [null, {}, []], 1: 'x' } })),
    async attach(window, thread) {
      const storageId = `${window.browser.name} ${step}`
      window.browser.files.add(storageId)
      thread.attachments.push({ name: storageId, type: '', fid: `fid#${step}`, storageId })
      if (await window.saveThread(thread)) attached.set(storageId, thread.updatedTs)
    },
    rename(window, thread) {
      thread.title = `title ${step}`
      return save(window, thread)
    },
    tag(window, thread) {
      thread.tags = below(2) ? [...thread.tags, `tag ${step}`] : thread.tags.slice(1)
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
    favourite(window, thread) {
      const messageIndex = below(thread.messages.length || 1)
      const others = thread.favorites.filter(one => one.messageIndex !== messageIndex)
      if (others.length === thread.favorites.length)
        others.push({ content: '', timestamp: `${step}`, messageIndex, kind: 'ai' })
      thread.favorites = others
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
      // The person has seen what the browser's other windows show, too.
      forget(windowsOf(window).flatMap(({ state }) => state.threads.filter(({ id }) => id === thread.id)))
      // The rest of a running answer is deleted too.
      for (const [{ browser }, [asked]] of replies)
        if (browser === window.browser && asked.id === thread.id) leaving.add(asked)
      return remove(window, thread)
    },
    vault(window, thread) {
      window.setThreadKind(thread, thread.kind === 'cofre' ? 'sync' : 'cofre')
      return save(window, thread)
    },
    file(window, thread) {
      thread.folder = oneOf(window.state.folders)?.id ?? null
      return save(window, thread)
    },
  }
  /** While a model answers, a tool's card is inserted before the answer, and then gets its result. */
  const call = async () => {
    const asked = oneOf([...replies])
    if (!asked) return
    const [window, [thread, reply]] = asked
    const card = window.newMessage({ role: 'mcp', tool: `tool ${step}`, ts: Date.now() + window.browser.skew })
    window.insertBefore(thread, card, reply)
    if ((await window.storeMessages(thread, [card])) && !leaving.has(thread)) seen.set(card.mid, thread.updatedTs)
    card.resultado = `result ${step}`
    await window.storeMessages(thread, [card, reply])
  }

  const windowSteps: Record<string, (window: TestWindow) => unknown> = {
    answer,
    call,
    begin(window) {
      const thread = window.wholeThread({ id: window.newId(), title: `thread ${step}`, kind: 'sync' })
      window.addThread(thread)
      return send(window, thread)
    },
    folder: window => newFolder(window, `f_${step}`),
    async removeFolder(window) {
      const { state } = window
      const removed = oneOf(state.folders)
      if (!removed) return
      await removeFolder(window, removed.id)
      for (const thread of state.threads.filter(({ folder }) => folder === removed.id)) {
        thread.folder = null
        await save(window, thread)
      }
    },
    connection: window => window.goOnline(!window.online),
    clock({ browser }) {
      browser.skew = (below(3) - 1) * 3_600_000
    },
    disk({ browser }) {
      browser.slowness = oneOf([1, 1, 1, 40])!
      browser.lateness = oneOf([0, 5, 50, 500])!
    },
    signInAgain: window => window.signInAgain(),
    async restart(window) {
      replies.delete(window)
      await window.close()
      windows[windows.indexOf(window)] = await openWindow(window.browser, account)
    },
  }
  /** What happens only once in many steps. */
  const rareSteps: Record<string, (window: TestWindow) => unknown> = {
    async service() {
      cloud.skew = -below(3) * 1000
      await cloud.restart()
      // Otherwise the clients would wait ever longer before they try again.
      for (const window of windows.filter(({ online }) => online)) [false, true].forEach(window.goOnline)
    },
    async erase(window) {
      const mine = windowsOf(window)
      if (!window.online || mine.some(one => replies.has(one))) return
      try {
        await window.sync.wipeCloud()
      } catch {
        // The person gets an error.
        return
      }
      forget(mine.flatMap(({ state }) => state.threads))
      await Promise.all(window.state.threads.map(window.removeThreadFromDevice))
    },
  }
  const often =
    'send send send send ask ask answer answer call call call call edit edit rename attach attach begin begin connection connection'.split(
      ' ',
    )
  const choices = [...Object.keys(threadSteps), ...Object.keys(windowSteps), ...often]

  const settle = async () => {
    for (const window of windows) {
      await answer(window)
      window.goOnline(true)
    }
    await untilSynced(windows, PATIENCE)
    // Messages between windows may still have been on their way.
    await delay(600)
    await untilSynced(windows, PATIENCE)
    const messages = windows.flatMap(({ state }) => state.threads).flatMap(thread => thread.messages)
    // A private copy may have been made while an answer was still arriving.
    const present = new Set(messages.filter(({ content }) => content !== 'half').map(({ mid }) => mid))
    const erased = (await cloud.live.get(`users/${account}/wipedTs`)) as number | null
    const lost = [...seen].filter(([mid, time]) => !present.has(mid) && !deleted.has(mid) && time > (erased ?? 0))
    expect(lost).toEqual([])
    // A browser keeps the files that were added there as long as a thread shows them, and no longer.
    const fileErrors = () =>
      browsers.flatMap(({ name, files }) => {
        const shown = windows.find(({ browser }) => browser.name === name)!.state.threads.flatMap(filesOf)
        const isLost = (key: string) =>
          key.startsWith(name) && attached.get(key)! > (erased ?? 0) && !deleted.has(key) && !files.has(key)
        const left = [...files].filter(key => attached.has(key) && !shown.includes(key))
        return [...shown.filter(isLost).map(key => `lost ${key}`), ...left.map(key => `left ${key}`)]
      })
    await vi.waitFor(() => expect(fileErrors()).toEqual([]), { interval: 100 })
  }

  for (step = 0; step < STEPS; step++) {
    const window = oneOf(windows)!
    const name = below(100) ? oneOf(choices)! : oneOf(Object.keys(rareSteps))!
    const thread = oneOf(window.state.threads)
    if (name in threadSteps) thread && (await threadSteps[name](window, thread))
    else await { ...windowSteps, ...rareSteps }[name](window)
    if (below(3) === 0) await delay(below(30))
    if (step % ROUND === ROUND - 1) await settle()
  }
  await settle()
  // A new device gets the same threads, and the cloud has no others.
  const fresh = await openWindow(newBrowser('new'), account)
  windows.push(fresh)
  const { threads = {} } = (await cloud.live.get(`users/${account}`)) as { threads?: object }
  const shown = () => fresh.state.threads.map(({ syncId }) => syncId).sort()
  await vi.waitFor(() => expect(shown()).toEqual(Object.keys(threads).sort()), { interval: 100, ...PATIENCE })
  await untilSynced(windows, PATIENCE)
  for (const window of windows) await window.close()
}

test.each(seeds)(`nothing is lost or left over in ${STEPS} random steps from seed %i`, play, 3_600_000)
