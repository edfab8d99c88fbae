interface Waiting {
  round: number
  start(): void
  refuse(): void
}

/** Two passwords are worked on at a time: the few threads that do it also read files for everybody else. */
const AT_ONCE = 2
/** It takes half a minute to get through so many. */
const MOST = 1000

/**
 * Does slow work in rounds. In each, everybody has one turn, whoever they are by any of their names, such as a network and
 * an e-mail address: who asks for much waits for themselves. Who asks for the first time, or was right before, comes before
 * the round goes on.
 */
export const openQueue = (most = MOST) => {
  const waiting: Waiting[] = []
  /** The latest round of everybody who had a turn or waits for one. It is forgotten when nobody waits any more. */
  const latest = new Map<string, number>()
  let round = 0
  let busy = 0

  const goOn = () => {
    if (busy === AT_ONCE) return
    const next = waiting.shift()
    if (!next) return latest.clear()
    busy++
    round = Math.max(round, next.round)
    next.start()
  }

  /** Fails with `refused` where too many wait, of whom those of the last round go first. `work` fails where they were wrong. */
  return async <T>(names: string[], refused: Error, work: () => Promise<T>): Promise<T> => {
    const before = Math.max(...names.map(name => latest.get(name) ?? Number.NEGATIVE_INFINITY))
    const own = before === Number.NEGATIVE_INFINITY ? round - 1 : Math.max(round, before + 1)
    for (const name of names) latest.set(name, own)
    await new Promise<void>((start, fail) => {
      const behind = waiting.findLastIndex(other => other.round <= own) + 1
      waiting.splice(behind, 0, { round: own, start, refuse: () => fail(refused) })
      if (waiting.length > most) waiting.pop()!.refuse()
      goOn()
    })
    try {
      const done = await work()
      for (const name of names) if (latest.get(name) === own) latest.delete(name)
      return done
    } finally {
      busy--
      goOn()
    }
  }
}
