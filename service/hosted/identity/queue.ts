import type { Network } from '../../caller'

interface Waiting {
  round: number
  start(): void
  refuse(): void
}

/** Who somebody is for the queue. */
export interface Asker {
  /** Somebody was signed in there before: no stranger holds them up. */
  isKnown: boolean
  /** What they are told apart by, such as a network and an e-mail address. */
  names: Network[]
}

/** Two passwords are worked on at a time: the few threads that do it also read files for everybody else. */
const AT_ONCE = 2
/** It takes half a minute to get through so many. */
const MOST = 1000
/** Names that are remembered at most. */
const MOST_NAMES = 100_000

/**
 * Those who wait, in rounds. In each, everybody has one turn, whoever they are by any of their names, and a wide network as
 * many as it may: who asks for much waits for themselves. Who asks for the first time, or was right before, comes before
 * the round goes on.
 */
const openRounds = () => {
  const waiting: Waiting[] = []
  /** The latest round of everybody who had a turn or waits for one, and how many turns they have in it. */
  const latest = new Map<string, { round: number; turns: number }>()
  let round = 0

  const turnOf = ({ name, size }: Network) => {
    let last = latest.get(name) ?? { round: round - 1, turns: 0 }
    if (last.turns >= size) last = { round: Math.max(round, last.round + 1), turns: 0 }
    last.turns++
    latest.set(name, last)
    if (latest.size > MOST_NAMES) latest.delete(latest.keys().next().value!)
    return last
  }

  return {
    waiting,
    /** So many of them are being served. */
    busy: 0,
    /** Gives what takes the turn back. */
    join(names: Network[], one: Omit<Waiting, 'round'>) {
      const turns = names.map(turnOf)
      const own = Math.max(round - 1, ...turns.map(turn => turn.round))
      const behind = waiting.findLastIndex(other => other.round <= own) + 1
      waiting.splice(behind, 0, { ...one, round: own })
      return () => {
        for (const turn of turns) turn.turns--
      }
    },
    next() {
      const next = waiting.shift()
      if (next) round = Math.max(round, next.round)
      // Nobody waits for anybody any more.
      else latest.clear()
      return next
    },
  }
}

/** Does slow work, for those first who are known. While others wait too, each side has its place. */
export const openQueue = (most = MOST) => {
  const [known, others] = [openRounds(), openRounds()]

  const goOn = () => {
    if (known.busy + others.busy === AT_ONCE) return
    for (const side of known.busy > others.busy ? [others, known] : [known, others]) {
      const next = side.next()
      if (!next) continue
      side.busy++
      return next.start()
    }
  }

  /** Fails with `refused` where too many wait, of whom those of the last round go first. `work` fails where they were wrong. */
  return async <T>({ isKnown, names }: Asker, refused: Error, work: () => Promise<T>): Promise<T> => {
    const side = isKnown ? known : others
    let giveBack = () => {}
    await new Promise<void>((start, fail) => {
      const refuse = () => {
        giveBack()
        fail(refused)
      }
      giveBack = side.join(names, { start, refuse })
      const [{ length: ofKnown }, { length: ofOthers }] = [known.waiting, others.waiting]
      if (ofKnown + ofOthers > most) (ofKnown > ofOthers ? known : others).waiting.pop()!.refuse()
      goOn()
    })
    try {
      const done = await work()
      giveBack()
      return done
    } finally {
      side.busy--
      goOn()
    }
  }
}
