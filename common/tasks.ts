import * as v from 'valibot'
import { route, type ValidBody } from './route'

/** The project tools in which tasks can be created, each with the credentials that it needs. */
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

/** Only characters that a header can carry: any other was copied by mistake. */
const Credential = v.optional(
  v.pipe(
    v.string(),
    v.trim(),
    v.maxLength(1000),
    v.regex(/^[!#-~]+$/, 'As credenciais têm um caractere que não faz parte delas. Copie-as de novo.'),
  ),
)

/** Whose account at the tool is used: the person's own, or their organisation's. */
export type TaskSource = 'user' | 'org'
const source = v.picklist(['user', 'org'] satisfies TaskSource[])
/** The connection that a task under review names. Without it, the one that the person uses now. */
const namedSource = v.optional(source)

/** A person's connections to one tool. */
export interface TaskConnection {
  connected: boolean
  /** The connection that is used. */
  source?: TaskSource
  hasOrg: boolean
  orgUsername: string
  hasOwn: boolean
  ownUsername: string
}

interface TaskStatus {
  /** Whether the account may create tasks. */
  feature: boolean
  connected: boolean
  firstConnected?: TaskProvider
  apps: Partial<Record<TaskProvider, TaskConnection>>
}

export interface TaskPerson {
  id: string
  fullName: string
  /** The user name, or an e-mail address at tools without user names. */
  username: string
}

/** A place for tasks. Its lists are columns, sections, states or kinds of task, depending on the tool. */
export interface TaskBoard {
  id: string
  name: string
  lists: { id: string; name: string }[]
}

export interface TaskMeta {
  boards: TaskBoard[]
  /** The name of the person's organisation; empty if they have none. */
  orgName: string
  /** The person as the tool knows them. */
  me: TaskPerson
  source: TaskSource
  /** The address of the tool's API. Each Jira site has its own. */
  site: string
}

export const taskStatus = route('/task/status').answers<TaskStatus>()
export const taskMeta = route('/task/meta', { provider }).answers<TaskMeta>()
export const taskMembers = route('/task/board-members', { provider, source: namedSource, boardId: Id }).answers<{
  members: TaskPerson[]
}>()

/** Creates a task. After status 504 the task may exist, so a retry could create another; after other errors it doesn't. */
export const createTask = route('/task/create', {
  provider,
  source: namedSource,
  /** The site whose list it is. Another one may have a list with the same id. */
  site: v.optional(v.string()),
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
export type NewTask = Omit<ValidBody<typeof createTask.body>, 'provider' | 'source' | 'site'>

/** The credentials for a tool, which needs only some of them: see `TASK_CREDENTIALS`. */
export const TaskAccount = { provider, apiKey: Credential, token: Credential, domain: Credential, email: Credential }

/** Connects the person's own account, after checking that the tool accepts it. */
export const connectTasks = route('/task/connect', TaskAccount).answers<{ username: string }>()
export const disconnectTasks = route('/task/disconnect', { provider }).answers()
export const preferTasks = route('/task/prefer', { provider, use: source }).answers()
