import type { Member } from '../api/members'
import { report } from '../log'
import { addColumn, type QueryResult, type Statement, type Store } from '../store'

/**
 * The columns in which somebody's use of one API in a day is counted. All pictures count under the API `image`. Steps are an
 * agent's further requests after a prompt, and asides short answers that come along with one, such as a title.
 */
const COUNT_COLUMNS = ['messages', 'tokens', 'images', 'steps', 'asides'] as const
export type UsageCounts = Record<(typeof COUNT_COLUMNS)[number], number>

/** What can have a limit. If several are reached, the first one here is reported. `all` counts the messages to all APIs. */
const LIMITS = ['steps', 'asides', 'all', 'messages', 'tokens', 'images'] as const
/** Somebody's use of one API today, or the limits for it, where 0 means unlimited. */
type DailyCounts = Record<(typeof LIMITS)[number], number>

/** Where somebody's use of an API in a day is counted. */
export interface UsageKey {
  uid: string
  day: number
  api: string
}

const SHARED_USAGE_PREFIX = 'let-in-by/'
/** The id under which the use of all accounts with this sponsor is counted together, apart from the sponsor's own. */
export const sharedUsageId = (uid: string) => SHARED_USAGE_PREFIX + uid
/**
 * SQL: the account to which statistics assign a row of `usage`. The use of sponsored accounts goes to their sponsor. Without
 * the cast, the database can't use an index to compare the result with ids, and reads a whole table for each row.
 */
export const USAGE_OWNER_SQL = `cast(replace(uid, '${SHARED_USAGE_PREFIX}', '') as text)`

/** Days end at midnight UTC, for everybody. */
export const dayOf = (time: number) => Math.floor(time / 86_400_000)

/**
 * SQL for `DailyCounts`. Steps and asides are divided by the prompts to the same API, so that a thousand prompts to a model of
 * one's own make none free elsewhere. The 1 is for a prompt from the day before, whose title may still be on its way.
 */
const TODAY_SQL = `select coalesce(sum(messages), 0) as "all",
  coalesce(sum(iif(api = ?3, steps / (messages + 1), 0)), 0) as steps,
  coalesce(sum(iif(api = ?3, asides / (messages + 1), 0)), 0) as asides,
  coalesce(sum(iif(api = ?3, messages, 0)), 0) as messages, coalesce(sum(iif(api = ?3, tokens, 0)), 0) as tokens,
  coalesce(sum(iif(api = ?3, images, 0)), 0) as images
  from usage where day = ?1 and uid = ?2`

const countsIn = (used: Partial<UsageCounts>) => COUNT_COLUMNS.map(name => used[name] ?? 0)

const NO_LIMIT = Number.MAX_SAFE_INTEGER

/** Runs all statements of one moment in a single transaction, in order: each transaction waits for the disk or a server. */
const batchWrites = (store: Store) => {
  let waiting: { statements: Statement[]; done(results: QueryResult[]): void; fail(error: unknown): void }[] = []
  const write = async () => {
    const batch = waiting
    waiting = []
    try {
      const results = await store.batch(
        batch.flatMap(({ statements }) => statements),
        'write',
      )
      for (const { statements, done } of batch) done(results.splice(0, statements.length))
    } catch (error) {
      for (const { fail } of batch) fail(error)
    }
  }
  return (...statements: Statement[]) =>
    new Promise<QueryResult[]>((done, fail) => {
      if (!waiting.length) setImmediate(write)
      waiting.push({ statements, done, fail })
    })
}

/** Counts what people use. The numbers are only in the database, so that limits hold for all copies of the service together. */
export const openUsage = async (store: Store, now = Date.now) => {
  // The key begins with the day, since statistics about everybody cover a few days.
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
  const fillOrg = 'update usage set org = (select org_id from members where members.uid = usage.uid)'
  await addColumn(store, 'usage', 'org text', fillOrg)
  const write = batchWrites(store)
  const underWay = new Set<Promise<unknown>>()

  return {
    /**
     * Adds `more` to somebody's use of today. If a number that would grow has reached its limit, it adds nothing and resolves to
     * the limit's name. A single statement checks and counts, so that two requests at once can't both be the last allowed one.
     */
    async add(
      { uid, orgId }: Pick<Member, 'uid' | 'orgId'>,
      api: string,
      more: Partial<UsageCounts>,
      limits: DailyCounts,
    ): Promise<UsageKey | keyof DailyCounts> {
      const day = dayOf(now())
      const growing = { ...more, all: more.messages }
      const bounds = LIMITS.map(name => (growing[name] && limits[name]) || NO_LIMIT)
      const [{ rowsAffected }, { rows }] = await write(
        [
          `insert into usage (day, uid, api, ${COUNT_COLUMNS.join(', ')}, org)
            select ?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9 from (${TODAY_SQL}) today
              where ${LIMITS.map((name, at) => `today."${name}" < ?${at + 10}`).join(' and ')}
            on conflict do update set ${COUNT_COLUMNS.map(name => `${name} = ${name} + excluded.${name}`).join(', ')},
              org = excluded.org`,
          [day, uid, api, ...countsIn(more), orgId, ...bounds],
        ],
        [TODAY_SQL, [day, uid, api]],
      )
      if (rowsAffected) return { uid, day, api }
      const [today] = rows
      return LIMITS.find((name, at) => today[name] >= bounds[at])!
    },

    /** Corrects what was counted earlier, on the day on which it was counted. Runs in the background. */
    correct({ uid, day, api }: UsageKey, more: Partial<UsageCounts>) {
      const correction = write([
        `update usage set messages = messages + ?4, tokens = max(tokens + ?5, 0), images = images + ?6, steps = steps + ?7,
          asides = asides + ?8
          where day = ?1 and uid = ?2 and api = ?3`,
        [day, uid, api, ...countsIn(more)],
      ])
        .catch(error => report('[service] Usage', error))
        .finally(() => underWay.delete(correction))
      underWay.add(correction)
    },

    /** Resolves when all corrections so far are stored. */
    async flush() {
      await Promise.all(underWay)
    },
  }
}

export type Usage = Awaited<ReturnType<typeof openUsage>>
