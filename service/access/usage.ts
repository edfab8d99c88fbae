import type { Member } from '../api/members'
import { report } from '../log'
import { type Answer, addColumn, type Statement, type Store } from '../store'

/**
 * What is counted of somebody's use of one API in a day, each in a column. `image` is the API of all pictures. Steps of agents
 * followed upon a prompt, and asides are short answers that came along with one, such as a title.
 */
const COUNTED = ['messages', 'tokens', 'images', 'steps', 'asides'] as const
export type Used = Record<(typeof COUNTED)[number], number>

/** What may have a limit, in the order in which people hear of it. `all` are the messages to all APIs. */
const LIMITS = ['steps', 'asides', 'all', 'messages', 'tokens', 'images'] as const
/** Somebody's day as one API sees it, or the limits of it; a limit of 0 is none. */
type Today = Record<(typeof LIMITS)[number], number>

/** Where somebody's use of an API in a day is counted. */
export interface Place {
  uid: string
  day: number
  api: string
}

const LET_IN_BY = 'let-in-by/'
/** All whom somebody let in have one limit together, beside that person's own. */
export const letInBy = (uid: string) => LET_IN_BY + uid
/**
 * Whose a row of `usage` is in the figures: what those used whom somebody let in is that person's. Said to be a text, since the
 * database compares nothing else with a table's ids without reading all of them for each row.
 */
export const WHOSE = `cast(replace(uid, '${LET_IN_BY}', '') as text)`

/** Days end at midnight UTC, for everybody. */
export const dayOf = (time: number) => Math.floor(time / 86_400_000)

/**
 * Of the steps and asides, how many came with each prompt to the same API: a thousand to a model of one's own open no other. A
 * title may still be on its way when the day begins.
 */
const TODAY = `select coalesce(sum(messages), 0) as "all",
  coalesce(sum(iif(api = ?3, steps / (messages + 1), 0)), 0) as steps,
  coalesce(sum(iif(api = ?3, asides / (messages + 1), 0)), 0) as asides,
  coalesce(sum(iif(api = ?3, messages, 0)), 0) as messages, coalesce(sum(iif(api = ?3, tokens, 0)), 0) as tokens,
  coalesce(sum(iif(api = ?3, images, 0)), 0) as images
  from usage where day = ?1 and uid = ?2`

const countsIn = (used: Partial<Used>) => COUNTED.map(name => used[name] ?? 0)

const ENDLESS = Number.MAX_SAFE_INTEGER

/**
 * Does what is asked for in one moment in one transaction, in its order: each of them waits for the disk, or for a server.
 */
const gather = (store: Store) => {
  let waiting: { statements: Statement[]; done(results: Answer[]): void; fail(error: unknown): void }[] = []
  const write = async () => {
    const all = waiting
    waiting = []
    try {
      const results = await store.batch(
        all.flatMap(({ statements }) => statements),
        'write',
      )
      for (const { statements, done } of all) done(results.splice(0, statements.length))
    } catch (error) {
      for (const { fail } of all) fail(error)
    }
  }
  return (...statements: Statement[]) =>
    new Promise<Answer[]>((done, fail) => {
      if (!waiting.length) setImmediate(write)
      waiting.push({ statements, done, fail })
    })
}

/** Counts what people use, in the database alone: limits hold for all copies of the service together. */
export const openUsage = async (store: Store, now = Date.now) => {
  // The day comes first, since figures of everybody are of some days.
  await store.execute(
    `create table if not exists usage (
      uid text not null, day integer not null, api text not null, messages integer not null, tokens integer not null,
      images integer not null, steps integer not null default 0,
      asides integer not null default 0,
      org text, -- for whom somebody used it last on that day; figures of a company stay when its people go
      primary key (day, uid, api)
    ) strict, without rowid`,
  )
  for (const name of ['steps', 'asides']) await addColumn(store, 'usage', `${name} integer not null default 0`)
  const belong = 'update usage set org = (select org_id from members where members.uid = usage.uid)'
  await addColumn(store, 'usage', 'org text', belong)
  const write = gather(store)
  const underWay = new Set<Promise<unknown>>()

  return {
    /**
     * Counts more for somebody's day, unless what would grow has reached its limit: then nothing, and the answer is the
     * limit's name. One statement looks and counts, so that of two requests at once only one can be the last.
     */
    async take(
      { uid, orgId }: Pick<Member, 'uid' | 'orgId'>,
      api: string,
      more: Partial<Used>,
      most: Today,
    ): Promise<Place | keyof Today> {
      const day = dayOf(now())
      const grows = { ...more, all: more.messages }
      const limits = LIMITS.map(name => (grows[name] && most[name]) || ENDLESS)
      const [{ rowsAffected }, { rows }] = await write(
        [
          `insert into usage (day, uid, api, ${COUNTED.join(', ')}, org)
            select ?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9 from (${TODAY}) today
              where ${LIMITS.map((name, at) => `today."${name}" < ?${at + 10}`).join(' and ')}
            on conflict do update set ${COUNTED.map(name => `${name} = ${name} + excluded.${name}`).join(', ')},
              org = excluded.org`,
          [day, uid, api, ...countsIn(more), orgId, ...limits],
        ],
        [TODAY, [day, uid, api]],
      )
      if (rowsAffected) return { uid, day, api }
      const [today] = rows
      return LIMITS.find((name, at) => today[name] >= limits[at])!
    },

    /** Corrects what was counted before, in the day in which that was. Nobody has to wait for it. */
    correct({ uid, day, api }: Place, more: Partial<Used>) {
      const written = write([
        `update usage set messages = messages + ?4, tokens = max(tokens + ?5, 0), images = images + ?6, steps = steps + ?7,
          asides = asides + ?8
          where day = ?1 and uid = ?2 and api = ?3`,
        [day, uid, api, ...countsIn(more)],
      ])
        .catch(error => report('[service] Usage', error))
        .finally(() => underWay.delete(written))
      underWay.add(written)
    },

    /** Is done when everything so far is stored. */
    async written() {
      await Promise.all(underWay)
    },
  }
}

export type Usage = Awaited<ReturnType<typeof openUsage>>
