import { report } from '../log'
import type { Store } from '../store'

/** What somebody used of one API in a day. `image` is the API of all pictures. */
export interface Used {
  messages: number
  tokens: number
  images: number
}

/** Days end at midnight UTC, for everybody. */
export const dayOf = (time: number) => Math.floor(time / 86_400_000)

/** A crash forgets what was counted in so many milliseconds, at most. */
const WRITE_EVERY = 500

const nothing = (): Used => ({ messages: 0, tokens: 0, images: 0 })
const add = (to: Used, more: Partial<Used>) => {
  to.messages += more.messages ?? 0
  to.tokens += more.tokens ?? 0
  to.images += more.images ?? 0
}

interface Day {
  day: number
  apis: Map<string, Used>
}

/**
 * Counts what people use. Today's figures of those who are active are in memory, so that a limit holds between requests that
 * come at the same moment; they are written in batches, and each batch brings back what other copies of the service counted.
 */
export const openUsage = async (store: Store, now = Date.now) => {
  await store.batch(
    [
      `create table if not exists usage (
        uid text not null, day integer not null, api text not null, messages integer not null, tokens integer not null,
        images integer not null, primary key (uid, day, api)
      ) strict, without rowid`,
      'create index if not exists usage_days on usage (day)',
    ],
    'write',
  )
  const today = new Map<string, { day: number; read: Promise<Day> }>()
  let waiting: { uid: string; day: number; api: string; more: Used }[] = []
  let timer: NodeJS.Timeout | undefined
  let writing: Promise<unknown> = Promise.resolve()

  const read = async (uid: string, day: number): Promise<Day> => {
    const sql = 'select api, messages, tokens, images from usage where uid = ? and day = ?'
    const { rows } = await store.execute({ sql, args: [uid, day] })
    return { day, apis: new Map(rows.map(({ api, ...used }) => [String(api), { ...used } as unknown as Used])) }
  }

  const write = async () => {
    timer = undefined
    const batch = waiting
    waiting = []
    if (!batch.length) return
    try {
      const written = await store.batch(
        batch.map(({ uid, day, api, more }) => ({
          sql: `insert into usage values (?, ?, ?, ?, ?, ?) on conflict do update set messages = messages + excluded.messages,
            tokens = tokens + excluded.tokens, images = images + excluded.images returning messages, tokens, images`,
          args: [uid, day, api, more.messages, more.tokens, more.images],
        })),
        'write',
      )
      for (const [at, { uid, day, api }] of batch.entries()) {
        const known = await today.get(uid)?.read
        if (known?.day !== day) continue
        const total = { ...written[at].rows[0] } as unknown as Used
        for (const later of waiting)
          if (later.uid === uid && later.day === day && later.api === api) add(total, later.more)
        known.apis.set(api, total)
      }
    } catch (error) {
      report('[service] Usage', error)
      waiting = [...batch, ...waiting]
      plan()
    }
  }
  const plan = () => {
    timer ??= setTimeout(() => {
      writing = writing.then(write)
    }, WRITE_EVERY)
  }

  return {
    /** What somebody used today, by API. The map stays true while they go on. */
    async today(uid: string): Promise<ReadonlyMap<string, Used>> {
      const day = dayOf(now())
      let entry = today.get(uid)
      if (entry?.day !== day) {
        entry = { day, read: read(uid, day) }
        today.set(uid, entry)
        entry.read.catch(() => today.delete(uid))
      }
      return (await entry.read).apis
    },
    /** Counts at once, for whoever asks next, and stores it within half a second. Call `today` before. */
    count(uid: string, apis: ReadonlyMap<string, Used>, api: string, more: Partial<Used>) {
      const used = apis.get(api) ?? nothing()
      add(used, more)
      ;(apis as Map<string, Used>).set(api, used)
      const day = dayOf(now())
      const open = waiting.find(one => one.uid === uid && one.day === day && one.api === api)
      if (open) add(open.more, more)
      else waiting.push({ uid, day, api, more: { ...nothing(), ...more } })
      plan()
    },
    async close() {
      clearTimeout(timer)
      await writing
      await write()
    },
  }
}

export type Usage = Awaited<ReturnType<typeof openUsage>>
