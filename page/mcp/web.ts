import { isSafeAddress } from '../../common/mcp/address'
import { newMcpClient, type Server, type Tool } from '../../common/mcp/client'
import { McpFailure } from '../../common/mcp/failure'
import { distributedServers, type OwnServer } from '../../common/mcp/servers'
import { ask } from '../account/ask'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import type { McpServerSummary, McpTool, VelmoraMcp } from './bridge'
import { newCopy } from './copy'
import { type Kept, withKept } from './kept'
import { asKey, withKey } from './keys'
import { beginLogin, signedIn } from './login'
import { problemOf } from './problem'

/* The browser itself talks to the tool servers: nothing of it passes through the service. */

/** How long the tools of a server hold, in ms. */
const FRESH = 300_000
/** The most servers that people add. */
const MOST = 10

const summaryOf = ({ nome, url, enabled }: OwnServer, org: boolean, before?: McpServerSummary): McpServerSummary => {
  const stands = { nome, url, command: '', args: [], org, enabled, precisaAuth: false, erro: null }
  // What is asked again goes on being usable meanwhile.
  if (enabled && before?.url === url && before.status === 'online') return { ...before, ...stands }
  return { ...stands, status: enabled ? 'conectando' : 'parado', tools: [] }
}

const UNREACHABLE = 'o provedor não aceita chamadas do navegador (CORS) — cole um token ou use o desktop'
const unlessUnreachable = (error: unknown) => {
  if (error instanceof McpFailure && error.reason === 'unreachable') throw error
}

const toolOf = ({ name, description, inputSchema }: Tool): McpTool => ({
  nome: name,
  descricao: description,
  schema: inputSchema,
})

