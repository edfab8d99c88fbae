import { report } from '../../log'
import { type MemoryShare, memoryShare, requesterOf } from '../../memory'
import { pause, shouldPause } from '../../pause'
import { growthStatements } from './quotas'
import type { StoredRecords } from './records'
import { type Draft, draftOn } from './tree'
import { DatabaseRefusal, type Path, type Value } from './value'

export interface Change {
  path: Path
  value: Value | null
}

/** The waiting requests of one client, which are answered in their order. */
export interface ClientQueue {
  /** Tells whom the requests are for; absent for those of the service itself. */
  share?: MemoryShare
  waiting: Task[]
  /** Whether the next request has to wait for something outside the database, such as the check of a token. */
  isBlocked: boolean
  /** Functions that send the client its news, called in order before its next request is served. */
  outbox: Set<() => unknown>
}

/** Without a `share`, the queue is for the caller of the request that is being answered. */
export const newClientQueue = (share = memoryShare.getStore()): ClientQueue => ({
  share,
  waiting: [],
  isBlocked: false,
  outbox: new Set(),
})

/** Adds to a client's outbox a function that sends it news. */
export type AddToOutbox = (queue: ClientQueue, what: () => unknown) => void

/** Puts its changes on `draft`. `before` has the changes of earlier writes in the same transaction, but not its own. */
export type Write = (draft: Draft, before: Draft) => Promise<Change[]>

type Task =
  | { kind: 'write'; write: Write; done(refusal: DatabaseRefusal | null): void }
  | { kind: 'read' | 'hold'; run(): Promise<void> }

export type Scheduler = ReturnType<typeof newScheduler>

/** Runs work in the name of the queue's client, so that its time and memory count for that client. */
const runAs = <T>({ share }: ClientQueue, work: () => T): T => (share ? memoryShare.run(share, work) : work())

/** Milliseconds for which writes, news or reads are served before the next of these has its turn. */
const ROUND_MS = 20
/** Most callers whose next turn is remembered. */
const MAX_CALLERS = 10_000

export const asDatabaseRefusal = (error: unknown): DatabaseRefusal => {
  if (error instanceof DatabaseRefusal) return error
  report('Live database', error)
  return new DatabaseRefusal('unavailable', 'The database could not do this now. Try again later.')
}

/** Whether a turn may serve one more request. It always serves at least one. */
type HasTime = () => boolean

const newTurn = (end: number): HasTime => {
  let isFirst = true
  return () => {
    const hasTime = isFirst || performance.now() < end
    isFirst = false
    return hasTime
  }
}

/**
 * Serves everybody's requests in turns: first the writes at the front of the queues, all stored in one transaction before any
 * is answered; then the reads. So reads only see what is stored, and a busy moment costs the disk no more than a quiet one.
 *
 * `tell` gets the changes once they are stored, and puts news of them into the outboxes. An account with many listeners isn't
 * served further until all its clients have their news, and nobody else waits for that. A writer gets its own news before its
 * answer: the vendor's clients undo a value when the answer to its write comes first.
 */
