import * as v from 'valibot'
import type { NewTask, TaskBoard, TaskPerson } from '../../common/tasks'

/** What lets the service into somebody's account of a tool, by the names of `TASK_CREDENTIALS`. */
export type Credentials = Record<string, string>

export interface Question {
  /** Values of the address; those without one are left out. */
  query?: Record<string, string | number | undefined>
  /** What is sent, as JSON. */
  body?: unknown
  /** What is sent, as the fields of a form. */
  form?: Record<string, string>
  /** It makes something: without an answer, nobody knows whether it is there. */
  makes?: boolean
}

/** Asks a tool, and reads its answer as this schema has it. */
export type Ask = <S extends v.GenericSchema>(path: string, answer: S, question?: Question) => Promise<v.InferOutput<S>>

export interface Answer {
  status: number
  headers: Record<string, string | string[] | undefined>
  // biome-ignore lint/suspicious/noExplicitAny: a refusal of any form
  body: any
}

/** One project tool, as its vendor describes it. */
export interface Tool {
  /** As people know it. */
  name: string
  /** The start of all its addresses. Credentials go nowhere else. */
  base(credentials: Credentials): string
  headers(credentials: Credentials): Record<string, string>
  /** Hosts of which one has the account: connecting finds out which, and keeps it as `host`. */
  hosts?: string[]
  /** How many characters a description may have. */
  longest?: number
  /** The status that an answer should have, where the vendor gives it another one. */
  statusOf?(answer: Answer): number
  me(ask: Ask): Promise<TaskPerson>
  boards(ask: Ask): Promise<TaskBoard[]>
  members(ask: Ask, boardId: string): Promise<TaskPerson[]>
  /** Answers where people find the new task. */
  create(ask: Ask, task: NewTask, credentials: Credentials): Promise<string>
}

/* Pieces of the answers. */
export const Id = v.pipe(v.union([v.string(), v.number()]), v.transform(String))
export const Text = v.nullish(v.string(), '')
export const listOf = <S extends v.GenericSchema>(entry: S) => v.nullish(v.array(entry), [])
export const Named = v.object({ id: Id, name: Text })
/** The same where a tool calls it a title. */
export const Titled = v.pipe(
  v.object({ id: Id, title: Text }),
  v.transform(({ id, title }) => ({ id, name: title })),
)
/** Somebody, by what a tool calls their id, their name, and what it tells people apart by. */
export const personBy = (id: string, fullName: string, username: string) =>
  v.pipe(
    v.object({ [id]: Id, [fullName]: Text, [username]: Text }),
    v.transform(found => ({ id: found[id], fullName: found[fullName], username: found[username] })),
  )

/** Asks a tool that speaks GraphQL for these fields, at its one address. */
export const graph = async <Fields extends v.ObjectEntries>(
  ask: Ask,
  query: string,
  fields: Fields,
  variables = {},
  makes = false,
) => (await ask('', v.object({ data: v.object(fields) }), { body: { query, variables }, makes })).data

/** A task's list where the tool wants to know the board too. */
export const within = (board: string, list: string) => `${board}/${list}`
/** The lists of a board, by such ids. */
export const listsWithin = (board: string, lists: { id: string; name: string }[]) =>
  lists.map(({ id, name }) => ({ id: within(board, id), name }))
export const parted = (id: string): [board: string, list: string] => {
  const at = id.indexOf('/')
  return at < 0 ? [id, ''] : [id.slice(0, at), id.slice(at + 1)]
}

/** Nobody looks through more, and each may cost requests of its own. */
export const MOST_BOARDS = 50

/** Reads pages until there is none left, or there are enough entries. */
export const allPages = async <T, Next>(
  read: (next?: Next) => Promise<{ entries: T[]; next?: Next | null }>,
  enough = 1000,
): Promise<T[]> => {
  const all: T[] = []
  let next: Next | null | undefined
  do {
    const page = await read(next ?? undefined)
    all.push(...page.entries)
    next = page.entries.length ? page.next : null
  } while (next && all.length < enough)
  return all.slice(0, enough)
}

/** Does the same for several things, a few at a time: tools count requests. */
export const forEach = async <T, R>(things: T[], work: (thing: T) => Promise<R>): Promise<R[]> => {
  const done: R[] = []
  for (let at = 0; at < things.length; at += 5) done.push(...(await Promise.all(things.slice(at, at + 5).map(work))))
  return done
}

/** A day as an instant that is the same day everywhere where people live. */
export const noonOf = (day: string) => `${day}T12:00:00.000Z`
