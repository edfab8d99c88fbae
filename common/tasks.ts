import * as v from 'valibot'
import { route, type Taken } from './route'

/** The project tools in which tasks can be made, each with what lets a person's service in. */
export const TASK_CREDENTIALS = {
  trello: ['apiKey', 'token'],
  clickup: ['token'],
  asana: ['token'],
  jira: ['domain', 'email', 'token'],
  monday: ['token'],
  notion: ['token'],
  todoist: ['token'],
  linear: ['token'],
  wrike: ['token'],
} as const
export type TaskProvider = keyof typeof TASK_CREDENTIALS

const provider = v.picklist(Object.keys(TASK_CREDENTIALS) as TaskProvider[])
const Id = v.pipe(v.string(), v.minLength(1), v.maxLength(300))

/** A key as it stands in a header: whatever else was copied along is a mistake. */
const Credential = v.optional(
  v.pipe(
    v.string(),
    v.trim(),
    v.maxLength(1000),
    v.regex(/^[!#-~]+$/, 'As credenciais têm um caractere que não faz parte delas. Copie-as de novo.'),
  ),
)

/** Whose connection is used: the person's own, or their organisation's. */
export type TaskSource = 'user' | 'org'

/** What somebody has of one tool. */
export interface TaskConnection {
  connected: boolean
  /** The one in force. */
  source?: TaskSource
  hasOrg: boolean
  orgUsername: string
  hasOwn: boolean
  ownUsername: string
}

interface TaskStatus {
  /** Whether the account may make tasks at all. */
  feature: boolean
  connected: boolean
  firstConnected?: TaskProvider
  apps: Partial<Record<TaskProvider, TaskConnection>>
}

export interface TaskPerson {
  id: string
  fullName: string
  /** What the tool tells people apart by: a user name where it has some, else an address. */
  username: string
}

/** Where a task can go. What tools call a list varies: a column, a section, a state, a kind of task. */
export interface TaskBoard {
  id: string
  name: string
  lists: { id: string; name: string }[]
}

export interface TaskMeta {
  boards: TaskBoard[]
  /** The person's organisation; empty without one. */
  orgName: string
  /** Whose connection is used. */
  me: TaskPerson
  source: TaskSource
}

export const taskStatus = route('/task/status').answers<TaskStatus>()
export const taskMeta = route('/task/meta', { provider }).answers<TaskMeta>()
export const taskMembers = route('/task/board-members', { provider, boardId: Id }).answers<{
  members: TaskPerson[]
}>()

/**
 * Makes a task. Refused with status 504 where nobody knows whether the tool has made it: any other refusal says that it
 * hasn't.
 */
export const createTask = route('/task/create', {
  provider,
  listId: Id,
  title: v.pipe(
    v.string(),
    v.transform(title => title.replace(/\s+/g, ' ').trim()),
    v.minLength(1, 'Dê um título à task.'),
    v.maxLength(250),
  ),
  desc: v.string(),
  memberIds: v.pipe(v.array(Id), v.maxLength(20)),
  due: v.optional(v.pipe(v.string(), v.isoDate())),
}).answers<{ title: string; url: string }>()
export type NewTask = Omit<Taken<typeof createTask.body>, 'provider'>

/** A tool, and what lets the service in: each has some of these. */
export const TaskAccount = { provider, apiKey: Credential, token: Credential, domain: Credential, email: Credential }

/** Connects the person's own account of a tool, once that has let the service in. */
export const connectTasks = route('/task/connect', TaskAccount).answers<{ username: string }>()
export const disconnectTasks = route('/task/disconnect', { provider }).answers()
export const preferTasks = route('/task/prefer', {
  provider,
  use: v.picklist(['user', 'org'] satisfies TaskSource[]),
}).answers()