export const newScheduler = (records: StoredRecords, tell: (writes: Change[][], addToOutbox: AddToOutbox) => void) => {
  const ready = new Set<ClientQueue>()
  let working: Promise<void> | null = null

  /** `served`: ms of all turns so far. `due`: at which value of `served` each caller comes next, later after a long turn. */
  let served = 0
  const due = new Map<string, number>()
  const dueOf = ([name]: Turn) => due.get(name) ?? 0

  type Turn = [name: string, take: (end: number) => Promise<void>]

  /** Runs these turns one after the other, each for the same part of `time`. */
  const runTurns = async (time: number, turns: Turn[]) => {
    const end = performance.now() + time
    turns.sort((a, b) => dueOf(a) - dueOf(b))
    for (const turn of turns) {
      // A caller who took long has to wait until the others had as much time, or have nothing left to do.
      if (turn !== turns[0] && dueOf(turn) > served + time) return
      const [name, take] = turn
      const start = performance.now()
      await take(start + time / turns.length)
      const took = performance.now() - start
      served += took
      due.delete(name)
      due.set(name, served + took)
      if (due.size > MAX_CALLERS) due.delete(due.keys().next().value!)
      if (performance.now() > end) return
    }
  }

  /** Gives each account a turn, and all strangers together one, which is divided between their networks. */
  const inTurns = async (serve: (queues: ClientQueue[], hasTime: HasTime) => Promise<void>) => {
    const groups = { accounts: new Map<string, ClientQueue[]>(), strangers: new Map<string, ClientQueue[]>() }
    for (const queue of ready) {
      const { kind, name } = requesterOf(queue.share)
      const queues = groups[kind].get(name)
      if (queues) queues.push(queue)
      else groups[kind].set(name, [queue])
    }
    const turnsOf = (queues: Map<string, ClientQueue[]>) =>
      [...queues].map(([name, ownQueues]): Turn => [name, end => serve(ownQueues, newTurn(end))])
    const turns = turnsOf(groups.accounts)
    if (groups.strangers.size)
      turns.push(['strangers', end => runTurns(end - performance.now(), turnsOf(groups.strangers))])
    await runTurns(ROUND_MS, turns)
  }

  /** Takes the next request from a queue, and puts the queue behind the others. */
  const next = (queue: ClientQueue) => {
    ready.delete(queue)
    ready.add(queue)
    return queue.waiting.shift()!
  }

  const hasNews = (queues: ClientQueue[]) => queues.some(queue => queue.outbox.size)

  const serveWrites = async () => {
    const draft = draftOn(records)
    const stored: Change[][] = []
    const answers: {
      queue: ClientQueue
      done(refusal: DatabaseRefusal | null): void
      refusal: DatabaseRefusal | null
    }[] = []
    await inTurns(async (queues, hasTime) => {
      if (hasNews(queues)) return
      for (const queue of queues)
        while (!queue.isBlocked && queue.waiting[0]?.kind === 'write' && hasTime()) {
          const { write, done } = next(queue) as Task & { kind: 'write' }
          const own = draftOn(draft)
          if (shouldPause()) await pause()
          try {
            stored.push(await runAs(queue, () => write(own, draft)))
            draft.add(own)
            answers.push({ queue, done, refusal: null })
          } catch (error) {
            answers.push({ queue, done, refusal: asDatabaseRefusal(error) })
          }
        }
    })
    if (!answers.length) return
    let failure: DatabaseRefusal | null = null
    try {
      await records.commit(draft.changes, draft.jsonOf, [...growthStatements(draft.growth), ...draft.statements])
    } catch (error) {
      failure = asDatabaseRefusal(error)
    }
    if (!failure) tell(stored, addToOutbox)
    for (const { queue, done, refusal } of answers) addToOutbox(queue, () => done(refusal ?? failure))
  }

  const serveNews = () =>
    inTurns(async (queues, hasTime) => {
      for (const queue of queues)
        for (const what of queue.outbox) {
          if (!hasTime()) return
          queue.outbox.delete(what)
          await runAs(queue, what)
        }
    })

  const serveReads = () =>
    // Only clients that wait already are served, for a limited time: those that read without a pause would hold up all writes.
    inTurns(async (queues, hasTime) => {
      if (hasNews(queues)) return
      for (const queue of queues)
        while (!queue.isBlocked && queue.waiting.length && queue.waiting[0]!.kind !== 'write' && hasTime()) {
          const task = next(queue) as Task & { kind: 'read' | 'hold' }
          if (task.kind === 'read') await runAs(queue, task.run)
          else {
            queue.isBlocked = true
            void runAs(queue, task.run).then(() => {
              queue.isBlocked = false
              wake(queue)
            })
          }
        }
    })

  const work = async () => {
    while (ready.size) {
      // Lets sockets deliver more requests for this turn: a local store answers without ever yielding to the event loop.
      await pause()
      await serveWrites()
      await serveNews()
      await serveReads()
      for (const queue of ready)
        if (!queue.outbox.size && (queue.isBlocked || !queue.waiting.length)) ready.delete(queue)
    }
    working = null
  }

  const wake = (queue: ClientQueue) => {
    if (queue.isBlocked || !queue.waiting.length) return
    ready.add(queue)
    // Runs outside of the context of the request that starts it, since the work is for everybody.
    working ??= memoryShare.exit(work)
  }

  const addToOutbox: AddToOutbox = (queue, what) => {
    queue.outbox.add(what)
    ready.add(queue)
  }

  const enqueue = <T>(queue: ClientQueue, kind: 'read' | 'hold', job: () => Promise<T>) =>
    new Promise<T>((resolve, reject) => {
      queue.waiting.push({ kind, run: () => job().then(resolve, error => reject(asDatabaseRefusal(error))) })
      wake(queue)
    })

  return {
    write: (queue: ClientQueue, write: Write) =>
      new Promise<void>((resolve, reject) => {
        queue.waiting.push({ kind: 'write', write, done: refusal => (refusal ? reject(refusal) : resolve()) })
        wake(queue)
      }),
    read: <T>(queue: ClientQueue, job: () => Promise<T>) => enqueue(queue, 'read', job),
    /** Keeps a client's later requests waiting for a job outside the database. Those of other clients are served meanwhile. */
    block: <T>(queue: ClientQueue, job: () => Promise<T>) => enqueue(queue, 'hold', job),
    /** Resolves when every request has been answered. */
    async idle() {
      while (working) await working
    },
  }
}
