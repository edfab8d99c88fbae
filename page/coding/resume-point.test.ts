import { expect, test, vi } from 'vitest'
import { forgetResumePoint, readResumePoint, saveResumePoint } from './resume-point'

test('a reload that interrupts another one keeps the screen noted by the first, and later ones note the current screen', () => {
  const kept = new Map<string, string>()
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
    removeItem: (key: string) => kept.delete(key),
  })
  const [code, grid] = [true, false].map(shown => ({ shown, pasta: '/loja' }))
  saveResumePoint(code)
  expect(readResumePoint()).toEqual(code)
  // The page is left again before the coding screen is back.
  saveResumePoint(grid)
  expect(readResumePoint()).toEqual(code)
  forgetResumePoint()
  saveResumePoint(grid)
  expect(readResumePoint()).toEqual(grid)
})
