import { isSafeAddress } from '../../../common/mcp/address'
import { newMcpClient, type Server } from '../../../common/mcp/client'
import { McpFailure } from '../../../common/mcp/failure'
import type { Keeper } from '../../../common/mcp/kept'
import { type Copy, withKey } from '../../../common/mcp/keys'
import { distributedServers, type GivenServer, type OwnServer } from '../../../common/mcp/servers'
import type { McpServerSummary, McpTool } from '../../../common/mcp/summary'
import { ask } from '../../account/ask'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { PATIENCE } from './copy'
import { problemOf } from './problem'

/** How long a server's list of tools is cached, in ms. */
const FRESH = 300_000

const summaryOf = (
  { nome, url, enabled, addedAt = 0 }: Pick<OwnServer, 'nome' | 'url' | 'enabled' | 'addedAt'>,
  org: boolean,
): McpServerSummary => ({
  nome,
  id: `${addedAt} ${url}`,
  url,
  command: '',
  args: [],
  org,
  enabled,
  precisaAuth: false,
  status: enabled ? 'conectando' : 'parado',
  erro: null,
  tools: [],
})

/** Whether a server responds at all, even if CORS hides the response from this page. */
const isThere = async (url: string) => {
  const stop = new AbortController()
  const signal = AbortSignal.any([stop.signal, AbortSignal.timeout(5000)])
  const answered = await fetch(url, { mode: 'no-cors', credentials: 'omit', signal }).catch(() => null)
  stop.abort()
  return !!answered
}

/** Keeps `state.mcpServers` up to date, and connects to each server. */
export const newListing = (keeper: Keeper, copy: Copy) => {
  const caller = { fetch, name: 'Velmora-Web', version: '1.0.0', changed }
  const client = newMcpClient(caller, { list: 12_000, call: 50_000 })
  const lists = new Map<string, { tools: Promise<McpTool[]>; until: number }>()
  /** The `WWW-Authenticate` headers of servers that require a sign-in, by URL. Deleted when there is a new key. */
  const challenges = new Map<string, string>()
  /** Servers that have responded to this page before. If one fails later, it isn't because of CORS. */
  const talked = new Set<string>()
  /** The servers that the service distributes; null until it was asked. */
  let given: GivenServer[] | null = null
  let ended = false

  /** Runs `work` with a server and the account's key to it. */
  const using = async <Result>(url: string, work: (server: Server) => Promise<Result>) => {
    try {
      const result = await withKey(keeper, url, copy, work)
      talked.add(url)
      return result
    } catch (error) {
      const reason = error instanceof McpFailure && error.reason
      if (reason === 'login') challenges.set(url, (error as McpFailure).details.challenge ?? '')
      if (reason === 'unreachable' && !talked.has(url) && (await isThere(url))) throw new McpFailure('closed')
      throw error
    }
  }

  const toolsAt = (url: string) => {
    const known = lists.get(url)
    if (known && known.until > Date.now()) return known.tools
    const asked = using(url, client.tools).then(tools => {
      // The server has accepted the key, which may have come from another device.
      challenges.delete(url)
      return tools
    })
    const list = { tools: asked, until: Date.now() + FRESH }
    lists.set(url, list)
    list.tools.catch(() => lists.get(url) === list && lists.delete(url))
    return list.tools
  }

  /** Called when a server announces that its tools have changed. */
  function changed(url: string) {
    lists.delete(url)
    return Promise.all(state.mcpServers.filter(one => one.url === url && one.status === 'online').map(look))
  }

  /** Updates a server's state and tools, unless these are fresh. The old tools stay usable meanwhile. */
  const look = async (server: McpServerSummary) => {
    if (server.status !== 'online') server.status = 'conectando'
    redraw()
    try {
      const tools = await toolsAt(server.url)
      Object.assign(server, { status: 'online', erro: null, tools })
    } catch (error) {
      const { message, precisaAuth } = problemOf(error)
      const erro = precisaAuth ? t('precisa de login no provedor') : message || t('erro de conexão')
      Object.assign(server, { status: 'erro', erro, tools: [] })
    }
    server.precisaAuth = challenges.has(server.url)
    redraw()
  }

  /** Updates the list of servers: first the account's own, which hide distributed ones with the same name. */
  const show = async () => {
    const own = (await keeper.keep(({ servers }) => servers.filter(({ removedAt }) => !removedAt))) ?? []
    if (ended) return []
    const names = new Set(own.map(({ nome }) => nome))
    // The platform and the organisation may both distribute a server with the same name.
    const org = (given ?? []).filter(({ nome, url }) => !names.has(nome) && isSafeAddress(url) && names.add(nome))
    const before = new Map(state.mcpServers.map(server => [server.nome, server]))
    state.mcpServers = [
      ...own.map(server => summaryOf(server, false)),
      ...org.map(server => summaryOf({ ...server, enabled: true }, true)),
    ].map(server => {
      const known = before.get(server.nome)
      // Keeps the object, since `look` may be changing it right now.
      return known?.id === server.id && known.enabled === server.enabled && known.org === server.org ? known : server
    })
    state.mcpIsListed = !!given
    redraw()
    return state.mcpServers
  }

  const lookAtAll = async () => {
    const servers = await show()
    await Promise.all(servers.filter(({ enabled }) => enabled).map(look))
    return servers
  }

  return {
    client,
    challenges,
    using,
    look,
    show,
    async list(isAsked?: boolean) {
      // Right after the start, the servers that this device knows show before the service responds.
      if (!state.mcpServers.length) void lookAtAll()
      const asked = ask(distributedServers, {}, { timeout: PATIENCE })
      // If the request fails, the last list stays.
      const [answer] = await Promise.all([asked.catch(() => null), copy.pull(isAsked)])
      given = answer?.servers ?? given ?? []
      return lookAtAll()
    },
    /** Clears everything cached about a server, after its key has changed. */
    forget(url: string) {
      lists.delete(url)
      challenges.delete(url)
      client.forget(url)
    },
    end() {
      ended = true
    },
  }
}
