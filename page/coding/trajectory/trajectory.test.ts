import { expect, test } from 'vitest'
import type { TrajectoryEntry } from '../../../common/coding'
import { hsFmtDur, hsFmtTok, hsStats } from './numbers'
import { hsTrajIntervalos } from './timeline'

test.each([
  [null, '—'],
  [0, '0ms'],
  [999, '999ms'],
  [1049, '1s'],
  [1050, '1.1s'],
  [12_340, '12.3s'],
  [59_960, '1m0s'],
  [61_400, '1m1s'],
  [119_600, '2m0s'],
])('%s ms read as %s', (ms, text) => expect(hsFmtDur(ms)).toBe(text))

test.each([
  [undefined, '0'],
  [999, '999'],
  [1500, '1.5k'],
  [2_000_000, '2M'],
])('%s tokens read as %s', (n, text) => expect(hsFmtTok(n)).toBe(text))

test('the numbers of a session stand in one line', () => {
  const numbers = { turnos: 3, steps: 14, llmMs: 48_200, toolMs: 12_100, tokS: 74, cachePct: 81 }
  expect(hsStats({ ...numbers, ttftAvg: 1234, inTok: 61_400, outTok: 900 })).toBe(
    '3 turns · 14 steps  |  LLM 48.2s · Tool call 12.1s  |  TTFT avg 1.2s · 74 tok/s  |  Cache hit 81%  |  In 61.4k tok · Out 900 tok',
  )
})

test('a time line reaches from the first step to the last', () => {
  const place = { turno: 1, n: 1 }
  const input: TrajectoryEntry = { ...place, tipo: 'input', ts: 100, texto: '' }
  const call: TrajectoryEntry = { ...place, tipo: 'modelo', inicio: 101, fim: 180, ttft: null, in: 0, out: 0, cache: 0 }
  const answer: TrajectoryEntry = { ...place, tipo: 'assistant', ts: 200, texto: '' }
  expect(hsTrajIntervalos([])).toBe(null)
  expect(hsTrajIntervalos([input])).toEqual([100, 101])
  expect(hsTrajIntervalos([answer])).toEqual([200, 201])
  expect(hsTrajIntervalos([call, answer, input])).toEqual([100, 200])
})
