import { expect, test, vi } from 'vitest'
import type { ChatMessage } from './message'

/** Another window's locks by name, each with a promise that resolves on release. As in a busy browser, getting one takes time. */
const held = new Map<string, Promise<void>>()
vi.mock('../kernel/markup', () => ({ redraw() {} }))
vi.stubGlobal('navigator', {
  locks: {
    query: async () => ({ held: [...held.keys()].map(name => ({ name })) }),
    async request(name: string, use: () => void) {
      await held.get(name)
      await new Promise(done => setTimeout(done, 400))
      return use()
    },
  },
})
const { isWrittenElsewhere, watchLock } = await import('./message-locks')

test('an interrupted message counts as written by another window only while that window holds its lock', async () => {
  vi.useFakeTimers()
  const failed = { mid: 'a' } as ChatMessage
  void watchLock(failed)
  await vi.advanceTimersByTimeAsync(300)
  expect(isWrittenElsewhere(failed)).toBe(false)

  const written = { mid: 'b' } as ChatMessage
  let end = () => {}
  held.set('velmora-message-b', new Promise(done => (end = done)))
  void watchLock(written)
  await vi.advanceTimersByTimeAsync(300)
  expect(isWrittenElsewhere(written)).toBe(true)
  end()
  await vi.advanceTimersByTimeAsync(1000)
  expect(isWrittenElsewhere(written)).toBe(false)
  vi.useRealTimers()
})
