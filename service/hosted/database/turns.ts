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

/** The requests of one client that still wait, answered in their order. */
export interface Lane {
  /** Whom it is for; the service itself has none. */
  share?: Share
  waiting: Task[]
  /** Something outside the database, such as the check of a token, has to end before its next request. */
  held: boolean
  /** What the client has to hear first, in its order. */
  news: Set<() => unknown>
}

/** Without a word of whose it is, it is for whom the service answers just then. */
export const newLane = (share = answering.getStore()): Lane => ({
  share,
  waiting: [],
  held: false,
  news: new Set(),
})

/** Has something said to a client, in its turn. */
export type Say = (lane: Lane, what: () => unknown) => void

/** Puts its changes on `draft`, which sees those of the writes before it; `before` is without its own. */
export type Write = (draft: Draft, before: Draft) => Promise<Change[]>

type Task =
  | { kind: 'write'; write: Write; done(refusal: DatabaseRefusal | null): void }
  | { kind: 'read' | 'hold'; run(): Promise<void> }

export type Turns = ReturnType<typeof takeTurns>

/** Whoever it is for rests while others go on, and nobody else. */
const doFor = <T>({ share }: Lane, work: () => T): T => (share ? answering.run(share, work) : work())

/** Milliseconds that all together are served before they are answered, and others get their turn. */
const ROUND = 20
/** Names that are remembered at most. */
const MOST_NAMES = 10_000

export const asDatabaseRefusal = (error: unknown): DatabaseRefusal => {
  if (error instanceof DatabaseRefusal) return error
  report('Live database', error)
  return new DatabaseRefusal('unavailable', 'The database could not do this now. Try again later.')
}

/** Whether somebody's turn goes on: it has one request at least. */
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
 * Everybody's requests, in turns: first the writes that stand at the front of the lanes, all stored in one transaction
 * before any is answered; then the reads. So reads only see what is stored, and a busy moment costs the disk no more
 * than a quiet one.
 *
 * `tell` hears of the changes once they are stored, and leaves to each lane what its client has to hear of them. Whoever
 * listens to much is served no further until all of it was said, and nobody else waits for that. A writer's own news comes
 * before its answer: the vendor's clients take a value back when the answer to its write comes first.
 */
export const takeTurns = (records: Stored, tell: (writes: Change[][], say: Say) => void) => {
  const ready = new Set<Lane>()
  let working: Promise<void> | null = null

  /** Milliseconds for which anybody was served, and at how many of them each comes next: later by what their last turn took. */
  let served = 0
  const due = new Map<string, number>()
  const dueOf = ([name]: Turn) => due.get(name) ?? 0

  type Turn = [name: string, take: (end: number) => Promise<void>]

  /** Lets them go on for a while, one after the other. Each has the same part of the time. */
  const share = async (time: number, all: Turn[]) => {
    const end = performance.now() + time
    all.sort((a, b) => dueOf(a) - dueOf(b))
    for (const turn of all) {
      // Whoever took long comes when the others had as much, or have no more to do: nobody's answer waits for theirs.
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

  /** Gives each account a turn, and one to all strangers together, in which each network has one. */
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
    if (groups.strangers.size) all.push(['strangers', end => share(end - performance.now(), turnsOf(groups.strangers))])
    await share(ROUND, all)
  }

  /** Whoever was served stands behind the others. */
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
    // Whoever comes meanwhile waits for the next turn: those who read on and on would keep all writes waiting.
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
      // The sockets get to bring what can share this turn: a local store answers without ever giving way to them.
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
    // It is for everybody, whoever came first.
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
    /** Everything that was asked has been answered. */
    async idle() {
      while (working) await working
    },
  }
}
