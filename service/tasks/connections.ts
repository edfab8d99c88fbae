import { TASK_CREDENTIALS, type TaskBoard, type TaskPerson, type TaskProvider } from '../../common/tasks'
import { Refusal } from '../api/refusal'
import type { KeyBox } from '../models/keys'
import type { OutsideFetch } from '../models/outside-fetch'
import type { Store } from '../store'
import { newAskTool } from './ask-tool'
import type { AskTool, Credentials, Tool } from './tool'
import { TOOLS } from './tools'

/** The owner of a connection: a person, or an organisation that shares it with its members. */
export type ConnectionOwner = `person:${string}` | `org:${string}`

/** How long boards are cached, in ms: some tools allow few requests for them. */
const BOARDS_FRESH_MS = 60_000

/** The accounts in project tools, of people and of organisations. Their credentials are encrypted and go to the tool alone. */
export const openConnections = async (store: Store, keys: KeyBox, outside: OutsideFetch) => {
  await store.makeTables({
    task_connections:
      'owner text not null, provider text not null, sealed text not null, me text not null, primary key (owner, provider)',
  })
  /** Cached boards, by encrypted credentials. These change with each new connection, even in another copy of the service. */
  const cachedBoards = new Map<string, Promise<TaskBoard[]>>()

  const boardsOf = (sealed: string, tool: Tool, ask: AskTool) => {
    const found = cachedBoards.get(sealed) ?? tool.boards(ask)
    if (cachedBoards.has(sealed)) return found
    cachedBoards.set(sealed, found)
    const forget = () => cachedBoards.delete(sealed)
    // An empty list isn't cached, since the person will add a board and look again.
    found.then(boards => (boards.length ? setTimeout(forget, BOARDS_FRESH_MS).unref() : forget()), forget)
    return found
  }

  /** Asks the tool whose credentials they are, and finds out which of its hosts has the account. */
  const tryOut = async (tool: Tool, given: Credentials) => {
    const hosts = tool.hosts ?? ['']
    for (const [at, host] of hosts.entries()) {
      const credentials = host ? { ...given, host } : given
      try {
        return { credentials, me: await tool.me(newAskTool(outside, tool, credentials)) }
      } catch (error) {
        if (at === hosts.length - 1) throw error
      }
    }
    throw new Error(`${tool.name} has no address`)
  }

  return {
    /** The accounts that an owner has connected, by tool. */
    async of(owner: ConnectionOwner): Promise<Map<TaskProvider, TaskPerson>> {
      const { rows } = await store.execute('select provider, me from task_connections where owner = ?', [owner])
      return new Map(rows.map(({ provider, me }) => [provider, JSON.parse(me)]))
    },
    /** Opens a connection, to send requests to the tool. */
    async open(owner: ConnectionOwner, provider: TaskProvider) {
      const sql = 'select sealed, me from task_connections where owner = ? and provider = ?'
      const [row] = (await store.execute(sql, [owner, provider])).rows
      const tool = TOOLS[provider]
      const boundTo = `${owner}/${provider}`
      const decrypted = row && keys.open(row.sealed, boundTo)
      if (!decrypted)
        throw new Refusal(409, 'Conecte de novo a conta do {app} em Configurações → Integrações.', { app: tool.name })
      const credentials: Credentials = JSON.parse(decrypted)
      const ask = newAskTool(outside, tool, credentials, owner.startsWith('org:'))
      return {
        tool,
        /** The person that the account belongs to. */
        me: JSON.parse(row.me) as TaskPerson,
        ask,
        credentials,
        /** All boards, with the lists in which tasks can be created. */
        boards: () => boardsOf(row.sealed, tool, ask),
      }
    },
    /** Stores credentials once the tool has accepted them, and replaces earlier ones. */
    async connect(owner: ConnectionOwner, provider: TaskProvider, fields: Record<string, string | undefined>) {
      const names: readonly string[] = TASK_CREDENTIALS[provider]
      if (names.some(name => !fields[name])) throw new Refusal(400, 'Preencha todos os campos.')
      const given = Object.fromEntries(names.map(name => [name, fields[name]!]))
      const { credentials, me } = await tryOut(TOOLS[provider], given)
      const boundTo = `${owner}/${provider}`
      await store.execute('insert or replace into task_connections values (?, ?, ?, ?)', [
        owner,
        provider,
        keys.seal(JSON.stringify(credentials), boundTo),
        JSON.stringify(me),
      ])
      return me
    },
    async disconnect(owner: ConnectionOwner, provider: TaskProvider) {
      await store.execute('delete from task_connections where owner = ? and provider = ?', [owner, provider])
    },
  }
}

export type Connections = Awaited<ReturnType<typeof openConnections>>
