import * as v from 'valibot'
import type { NewTask, TaskBoard, TaskPerson } from '../../common/tasks'

/** The credentials for an account of a tool, by the names in `TASK_CREDENTIALS`. */
export type Credentials = Record<string, string>

export interface RequestOptions {
  /** Parameters of the address. Undefined ones are left out. */
  query?: Record<string, string | number | undefined>
  /** Sent as JSON. */
  body?: unknown
  /** Sent as the fields of a form. */
  form?: Record<string, string>
  /** Whether the request creates something, which may exist even if no answer comes. */
  isCreation?: boolean
}

/** Sends a request to a tool, and checks the response against the schema `answer`. */
export type AskTool = <S extends v.GenericSchema>(
  path: string,
  answer: S,
  question?: RequestOptions,
) => Promise<v.InferOutput<S>>

export interface Answer {
  status: number
  headers: Record<string, string | string[] | undefined>
  // biome-ignore lint/suspicious/noExplicitAny: each tool has errors in a form of its own
  body: any
}

/** A project tool, with all that is special about its API. */
export interface Tool {
  /** As people know it. */
  name: string
  /** The beginning of all its addresses. Credentials are sent nowhere else. */
  base(credentials: Credentials): string
  headers(credentials: Credentials): Record<string, string>
  /** Hosts of which one has the account. Connecting finds out which, and adds it to the credentials as `host`. */
  hosts?: string[]
  /** The most characters of a description. */
  maxDescriptionChars?: number
  /** Corrects the status of a response, for vendors that send a misleading one. */
  statusOf?(answer: Answer): number
  me(ask: AskTool): Promise<TaskPerson>
  boards(ask: AskTool): Promise<TaskBoard[]>
  members(ask: AskTool, boardId: string): Promise<TaskPerson[]>
  /** Resolves to the address of the new task. */
  create(ask: AskTool, task: NewTask, credentials: Credentials): Promise<string>
}

/* Schemas for parts of the responses. */
export const Id = v.pipe(v.union([v.string(), v.number()]), v.transform(String))
export const Text = v.nullish(v.string(), '')
export const listOf = <S extends v.GenericSchema>(entry: S) => v.nullish(v.array(entry), [])
export const Named = v.object({ id: Id, name: Text })
/** Like `Named`, for tools that call the name a title. */
export const Titled = v.pipe(
  v.object({ id: Id, title: Text }),
  v.transform(({ id, title }) => ({ id, name: title })),
)
/** The schema of a person, by the names that a tool has for these three fields. */
export const personSchema = (id: string, fullName: string, username: string) =>
  v.pipe(
    v.object({ [id]: Id, [fullName]: Text, [username]: Text }),
    v.transform(found => ({ id: found[id], fullName: found[fullName], username: found[username] })),
  )

/** Sends a GraphQL query or mutation, and resolves to the `fields` of its result. */
export const askGraphql = async <Fields extends v.ObjectEntries>(
  ask: AskTool,
  query: string,
  fields: Fields,
  variables = {},
  isCreation = false,
) => (await ask('', v.object({ data: v.object(fields) }), { body: { query, variables }, isCreation })).data

/** Joins two ids, such as those of a board and its list, for tools that later need both. `splitId` separates them again. */
export const joinIds = (board: string, list: string) => `${board}/${list}`
/** The lists of a board, with ids made by `joinIds`. */
export const listsOfBoard = (board: string, lists: { id: string; name: string }[]) =>
  lists.map(({ id, name }) => ({ id: joinIds(board, id), name }))
export const splitId = (id: string): [board: string, list: string] => {
  const at = id.indexOf('/')
  return at < 0 ? [id, ''] : [id.slice(0, at), id.slice(at + 1)]
}

/** The most boards that are loaded from tools where each needs requests of its own: nobody looks through more. */
export const MAX_BOARDS = 50

/** Reads pages until there is none left, or there are enough entries. */
export const allPages = async <T, Next>(
  read: (next?: Next) => Promise<{ entries: T[]; next?: Next | null }>,
  limit = 1000,
): Promise<T[]> => {
  const all: T[] = []
  let next: Next | null | undefined
  do {
    const page = await read(next ?? undefined)
    all.push(...page.entries)
    next = page.entries.length ? page.next : null
  } while (next && all.length < limit)
  return all.slice(0, limit)
}

/** Runs `work` for each thing, five at a time, since tools limit requests. */
export const mapInBatches = async <T, R>(things: T[], work: (thing: T) => Promise<R>): Promise<R[]> => {
  const done: R[] = []
  for (let at = 0; at < things.length; at += 5) done.push(...(await Promise.all(things.slice(at, at + 5).map(work))))
  return done
}

/** Noon of a day in UTC, which is on the same day in nearly all time zones. */
export const noonOf = (day: string) => `${day}T12:00:00.000Z`
