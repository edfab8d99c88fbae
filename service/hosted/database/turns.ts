import { isLong, rest } from '../../breath'
import { report } from '../../log'
import { answering, askerOf, type Share } from '../../memory'
import { noteGrowth } from './quotas'
import type { Stored } from './records'
import { type Draft, draftOn } from './tree'
import { DatabaseRefusal, type Path, type Value } from './value'

export interface Change {
  path: Path
  value: Value | null
}

/** The waiting requests of one client, which are answered in their order. */
export interface Lane {
  /** Tells whom the requests are for; absent for those of the service itself. */
  share?: Share
  waiting: Task[]
  /** Whether the next request has to wait for something outside the database, such as the check of a token. */
  held: boolean
  /** Functions that send the client its news, called in order before its next request is served. */
  news: Set<() => unknown>
}

/** Without a `share`, the lane is for the caller of the request that is being answered. */
export const newLane = (share = answering.getStore()): Lane => ({
  share,
  waiting: [],
  held: false,
  news: new Set(),
})

/** Adds `what` to the news of a lane. */
export type Say = (lane: Lane, what: () => unknown) => void

/** Puts its changes on `draft`. `before` has the changes of earlier writes in the same transaction, but not its own. */
export type Write = (draft: Draft, before: Draft) => Promise<Change[]>

type Task =
  | { kind: 'write'; write: Write; done(refusal: DatabaseRefusal | null): void }
  | { kind: 'read' | 'hold'; run(): Promise<void> }

export type Turns = ReturnType<typeof takeTurns>

/** Runs work in the name of the lane's caller, so that `rest` only delays that caller. */
const doFor = <T>({ share }: Lane, work: () => T): T => (share ? answering.run(share, work) : work())

/** Milliseconds for which writes, news or reads are served before the next of these has its turn. */
const ROUND = 20
/** Most callers whose next turn is remembered. */
const MOST_NAMES = 10_000

export const asDatabaseRefusal = (error: unknown): DatabaseRefusal => {
  if (error instanceof DatabaseRefusal) return error
  report('Live database', error)
  return new DatabaseRefusal('unavailable', 'The database could not do this now. Try again later.')
}

/** Whether a turn may serve one more request. It always serves at least one. */
type GoesOn = () => boolean

const newTurn = (end: number): GoesOn => {
  let isFirst = true
  return () => {
    const goesOn = isFirst || performance.now() < end
    isFirst = false
    return goesOn
  }
}

/**
 * Serves everybody's requests in turns: first the writes at the front of the lanes, all stored in one transaction before any
 * is answered; then the reads. So reads only see what is stored, and a busy moment costs the disk no more than a quiet one.
 *
 * `tell` gets the changes once they are stored, and puts news of them into the lanes. A client with many listeners isn't
 * served further until it has all its news, and nobody else waits for that. A writer gets its own news before its answer: the
 * vendor's clients undo a value when the answer to its write comes first.
 */
