import type { TrajectoryEntry, TrajectoryStats } from '../../../common/coding'

/** A step without its place in the session. */
type Step = TrajectoryEntry extends infer Entry ? (Entry extends unknown ? Omit<Entry, 'n' | 'turno'> : never) : never

const MOST = 2000

export interface Trajectory {
  entries: TrajectoryEntry[]
  add(turno: number, step: Step): void
}

/** The latest steps of a session. Their numbers go on when the oldest make way. */
export const newTrajectory = (): Trajectory => {
  const entries: TrajectoryEntry[] = []
  let n = 0
  return {
    entries,
    add(turno, step) {
      entries.push({ ...step, turno, n: ++n } as TrajectoryEntry)
      if (entries.length > MOST) entries.shift()
    },
  }
}

const sum = (numbers: number[]) => numbers.reduce((all, one) => all + one, 0)

export const statsOf = (entries: TrajectoryEntry[]): TrajectoryStats => {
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
