import { expect, test, vi } from 'vitest'
import { draftOf, keepDraft, keepTyped, takeDraft } from './drafts'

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
  expect(draftOf(1)).toBe('elsewhere')
  keepTyped(1, 'here')
  expect(draftOf(1)).toBe('here')
  // Sent, and the same words typed once more.
  keepDraft(1, '')
  keepTyped(1, 'here')
  expect(draftOf(1)).toBe('here')
  vi.unstubAllGlobals()
})
