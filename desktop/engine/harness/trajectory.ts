import type { TrajectoryEntry, TrajectoryStep } from '../../../common/coding'

const MAX_ENTRIES = 2000

/** The latest steps of a session. The oldest are dropped, and the numbers go on. */
export const newTrajectory = () => {
  const entries: TrajectoryEntry[] = []
  let n = 0
  return {
    entries,
    add(turno: number, step: TrajectoryStep) {
      entries.push({ ...step, turno, n: ++n })
      if (entries.length > MAX_ENTRIES) entries.shift()
    },
  }
}

const sum = (numbers: number[]) => numbers.reduce((all, one) => all + one, 0)

export const statsOf = (entries: TrajectoryEntry[]) => {
  const calls = entries.filter(entry => entry.tipo === 'modelo')
  const tools = entries.filter(entry => entry.tipo === 'tool')
  const waits = calls.flatMap(({ ttft }) => (ttft === null ? [] : [ttft]))
  const llmMs = sum(calls.map(({ inicio, fim }) => fim - inicio))
  const inTok = sum(calls.map(call => call.in))
  const outTok = sum(calls.map(call => call.out))
  return {
    turnos: entries.filter(({ tipo }) => tipo === 'input').length,
    steps: tools.length,
    llmMs,
    toolMs: sum(tools.map(({ inicio, fim }) => fim - inicio)),
    ttftAvg: waits.length ? Math.round(sum(waits) / waits.length) : null,
    tokS: llmMs && Math.round((outTok * 1000) / llmMs),
    cachePct: inTok && Math.round((100 * sum(calls.map(({ cache }) => cache))) / inTok),
    inTok,
    outTok,
  }
}