/** The way to tool servers for the signed-in account. `end` stops it before another one signs in. */
export const newWebMcp = (account: string): VelmoraMcp & { end(): void } => {
  const client = newMcpClient({ fetch, name: 'Velmora-Web', version: '1.0.0' }, { list: 12_000, call: 50_000 })
  const copy = newCopy(account)
  const lists = new Map<string, { tools: Promise<Tool[]>; until: number }>()
  /** What servers said when they asked for a sign-in, by address. */
  const challenges = new Map<string, string>()
  let ended = false

  const using = async <Result>(url: string, work: (server: Server) => Promise<Result>) => {
    try {
      return await withKey(account, url, work)
    } catch (error) {
      if (error instanceof McpFailure && error.reason === 'login') challenges.set(url, error.details.challenge ?? '')
      throw error
    }
  }

  const toolsAt = (url: string) => {
    const known = lists.get(url)
    if (known && known.until > Date.now()) return known.tools
    const list = { tools: using(url, client.tools), until: Date.now() + FRESH }
    lists.set(url, list)
    list.tools.catch(() => lists.get(url) === list && lists.delete(url))
    return list.tools
  }

  const look = async (server: McpServerSummary) => {
    try {
      const tools = (await toolsAt(server.url)).map(toolOf)
      Object.assign(server, { status: 'online', tools })
    } catch (error) {
      const { message, precisaAuth } = problemOf(error)
      const erro = precisaAuth ? t('precisa de login no provedor') : message || t('erro de conexão')
      Object.assign(server, { status: 'erro', tools: [], precisaAuth, erro })
    }
    redraw()
  }

  const list = async () => {
    const [given] = await Promise.all([ask(distributedServers, {}).catch(() => null), copy.pull()])
    const own = (await withKept(account, ({ servers }) => servers.filter(({ removedAt }) => !removedAt))) ?? []
    if (ended) return []
    const names = new Set(own.map(({ nome }) => nome))
    const org = given?.servers.filter(({ nome, url }) => !names.has(nome) && isSafeAddress(url)) ?? []
    const before = new Map(state.mcpServers.map(server => [server.nome, server]))
    const servers = [
      ...own.map(server => summaryOf(server, false, before.get(server.nome))),
      ...org.map(server => summaryOf({ ...server, enabled: true }, true, before.get(server.nome))),
    ]
    state.mcpServers = servers
    redraw()
    await Promise.all(servers.filter(({ enabled }) => enabled).map(look))
    return servers
  }

  /** Goes on with a server as if nothing was known of it. */
  const listAnew = (url: string) => {
    lists.delete(url)
    client.forget(url)
    return list()
  }

  const named = (nome: string, otherwise: string) => {
    const server = state.mcpServers.find(one => one.nome === nome && one.url)
    if (!server) throw new Error(t(otherwise, { nome }))
    return server
  }

  /** Changes the person's own servers, here and in the account's copy. */
  const change = async (work: (kept: Kept) => void) => {
    await withKept(account, work)
    copy.push()
  }

  signedIn.onmessage = ({ data: nome }: MessageEvent<string>) => {
    const server = state.mcpServers.find(one => one.nome === nome)
    copy.push()
    if (server) void listAnew(server.url)
  }

  return {
    list,

    async add(nome, { command, url = '', descricao = '', token }) {
      const name = nome.trim().slice(0, 200)
      const address = url.trim()
      if (command)
        throw new Error(
          t(
            'Servidores de comando (stdio) só podem ser instalados no desktop — este é um servidor local da sua máquina.',
          ),
        )
      if (!isSafeAddress(address) || address.length > 2000)
        throw new Error(t('na web só valem servidores na nuvem (https://…)'))
      if (!name) throw new Error(t('dê um nome para o servidor'))
      const key = token?.trim() && asKey(token)
      await change(kept => {
        const own = kept.servers.filter(({ removedAt }) => !removedAt)
        if (own.some(one => one.nome === name)) throw new Error(t('já existe um servidor com este nome'))
        if (own.length >= MOST) throw new Error(t('máximo de 10 servidores na nuvem'))
        const server = {
          nome: name,
          url: address,
          descricao: descricao.slice(0, 1000),
          enabled: true,
          addedAt: Date.now(),
        }
        kept.servers = [...kept.servers.filter(one => one.nome !== name), server]
        if (key) kept.keys[address] = { access: key }
      })
      await listAnew(address)
      return named(name, 'servidor "{nome}" não encontrado')
    },

    async remove(nome) {
      await change(({ servers }) => {
        const server = servers.find(one => one.nome === nome)
        if (server) server.removedAt = Date.now()
      })
      await list()
    },

    async toggle(nome, on) {
      await change(({ servers }) => {
        const server = servers.find(one => one.nome === nome && !one.removedAt)
        if (!server) throw new Error(t('servidor "{nome}" não existe', { nome }))
        server.enabled = on
      })
      await list()
    },

    async call(nome, tool, args, signal) {
      const server = named(nome, 'servidor "{nome}" não é um servidor de nuvem')
      const inputSchema = server.tools.find(one => one.nome === tool)?.schema ?? null
      try {
        return await using(server.url, one => client.call(one, { name: tool, inputSchema }, args, signal))
      } catch (error) {
        signal?.throwIfAborted()
        const problem = problemOf(error)
        if (problem.precisaAuth) server.precisaAuth = true
        redraw()
        throw problem
      }
    },

    async oauth(nome) {
      const server = named(nome, 'servidor "{nome}" não encontrado')
      if (!isSecureContext)
        throw new Error(t('o login só funciona quando o Velmora é aberto por https — cole um token'))
      // Only within the click: later on browsers block it.
      const popup = window.open('/mcp-oauth.html#login', 'vxMcpOAuth', 'width=520,height=720')
      if (!popup)
        throw new Error(t('o navegador bloqueou a janela de login — permita pop-ups deste site e tente de novo'))
      // The provider's pages have no business with this one.
      popup.opener = null
      try {
        // Only a server's refusal tells where people sign in. One that refuses nothing may still want a sign-in later.
        if (!challenges.has(server.url)) await using(server.url, client.tools).catch(unlessUnreachable)
        popup.location.href = await beginLogin(account, server, challenges.get(server.url))
      } catch (error) {
        popup.close()
        throw problemOf(error, { unreachable: UNREACHABLE })
      }
    },

    async setToken(nome, token) {
      const { url } = named(nome, 'servidor "{nome}" não encontrado')
      const access = asKey(token)
      await change(({ keys }) => {
        keys[url] = { access }
      })
      await listAnew(url)
    },

    end() {
      ended = true
      signedIn.onmessage = null
    },
  }
}
