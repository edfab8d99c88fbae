import type { TrajectoryStats } from '../../../common/coding'

const tenths = (n: number) => `${Math.round(n * 10) / 10}`

/** A duration, such as 999ms, 1.5s or 2m0s. */
export const hsFmtDur = (ms?: number | null) => {
  if (ms == null) return '—'
  if (ms < 1000) return `${Math.round(ms)}ms`
  const seconds = Math.round(ms / 1000)
  // Rounding to tenths of a second may make it a full minute.
  if (Math.round(ms / 100) < 600) return `${tenths(ms / 1000)}s`
  return `${Math.floor(seconds / 60)}m${seconds % 60}s`
}

/** A number of tokens: 999, 1.5k, 2M. */
export const hsFmtTok = (n = 0) =>
  n >= 1_000_000 ? `${tenths(n / 1_000_000)}M` : n >= 1000 ? `${tenths(n / 1000)}k` : `${n}`

/** The time and the tokens that a session has used, in one line. */
export const hsStats = ({ turnos, steps, llmMs, toolMs, ttftAvg, tokS, cachePct, inTok, outTok }: TrajectoryStats) =>
  [
    `${turnos} turns · ${steps} steps`,
    `LLM ${hsFmtDur(llmMs)} · Tool call ${hsFmtDur(toolMs)}`,
    `TTFT avg ${ttftAvg === null ? '—' : `${tenths(ttftAvg / 1000)}s`} · ${tokS} tok/s`,
    `Cache hit ${cachePct}%`,
    `In ${hsFmtTok(inTok)} tok · Out ${hsFmtTok(outTok)} tok`,
  ].join('  |  ')
