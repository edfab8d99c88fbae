import { report } from '../../log'
import { isLong, rest } from './breath'
import { noteGrowth } from './quotas'
import type { openRecords } from './records'
import { type Draft, draftOn } from './tree'
import { type Path, Refusal, type Value } from './value'

export interface Change {
  path: Path
  value: Value | null
}

/** The requests of one client that still wait, answered in their order. */
export interface Lane {
  waiting: Task[]
  /** Something outside the database, such as the check of a token, has to end before its next request. */
  held: boolean
}

export const newLane = (): Lane => ({ waiting: [], held: false })

/** Puts its changes on `draft`, which sees those of the writes before it; `before` is without its own. */
export type Write = (draft: Draft, before: Draft) => Promise<Change[]>

type Task =
  { kind: 'write'; write: Write; done(refusal: Refusal | null): void } | { kind: 'read' | 'hold'; run(): Promise<void> }

export type Turns = ReturnType<typeof takeTurns>

/** So many requests of one client are served before the others get their turn, as long as they take few milliseconds. */
const REQUESTS_PER_TURN = 100
const TIME_PER_TURN = 50

const newTurn = () => {
  const end = performance.now() + TIME_PER_TURN
  let left = REQUESTS_PER_TURN
  return { goesOn: () => left-- > 0 && performance.now() < end }
}

export const refusalOf = (error: unknown): Refusal => {
  if (error instanceof Refusal) return error
  report('Live database', error)
  return new Refusal('unavailable', 'The database could not do this now. Try again later.')
}

/**
 * Everybody's requests, in turns: first the writes that stand at the front of the lanes, all stored in one transaction
 * before any is answered; then the reads. So reads only see what is stored, and a busy moment costs the disk no more
 * than a quiet one.
 *
 * `tell` hears of the changes once they are stored and before their writers get an answer: the vendor's clients take a
 * value back when the answer to its write comes first.
 */
export const takeTurns = (
  records: Awaited<ReturnType<typeof openRecords>>,
  tell: (writes: Change[][]) => Promise<void>,
) => {
  const ready = new Set<Lane>()
  let working: Promise<void> | null = null

  const serveWrites = async () => {
    const draft = draftOn(records)
    const stored: Change[][] = []
    const answers: { done(refusal: Refusal | null): void; refusal: Refusal | null }[] = []
    for (const lane of ready) {
      const turn = newTurn()
      while (lane.waiting[0]?.kind === 'write' && turn.goesOn()) {
        const { write, done } = lane.waiting.shift() as Task & { kind: 'write' }
        const own = draftOn(draft)
        if (isLong()) await rest()
        try {
          stored.push(await write(own, draft))
          draft.add(own)
          answers.push({ done, refusal: null })
        } catch (error) {
          answers.push({ done, refusal: refusalOf(error) })
        }
      }
    }
    let failure: Refusal | null = null
    try {
      await records.commit(draft.changes, draft.textOf, [...noteGrowth(draft.growth), ...draft.also])
    } catch (error) {
      failure = refusalOf(error)
    }
    if (!failure) await tell(stored)
    for (const { done, refusal } of answers) done(refusal ?? failure)
  }

  const serveReads = async () => {
    // Whoever comes meanwhile waits for the next turn: those who read on and on would keep all writes waiting.
    for (const lane of [...ready]) {
      const turn = newTurn()
      while (!lane.held && turn.goesOn()) {
        const task = lane.waiting[0]
        if (!task || task.kind === 'write') break
        lane.waiting.shift()
        if (task.kind === 'read') await task.run()
        else {
          lane.held = true
          void task.run().then(() => {
            lane.held = false
            wake(lane)
          })
        }
      }
      if (lane.held || !lane.waiting.length) ready.delete(lane)
    }
  }

  const work = async () => {
    while (ready.size) {
      // The sockets get to bring what can share this turn: a local store answers without ever giving way to them.
      await rest()
      await serveWrites()
      await serveReads()
    }
    working = null
  }

  const wake = (lane: Lane) => {
    if (lane.held || !lane.waiting.length) return
    ready.add(lane)
    working ??= work()
  }

  const ask = <T>(lane: Lane, kind: 'read' | 'hold', job: () => Promise<T>) =>
    new Promise<T>((resolve, reject) => {
      lane.waiting.push({ kind, run: () => job().then(resolve, error => reject(refusalOf(error))) })
      wake(lane)
    })

  return {
    write: (lane: Lane, write: Write) =>
      new Promise<void>((resolve, reject) => {
        lane.waiting.push({ kind: 'write', write, done: refusal => (refusal ? reject(refusal) : resolve()) })
        wake(lane)
      }),
    read: <T>(lane: Lane, job: () => Promise<T>) => ask(lane, 'read', job),
    /** Keeps the lane's later requests waiting for a job outside the database; the others go on. */
    hold: <T>(lane: Lane, job: () => Promise<T>) => ask(lane, 'hold', job),
    /** Everything that was asked has been answered. */
    async idle() {
      while (working) await working
    },
  }
}
