import { expect, test, vi } from 'vitest'
import { changeDraft, draftOf, openDraft, saveTypedText } from './drafts'

const database = vi.hoisted(() => new Map<string, string>())
vi.mock('../kernel/storage', () => ({
  storage: {
    get: async (key: string) => (database.has(key) ? { key, value: database.get(key) } : null),
    set: async (key: string, value: string) => database.set(key, value),
  },
}))

test('a window in which nobody typed does not overwrite the draft of another window', () => {
  const stored = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
  const typedElsewhere = () => stored.set('velmora-drafts', JSON.stringify({ 1: 'elsewhere' }))
  openDraft(1)
  typedElsewhere()
  saveTypedText(1, '')
  expect(draftOf(1).text).toBe('elsewhere')
  saveTypedText(1, 'here')
  expect(draftOf(1).text).toBe('here')
  // The prompt was sent, and the same text is typed again.
  saveTypedText(1, '')
  saveTypedText(1, 'here')
  expect(draftOf(1).text).toBe('here')
  vi.unstubAllGlobals()
})

test('an older version in another window can read and change the text of a draft without losing its files', () => {
  const stored = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
  changeDraft(1, { text: 'here', files: ['a'] })
  const all = JSON.parse(stored.get('velmora-drafts')!)
  expect(all[1]).toBe('here')
  stored.set('velmora-drafts', JSON.stringify({ ...all, 1: 'there' }))
  expect(draftOf(1)).toEqual({ text: 'there', files: ['a'] })
  changeDraft(1, { text: '', files: [] })
  expect(stored.get('velmora-drafts')).toBe('{}')
  vi.unstubAllGlobals()
})

test('drafts are kept even if local storage has no room for them', () => {
  vi.stubGlobal('localStorage', {
    getItem: () => null,
    setItem: () => {
      throw new Error('full')
    },
  })
  changeDraft(1, { text: 'one' })
  changeDraft(2, { text: 'two' })
  expect([openDraft(1), openDraft(2)]).toEqual(['one', 'two'])
  vi.unstubAllGlobals()
})

test('drafts survive when the browser is killed before local storage reaches the disk', async () => {
  let stored = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
  const start = async () => {
    vi.resetModules()
    const drafts = await import('./drafts')
    await drafts.restoreDrafts()
    return drafts
  }
  const { changeDraft } = await start()
  changeDraft(1, { text: 'sent later' })
  changeDraft(2, { text: 'half' })
  const onDisk = new Map(stored)
  changeDraft(1, { text: '' })
  changeDraft(2, { text: 'half a question' })
  stored = onDisk
  const again = await start()
  expect([again.draftOf(1).text, again.draftOf(2).text]).toEqual(['', 'half a question'])
  again.changeDraft(2, { text: 'a question' })
  expect((await start()).draftOf(2).text).toBe('a question')
  stored.set('velmora-drafts', '{"2":"a que')
  expect((await start()).draftOf(2).text).toBe('a question')
  vi.unstubAllGlobals()
})
