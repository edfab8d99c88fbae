import { isSafeAddress } from '../../../common/mcp/address'
import { newMcpClient, type Server } from '../../../common/mcp/client'
import { McpFailure } from '../../../common/mcp/failure'
import { type AccountCopy, withKey } from '../../../common/mcp/keys'
import { distributedServers, type OwnServer, type ReceivedServer } from '../../../common/mcp/servers'
import type { McpStore } from '../../../common/mcp/store'
import type { McpServerSummary, McpTool } from '../../../common/mcp/summary'
import { callService } from '../../account/call-service'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { SERVICE_TIMEOUT_MS } from './account-copy'
import { readableError } from './readable-error'

/** How long a server's list of tools is cached, in ms. */
const FRESH_MS = 300_000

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
const isReachable = async (url: string) => {
  const stop = new AbortController()
  const signal = AbortSignal.any([stop.signal, AbortSignal.timeout(5000)])
  const answered = await fetch(url, { mode: 'no-cors', credentials: 'omit', signal }).catch(() => null)
  stop.abort()
  return !!answered
}

/** Keeps `state.mcpServers` up to date, and connects to each server. */
export const newServerList = (store: McpStore, copy: AccountCopy) => {
  const caller = { fetch, name: 'Velmora-Web', version: '1.0.0', changed }
  const client = newMcpClient(caller, { list: 12_000, call: 50_000 })
  const lists = new Map<string, { tools: Promise<McpTool[]>; until: number }>()
  /** The `WWW-Authenticate` headers of servers that require a sign-in, by URL. Deleted when there is a new key. */
  const challenges = new Map<string, string>()
  /** Servers that have responded to this page before. If one fails later, it isn't because of CORS. */
  const reached = new Set<string>()
  /** The servers that the service distributes; null until it was asked. */
  let distributed: ReceivedServer[] | null = null
  let ended = false

  /** Runs `work` with a server and the account's key to it. */
  const withServer = async <Result>(url: string, work: (server: Server) => Promise<Result>) => {
    try {
      const result = await withKey(store, url, copy, work)
      reached.add(url)
      return result
    } catch (error) {
      const reason = error instanceof McpFailure && error.reason
      if (reason === 'login') challenges.set(url, (error as McpFailure).details.challenge ?? '')
      if (reason === 'unreachable' && !reached.has(url) && (await isReachable(url))) throw new McpFailure('closed')
      throw error
    }
  }

  const toolsAt = (url: string) => {
    const cached = lists.get(url)
    if (cached && cached.until > Date.now()) return cached.tools
    const tools = withServer(url, client.tools).then(tools => {
      // The server has accepted the key, which may have come from another device.
      challenges.delete(url)
      return tools
    })
    const list = { tools, until: Date.now() + FRESH_MS }
    lists.set(url, list)
    list.tools.catch(() => lists.get(url) === list && lists.delete(url))
    return list.tools
  }

  /** Called when a server announces that its tools have changed. */
  function changed(url: string) {
    lists.delete(url)
    return Promise.all(state.mcpServers.filter(one => one.url === url && one.status === 'online').map(refresh))
  }

  /** Updates a server's state and tools, unless these are fresh. The old tools stay usable meanwhile. */
  const refresh = async (server: McpServerSummary) => {
    if (server.status !== 'online') server.status = 'conectando'
    redraw()
    try {
      const tools = await toolsAt(server.url)
      Object.assign(server, { status: 'online', erro: null, tools })
    } catch (error) {
      const { message, precisaAuth } = readableError(error)
      const erro = precisaAuth ? t('precisa de login no provedor') : message || t('erro de conexão')
      Object.assign(server, { status: 'erro', erro, tools: [] })
    }
    server.precisaAuth = challenges.has(server.url)
    redraw()
  }

  /** Updates the list of servers: first the account's own, which hide distributed ones with the same name. */
  const show = async () => {
    const own = (await store.withData(({ servers }) => servers.filter(({ removedAt }) => !removedAt))) ?? []
    if (ended) return []
    const names = new Set(own.map(({ nome }) => nome))
    // The platform and the organisation may both distribute a server with the same name.
    const org = (distributed ?? []).filter(({ nome, url }) => !names.has(nome) && isSafeAddress(url) && names.add(nome))
    const previous = new Map(state.mcpServers.map(server => [server.nome, server]))
    state.mcpServers = [
      ...own.map(server => summaryOf(server, false)),
      ...org.map(server => summaryOf({ ...server, enabled: true }, true)),
    ].map(server => {
      const existing = previous.get(server.nome)
      // Keeps the object, since `refresh` may be changing it right now.
      return existing?.id === server.id && existing.enabled === server.enabled && existing.org === server.org
        ? existing
        : server
    })
    state.mcpIsListed = !!distributed
    redraw()
    return state.mcpServers
  }

  const refreshAll = async () => {
    const servers = await show()
    await Promise.all(servers.filter(({ enabled }) => enabled).map(refresh))
    return servers
  }

  return {
    client,
    challenges,
    withServer,
    refresh,
    show,
    async list(isAsked?: boolean) {
      // Right after the start, the servers that this device knows show before the service responds.
      if (!state.mcpServers.length) void refreshAll()
      const request = callService(distributedServers, {}, { timeout: SERVICE_TIMEOUT_MS })
      // If the request fails, the last list stays.
      const [answer] = await Promise.all([request.catch(() => null), copy.pull(isAsked)])
      distributed = answer?.servers ?? distributed ?? []
      return refreshAll()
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
