import { expect, test, vi } from 'vitest'
import { dateText, wholeThread } from '../threads/thread'

vi.mock('../kernel/announce')
vi.mock('./extract', () => ({ readFileContent: vi.fn() }))
const { readInTurn } = await import('./reading')

test('a file without stored bytes counts as lost only after another window has had a minute to store it', async () => {
  vi.stubGlobal('navigator', {})
  vi.stubGlobal('document', { hidden: true })
  vi.useFakeTimers()
  const file = { fid: 'a', name: 'a.txt', type: 'text/plain', date: dateText(), extracting: true, storageId: null }
  const thread = wholeThread({ id: 1, attachments: [file] } as object)
  await readInTurn(thread, 'a')
  expect(thread.attachments[0].extracting).toBe(true)
  await vi.advanceTimersByTimeAsync(61_000)
  expect(thread.attachments[0]).toMatchObject({ extracting: false, extractError: expect.any(String) })
  vi.useRealTimers()
})
