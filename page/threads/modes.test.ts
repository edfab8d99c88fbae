import { beforeEach, expect, test } from 'vitest'
import { state } from '../kernel/state'
import { getImageRatioSize, restoreThreadMode, setImageRatio, setImageResolution } from './modes'
import { wholeThread } from './thread'

beforeEach(() => {
  state.threads = [wholeThread({ id: 1, imageRatio: '16:9', imageRes: '1920*1080' })]
  state.activeThreadId = 1
  restoreThreadMode()
})

test('the chosen size of a format is back after trying another format', () => {
  expect(getImageRatioSize()).toBe('1920*1080')
  setImageRatio('1:1')
  expect(getImageRatioSize()).toBe('1280*1280')
  setImageRatio('16:9')
  expect(getImageRatioSize()).toBe('1920*1080')
  setImageResolution('1696*960')
  expect(state.threads[0].imageRes).toBe('1696*960')
})

test('an unknown format gets the default size', () => {
  setImageRatio('7:3')
  expect(getImageRatioSize()).toBe('1280*1280')
})
