import { expect, test, vi } from 'vitest'
import { forgetLeft, keepLeft, readLeft } from './left'

test('whoever reloads a page that is still coming back is where they were, and elsewhere once they went there', () => {
  const kept = new Map<string, string>()
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
    removeItem: (key: string) => kept.delete(key),
  })
  const [code, grid] = [true, false].map(shown => ({ shown, pasta: '/loja' }))
  keepLeft(code)
  expect(readLeft()).toEqual(code)
  // The coding screen isn't there yet.
  keepLeft(grid)
  expect(readLeft()).toEqual(code)
  forgetLeft()
  keepLeft(grid)
  expect(readLeft()).toEqual(grid)
})
