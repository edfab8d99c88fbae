import { report } from '../log'
import type { Store } from '../store'

/** What somebody used of one API in a day. `image` is the API of all pictures. */
export interface Used {
  messages: number
  tokens: number
  images: number
}

/** Somebody's day. It stays true while they go on, and what began in it is counted in it. */
export interface Day {
  apis: ReadonlyMap<string, Used>
  /** Requests that came along with a prompt. A restart forgives them. */
  steps: number
  /** Tokens that requests under way will take, by API. */
  expected: Map<string, number>
  /** Counts at once, for whoever looks next, and stores it within half a second. */
  count(api: string, more: Partial<Used>): void
}

/** Days end at midnight UTC, for everybody. */
export const dayOf = (time: number) => Math.floor(time / 86_400_000)

/** A crash forgets what was counted in so many milliseconds, at most. */
const WRITE_EVERY = 500

const together = (one: Used | undefined, more: Partial<Used>): Used => ({
  messages: (one?.messages ?? 0) + (more.messages ?? 0),
  tokens: (one?.tokens ?? 0) + (more.tokens ?? 0),
  images: (one?.images ?? 0) + (more.images ?? 0),
})

interface Unwritten {
  uid: string
  day: number
  api: string
  more: Used
  apis: Map<string, Used>
}

/**
 * Counts what people use. Today's figures of those who are active are in memory, so that a limit holds between requests that
 * come at the same moment; they are written in batches, and each batch brings back what other copies of the service counted.
 */
export const openUsage = async (store: Store, now = Date.now) => {
  // The day comes first, since figures of everybody are of some days.
  await store.execute(
    `create table if not exists usage (
      uid text not null, day integer not null, api text not null, messages integer not null, tokens integer not null,
      images integer not null, primary key (day, uid, api)
    ) strict, without rowid`,
  )
  let today = { day: 0, people: new Map<string, Promise<Day>>() }
  let unwritten = new Map<string, Unwritten>()
  let timer: NodeJS.Timeout | undefined
  let writing: Promise<unknown> = Promise.resolve()

  const write = async () => {
    timer = undefined
    const batch = unwritten
    unwritten = new Map()
    if (!batch.size) return
    try {
      const written = await store.batch(
        [...batch.values()].map(({ uid, day, api, more }) => ({
          sql: `insert into usage values (?, ?, ?, ?, ?, ?) on conflict do update set messages = messages + excluded.messages,
            tokens = tokens + excluded.tokens, images = images + excluded.images returning messages, tokens, images`,
          args: [uid, day, api, more.messages, more.tokens, more.images],
        })),
        'write',
      )
      for (const [at, [key, { api, apis }]] of [...batch].entries()) {
        const total = written[at].rows[0] as unknown as Used
        apis.set(api, together(unwritten.get(key)?.more, total))
      }
    } catch (error) {
      report('[service] Usage', error)
      for (const [key, one] of batch) {
        unwritten.set(key, { ...one, more: together(unwritten.get(key)?.more, one.more) })
      }
      plan()
    }
  }
  const plan = () => {
    timer ??= setTimeout(() => {
      writing = writing.then(write)
    }, WRITE_EVERY)
  }

  const read = async (uid: string, day: number): Promise<Day> => {
    const sql = 'select api, messages, tokens, images from usage where uid = ? and day = ?'
    const { rows } = await store.execute({ sql, args: [uid, day] })
    const apis = new Map(rows.map(row => [String(row.api), together(undefined, row as Partial<Used>)]))
    return {
      apis,
      steps: 0,
      expected: new Map(),
      count(api, more) {
        apis.set(api, together(apis.get(api), more))
        const key = JSON.stringify([uid, day, api])
        unwritten.set(key, { uid, day, api, apis, more: together(unwritten.get(key)?.more, more) })
        plan()
      },
    }
  }

  return {
    today(uid: string): Promise<Day> {
      const day = dayOf(now())
      if (today.day !== day) today = { day, people: new Map() }
      const { people } = today
      const known = people.get(uid)
      if (known) return known
      const opened = read(uid, day)
      people.set(uid, opened)
      opened.catch(() => people.delete(uid))
      return opened
    },
    /** Stores at once what was counted so far. */
    async written() {
      clearTimeout(timer)
      await writing
      await write()
    },
  }
}

export type Usage = Awaited<ReturnType<typeof openUsage>>
