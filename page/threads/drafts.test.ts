import { expect, test, vi } from 'vitest'
import { changeDraft, draftOf, keepTyped, takeDraft } from './drafts'

test('a window in which nobody typed leaves the draft of another one', () => {
  const stored = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
  const typedElsewhere = () => stored.set('velmora-drafts', JSON.stringify({ 1: 'elsewhere' }))
  takeDraft(1)
  typedElsewhere()
  keepTyped(1, '')
  expect(draftOf(1).text).toBe('elsewhere')
  keepTyped(1, 'here')
  expect(draftOf(1).text).toBe('here')
  // Sent, and the same words typed once more.
  keepTyped(1, '')
  keepTyped(1, 'here')
  expect(draftOf(1).text).toBe('here')
  vi.unstubAllGlobals()
})

test('what a full device refuses to keep is there as long as the page', () => {
  vi.stubGlobal('localStorage', {
    getItem: () => null,
    setItem: () => {
      throw new Error('full')
    },
  })
  changeDraft(1, { text: 'one' })
  changeDraft(2, { text: 'two' })
  expect([takeDraft(1), takeDraft(2)]).toEqual(['one', 'two'])
  vi.unstubAllGlobals()
})
