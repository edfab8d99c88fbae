import { expect, test, vi } from 'vitest'
import { report } from './log'

test('a fault that happens again and again is logged once a minute', () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  const lines = vi.spyOn(console, 'error').mockImplementation(() => {})
  const read = (text: string) => {
    try {
      JSON.parse(text)
    } catch (error) {
      report('Reading', error)
    }
  }
  for (let time = 0; time < 100; time++) read(`{"guess ${time}`)
  expect(lines).toHaveBeenCalledTimes(1)
  report('Reading', new Error('another fault'))
  expect(lines).toHaveBeenCalledTimes(2)
  vi.advanceTimersByTime(60_000)
  read('{')
  expect(lines).toHaveBeenCalledTimes(3)
  vi.useRealTimers()
})
