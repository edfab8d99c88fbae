import {
  connectTasks,
  createTask,
  disconnectTasks,
  preferTasks,
  TASK_CREDENTIALS,
  type TaskConnection,
  type TaskPerson,
  type TaskProvider,
  type TaskSource,
  taskMembers,
  taskMeta,
  taskStatus,
} from '../../common/tasks'
import { Refusal } from '../api/refusal'
import { addRoute, type Backend, type Caller } from '../api/route'
import { openKeyBox } from '../models/keys'
import type { OutsideFetch } from '../models/outside-fetch'
import { type ConnectionOwner, openConnections } from './connections'

/** The name by which people recognise an account. */
export const nameOf = (person?: TaskPerson) => person?.username || person?.fullName || ''

const expired = () => new Refusal(409, 'Este formulário expirou. Digite /task de novo para recomeçar.')

/** Routes for creating tasks in the project tools of people and their organisations. */
export const addTasks = async (backend: Backend, outside: OutsideFetch) => {
  const { store, settings, access } = backend
  const keys = openKeyBox(settings.data, 'task-keys')
  const connections = await openConnections(store, keys, outside)
  await store.makeTables({
    task_choices: 'uid text not null, provider text not null, source text not null, primary key (uid, provider)',
  })

  const ownerOf = ({ uid, member }: Caller, source: TaskSource): ConnectionOwner | null =>
    source === 'user' ? `person:${uid}` : member?.orgId ? `org:${member.orgId}` : null

  const hasTaskFeature = async ({ member }: Caller) => (await access.rightsOf(member!)).features.task

  /** The caller's connection to each tool. Their own is used before the organisation's, unless they chose that one. */
  const appsOf = async (caller: Caller) => {
    const org = ownerOf(caller, 'org')
    const [own, ofOrg, choices] = await Promise.all([
      connections.of(`person:${caller.uid}`),
      org ? connections.of(org) : new Map<TaskProvider, TaskPerson>(),
      store.execute('select provider, source from task_choices where uid = ?', [caller.uid]),
    ])
    const chosen = new Map(choices.rows.map(({ provider, source }) => [provider, source]))
    const connectionOf = (provider: TaskProvider): TaskConnection => {
      const [hasOwn, hasOrg] = [own.has(provider), ofOrg.has(provider)]
      const source = hasOwn && !(hasOrg && chosen.get(provider) === 'org') ? 'user' : hasOrg ? 'org' : undefined
      return {
        connected: !!source,
        source,
        hasOrg,
        orgUsername: nameOf(ofOrg.get(provider)),
        hasOwn,
        ownUsername: nameOf(own.get(provider)),
      }
    }
    return (Object.keys(TASK_CREDENTIALS) as TaskProvider[]).map(id => ({ id, ...connectionOf(id) }))
  }

  /** Opens the connection `named`, or else the one that the caller uses for a tool. */
  const openConnection = async (caller: Caller, provider: TaskProvider, named?: TaskSource) => {
    if (!(await hasTaskFeature(caller))) throw new Refusal(403, 'O comando /task está desativado para a sua conta.')
    const app = (await appsOf(caller)).find(({ id }) => id === provider)!
    if (named === 'org' && !app.hasOrg) throw expired()
    const source = named ?? app.source ?? 'user'
    return { source, ...(await connections.open(ownerOf(caller, source)!, provider)) }
  }

  addRoute(backend, taskStatus, {}, async (_, caller) => {
    const apps = await appsOf(caller)
    const first = apps.find(({ connected }) => connected)?.id
    return {
      feature: await hasTaskFeature(caller),
      connected: !!first,
      firstConnected: first,
      apps: Object.fromEntries(apps.map(({ id, ...connection }) => [id, connection])),
    }
  })

  addRoute(backend, taskMeta, {}, async ({ provider }, caller) => {
    const { tool, credentials, boards, me, source } = await openConnection(caller, provider)
    const { orgId } = caller.member!
    const organisation = orgId ? await access.organisations.get(orgId) : null
    return { boards: await boards(), orgName: organisation?.name ?? '', me, source, site: tool.base(credentials) }
  })

  addRoute(backend, taskMembers, {}, async ({ provider, source, boardId }, caller) => {
    const { tool, ask } = await openConnection(caller, provider, source)
    return { members: await tool.members(ask, boardId) }
  })

  addRoute(
    backend,
    createTask,
    { limit: 256 * 1024, once: true },
    async ({ provider, source, site, ...task }, caller) => {
      const { tool, ask, credentials } = await openConnection(caller, provider, source)
      if (site && site !== tool.base(credentials)) throw expired()
      if (task.desc.length > (tool.maxDescriptionChars ?? Number.POSITIVE_INFINITY)) {
        throw new Refusal(400, 'A descrição é longa demais para o {app}: o limite é {n} caracteres.', {
          app: tool.name,
          n: tool.maxDescriptionChars!,
        })
      }
      return { title: task.title, url: await tool.create(ask, task, credentials) }
    },
  )

  addRoute(backend, connectTasks, {}, async ({ provider, ...fields }, { uid }) => ({
    username: nameOf(await connections.connect(`person:${uid}`, provider, fields)),
  }))

  addRoute(backend, disconnectTasks, {}, ({ provider }, { uid }) => connections.disconnect(`person:${uid}`, provider))

  addRoute(backend, preferTasks, {}, async ({ provider, use }, { uid }) => {
    await store.execute('insert or replace into task_choices values (?, ?, ?)', [uid, provider, use])
  })

  return connections
}
