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

/** How long the tools of a server hold, in ms. */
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

/** Whether anybody answers there, even where pages may not read what they say. */
const isThere = async (url: string) => {
  const stop = new AbortController()
  const signal = AbortSignal.any([stop.signal, AbortSignal.timeout(5000)])
  const answered = await fetch(url, { mode: 'no-cors', credentials: 'omit', signal }).catch(() => null)
  stop.abort()
  return !!answered
}

/** The account's servers as they stand now, and the way to each of them. */
export const newListing = (keeper: Keeper, copy: Copy) => {
  const caller = { fetch, name: 'Velmora-Web', version: '1.0.0', changed }
  const client = newMcpClient(caller, { list: 12_000, call: 50_000 })
  const lists = new Map<string, { tools: Promise<McpTool[]>; until: number }>()
  /** What servers said when they asked for a sign-in, by address; until the next key. */
  const challenges = new Map<string, string>()
  /** Where this page was let in before, a failure is no refusal of pages. */
  const talked = new Set<string>()
  /** Null until the service has been asked. */
  let given: GivenServer[] | null = null
  let ended = false

  /** Does something with a server, with the account's key to it. */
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
      // A key that came from another device lets this one in too.
      challenges.delete(url)
      return tools
    })
    const list = { tools: asked, until: Date.now() + FRESH }
    lists.set(url, list)
    list.tools.catch(() => lists.get(url) === list && lists.delete(url))
    return list.tools
  }

  /** A server says by itself that it has other tools now. */
  function changed(url: string) {
    lists.delete(url)
    return Promise.all(state.mcpServers.filter(one => one.url === url && one.status === 'online').map(look))
  }

  /** Asks a server for its tools, unless they are fresh. What it had goes on being usable meanwhile. */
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

  /** Shows the servers that the account has now: its own first, which hide others of their name. */
  const show = async () => {
    const own = (await keeper.keep(({ servers }) => servers.filter(({ removedAt }) => !removedAt))) ?? []
    if (ended) return []
    const names = new Set(own.map(({ nome }) => nome))
    // The platform and the company may both give one of the same name.
    const org = (given ?? []).filter(({ nome, url }) => !names.has(nome) && isSafeAddress(url) && names.add(nome))
    const before = new Map(state.mcpServers.map(server => [server.nome, server]))
    state.mcpServers = [
      ...own.map(server => summaryOf(server, false)),
      ...org.map(server => summaryOf({ ...server, enabled: true }, true)),
    ].map(server => {
      const known = before.get(server.nome)
      // The same record, since somebody may be asking that server right now.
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
      // Right after the start, what the device knows is there before the service answers.
      if (!state.mcpServers.length) void lookAtAll()
      const asked = ask(distributedServers, {}, { timeout: PATIENCE })
      // Without an answer, what was given last still holds.
      const [answer] = await Promise.all([asked.catch(() => null), copy.pull(isAsked)])
      given = answer?.servers ?? given ?? []
      return lookAtAll()
    },
    /** Nothing that was learnt of a server holds any more: it has another key. */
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
