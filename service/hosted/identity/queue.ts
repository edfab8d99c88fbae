import type { Network } from '../../caller'

interface Waiting {
  round: number
  start(): void
  refuse(): void
}

/** What the queue knows about a caller. */
export interface QueuedCaller {
  /** The account was signed in from the same place before, so strangers don't delay it. */
  isKnown: boolean
  /** Everything that the caller's turns are counted by, such as networks and an e-mail address. */
  names: Network[]
}

/** Passwords that are worked on at the same time. Node's few worker threads also read files for all other requests. */
const AT_ONCE = 2
/** Callers that may wait. Serving so many takes half a minute. */
const MAX_WAITING = 1000
/** Names that are remembered at most. */
const MAX_NAMES = 100_000

/**
 * A queue in rounds. In each round, a name has one turn, and a wide network `size` turns, so that many requests of one caller
 * only delay each other. New callers, and those whose password was right before, come before the rest of the current round.
 */
const openRounds = () => {
  const waiting: Waiting[] = []
  /** For each name, the latest round in which it has turns, and how many. */
  const latest = new Map<string, { round: number; turns: number }>()
  let round = 0

  const turnOf = ({ name, size }: Network) => {
    let last = latest.get(name) ?? { round: round - 1, turns: 0 }
    if (last.turns >= size) last = { round: Math.max(round, last.round + 1), turns: 0 }
    last.turns++
    latest.set(name, last)
    if (latest.size > MAX_NAMES) latest.delete(latest.keys().next().value!)
    return last
  }

  return {
    waiting,
    /** How many callers of this queue are being served. */
    busy: 0,
    /** Adds a caller, and returns a function that gives their turns back. */
    join(names: Network[], caller: Omit<Waiting, 'round'>) {
      const turns = names.map(turnOf)
      const ownRound = Math.max(round - 1, ...turns.map(turn => turn.round))
      const index = waiting.findLastIndex(other => other.round <= ownRound) + 1
      waiting.splice(index, 0, { ...caller, round: ownRound })
      return () => {
        for (const turn of turns) turn.turns--
      }
    },
    next() {
      const next = waiting.shift()
      if (next) round = Math.max(round, next.round)
      // Nobody waits, so earlier turns don't matter any more.
      else latest.clear()
      return next
    },
  }
}

/** Runs slow work, that of known callers first. While strangers wait too, each group has one of the two places. */
export const openQueue = (maxWaiting = MAX_WAITING) => {
  const [known, others] = [openRounds(), openRounds()]

  const startNext = () => {
    if (known.busy + others.busy === AT_ONCE) return
    for (const side of known.busy > others.busy ? [others, known] : [known, others]) {
      const next = side.next()
      if (!next) continue
      side.busy++
      return next.start()
    }
  }

  /**
   * If too many wait, the last one in the longer of the two queues fails with its `refused`. `work` has to throw if the password
   * was wrong: the turn then counts.
   */
  return async <T>({ isKnown, names }: QueuedCaller, refused: Error, work: () => Promise<T>): Promise<T> => {
    const side = isKnown ? known : others
    let giveBack = () => {}
    await new Promise<void>((start, fail) => {
      const refuse = () => {
        giveBack()
        fail(refused)
      }
      giveBack = side.join(names, { start, refuse })
      const [{ length: ofKnown }, { length: ofOthers }] = [known.waiting, others.waiting]
      if (ofKnown + ofOthers > maxWaiting) (ofKnown > ofOthers ? known : others).waiting.pop()!.refuse()
      startNext()
    })
    try {
      const result = await work()
      giveBack()
      return result
    } finally {
      side.busy--
      startNext()
    }
  }
}