export const takeTurns = (records: Stored, tell: (writes: Change[][], say: Say) => void) => {
  const ready = new Set<Lane>()
  let working: Promise<void> | null = null

  /** `served`: ms of all turns so far. `due`: at which value of `served` each caller comes next, later after a long turn. */
  let served = 0
  const due = new Map<string, number>()
  const dueOf = ([name]: Turn) => due.get(name) ?? 0

  type Turn = [name: string, take: (end: number) => Promise<void>]

  /** Runs these turns one after the other, each for the same part of `time`. */
  const runTurns = async (time: number, all: Turn[]) => {
    const end = performance.now() + time
    all.sort((a, b) => dueOf(a) - dueOf(b))
    for (const turn of all) {
      // A caller who took long has to wait until the others had as much time, or have nothing left to do.
      if (turn !== all[0] && dueOf(turn) > served + time) return
      const [name, take] = turn
      const begin = performance.now()
      await take(begin + time / all.length)
      const took = performance.now() - begin
      served += took
      due.delete(name)
      due.set(name, served + took)
      if (due.size > MOST_NAMES) due.delete(due.keys().next().value!)
      if (performance.now() > end) return
    }
  }

  /** Gives each account a turn, and all strangers together one, which is divided between their networks. */
  const inTurns = async (serve: (lanes: Lane[], goesOn: GoesOn) => Promise<void>) => {
    const groups = { accounts: new Map<string, Lane[]>(), strangers: new Map<string, Lane[]>() }
    for (const lane of ready) {
      const { kind, name } = askerOf(lane.share)
      const lanes = groups[kind].get(name)
      if (lanes) lanes.push(lane)
      else groups[kind].set(name, [lane])
    }
    const turnsOf = (lanes: Map<string, Lane[]>) =>
      [...lanes].map(([name, theirs]): Turn => [name, end => serve(theirs, newTurn(end))])
    const all = turnsOf(groups.accounts)
    if (groups.strangers.size)
      all.push(['strangers', end => runTurns(end - performance.now(), turnsOf(groups.strangers))])
    await runTurns(ROUND, all)
  }

  /** Takes the next request from a lane, and puts the lane behind the others. */
  const next = (lane: Lane) => {
    ready.delete(lane)
    ready.add(lane)
    return lane.waiting.shift()!
  }

  const hasNews = (lanes: Lane[]) => lanes.some(lane => lane.news.size)

  const serveWrites = async () => {
    const draft = draftOn(records)
    const stored: Change[][] = []
    const answers: { lane: Lane; done(refusal: DatabaseRefusal | null): void; refusal: DatabaseRefusal | null }[] = []
    await inTurns(async (lanes, goesOn) => {
      if (hasNews(lanes)) return
      for (const lane of lanes)
        while (!lane.held && lane.waiting[0]?.kind === 'write' && goesOn()) {
          const { write, done } = next(lane) as Task & { kind: 'write' }
          const own = draftOn(draft)
          if (isLong()) await rest()
          try {
            stored.push(await doFor(lane, () => write(own, draft)))
            draft.add(own)
            answers.push({ lane, done, refusal: null })
          } catch (error) {
            answers.push({ lane, done, refusal: asDatabaseRefusal(error) })
          }
        }
    })
    if (!answers.length) return
    let failure: DatabaseRefusal | null = null
    try {
      await records.commit(draft.changes, draft.textOf, [...noteGrowth(draft.growth), ...draft.also])
    } catch (error) {
      failure = asDatabaseRefusal(error)
    }
    if (!failure) tell(stored, say)
    for (const { lane, done, refusal } of answers) say(lane, () => done(refusal ?? failure))
  }

  const serveNews = () =>
    inTurns(async (lanes, goesOn) => {
      for (const lane of lanes)
        for (const what of lane.news) {
          if (!goesOn()) return
          lane.news.delete(what)
          await doFor(lane, what)
        }
    })

  const serveReads = () =>
    // Requests that arrive meanwhile wait for the next turn: clients that read without a pause would hold up all writes.
    inTurns(async (lanes, goesOn) => {
      if (hasNews(lanes)) return
      for (const lane of lanes)
        while (!lane.held && lane.waiting.length && lane.waiting[0]!.kind !== 'write' && goesOn()) {
          const task = next(lane) as Task & { kind: 'read' | 'hold' }
          if (task.kind === 'read') await doFor(lane, task.run)
          else {
            lane.held = true
            void doFor(lane, task.run).then(() => {
              lane.held = false
              wake(lane)
            })
          }
        }
    })

  const work = async () => {
    while (ready.size) {
      // Lets sockets deliver more requests for this turn: a local store answers without ever yielding to the event loop.
      await rest()
      await serveWrites()
      await serveNews()
      await serveReads()
      for (const lane of ready) if (!lane.news.size && (lane.held || !lane.waiting.length)) ready.delete(lane)
    }
    working = null
  }

  const wake = (lane: Lane) => {
    if (lane.held || !lane.waiting.length) return
    ready.add(lane)
    // Runs outside of the context of the request that starts it, since the work is for everybody.
    working ??= answering.exit(work)
  }

  const say: Say = (lane, what) => {
    lane.news.add(what)
    ready.add(lane)
  }

  const ask = <T>(lane: Lane, kind: 'read' | 'hold', job: () => Promise<T>) =>
    new Promise<T>((resolve, reject) => {
      lane.waiting.push({ kind, run: () => job().then(resolve, error => reject(asDatabaseRefusal(error))) })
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
    /** Resolves when every request has been answered. */
    async idle() {
      while (working) await working
    },
  }
}
