import { isSafeAddress } from '../../../common/mcp/address'
import { McpFailure } from '../../../common/mcp/failure'
import type { Kept } from '../../../common/mcp/kept'
import { failure } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { serverNamed, type VelmoraMcp } from './bridge'
import { newCopy } from './copy'
import { keeperOf } from './kept'
import { newListing } from './listing'
import { beginLogin, news } from './login'
import { added, asKey, keyTo, removed, switched } from './own'
import { problemOf } from './problem'

/* On the web, the browser itself talks to the tool servers: nothing of it passes through the service. */

/** The most servers that a person can add. */
const MOST = 10

const CLOSED = 'o provedor não aceita chamadas do navegador (CORS) — cole um token ou use o desktop'

/** A call without a response may still have done its work, so the person should check before repeating it. */
const LOST = 'o servidor "{nome}" não chegou a responder — veja nele se a ação foi feita'

/** The errors of a tool that was running. They name the server, which the person may not see at that moment. */
const MISBEHAVING = {
  unreachable: LOST,
  late: LOST,
  cut: LOST,
  tooMuch: 'o servidor "{nome}" respondeu mais do que o Velmora aceita',
  moved: 'o servidor "{nome}" encaminha para {endereco} — use esse endereço',
}

/** Many recipes start `mcp-remote`, which only connects to a URL. The page connects to that URL itself. */
const leadsTo = (args: string[]) =>
  args.some(arg => /^mcp-remote(@|$)/.test(arg)) ? args.find(arg => /^https?:/.test(arg)) : undefined

/** Access to the signed-in account's tool servers. `end` stops it at sign-out. */
export const newWebMcp = (account: string): VelmoraMcp & { end(): void } => {
  const keeper = keeperOf(account)
  const copy = newCopy(keeper)
  const { client, challenges, using, look, show, list, forget, end } = newListing(keeper, copy)

  const named = (nome: string, otherwise = 'servidor "{nome}" não encontrado') => {
    const server = serverNamed(nome)
    if (!server) throw failure(otherwise, { nome })
    return server
  }

  /** Changes the account's servers here, in other windows and in the account's copy. `newKeyTo`: the URL whose key is new. */
  const change = async <Result>(work: (kept: Kept) => Result, newKeyTo = '') => {
    const answer = await keeper.keep(work)
    copy.push()
    news.postMessage(newKeyTo)
    if (newKeyTo) forget(newKeyTo)
    await show()
    return answer
  }

  const ended = new AbortController()
  addEventListener('online', () => void list(), { signal: ended.signal })
  news.onmessage = ({ data: newKeyTo }: MessageEvent<string>) => {
    if (newKeyTo) {
      forget(newKeyTo)
      copy.push()
    }
    void list()
  }

  return {
    list,

    async add(nome, { command, args = [], url = leadsTo(args), descricao, token }) {
      const name = nome.trim().slice(0, 200)
      const address = url?.trim() ?? ''
      const onlyDesktop =
        'Servidores de comando (stdio) só podem ser instalados no desktop — este é um servidor local da sua máquina.'
      if (command && !address) throw failure(onlyDesktop)
      if (!isSafeAddress(address) || address.length > 2000)
        throw failure('na web só valem servidores na nuvem (https://…)')
      if (!name) throw failure('dê um nome para o servidor')
      const access = token?.trim() && asKey(token)
      await change(kept => {
        const own = kept.servers.filter(({ removedAt }) => !removedAt)
        if (own.some(one => one.nome === name)) throw failure('já existe um servidor com este nome')
        if (own.length >= MOST) throw failure('máximo de 10 servidores na nuvem')
        added(name, address, descricao, access)(kept)
      }, address)
      const server = named(name)
      await look(server)
      return server
    },

    remove: async nome => void (await change(removed(nome))),

    async toggle(nome, on) {
      if ((await change(switched(nome, on))) === false) throw failure('servidor "{nome}" não existe', { nome })
      if (on) await look(named(nome, 'servidor "{nome}" não existe'))
    },

    async call(nome, tool, args, signal) {
      const server = named(nome, 'servidor "{nome}" não é um servidor de nuvem')
      const called = server.tools.find(one => one.nome === tool) ?? { nome: tool, schema: null }
      try {
        return await using(server.url, one => client.call(one, called, args, signal))
      } catch (error) {
        signal?.throwIfAborted()
        server.precisaAuth = challenges.has(server.url)
        redraw()
        throw problemOf(error, MISBEHAVING, nome)
      }
    },

    async oauth(nome) {
      const { url } = named(nome)
      if (!isSecureContext) throw failure('o login só funciona quando o Velmora é aberto por https — cole um token')
      // Must happen directly in the click handler, or browsers block the pop-up.
      const popup = window.open('/mcp-oauth.html#login', 'vxMcpOAuth', 'width=520,height=720')
      if (!popup) throw failure('o navegador bloqueou a janela de login — permita pop-ups deste site e tente de novo')
      // Keeps the provider's pages from accessing this one.
      popup.opener = null
      try {
        if (!challenges.has(url)) {
          await using(url, client.tools).catch(error => {
            // After any other error, the server may still accept a sign-in.
            if (error instanceof McpFailure && /closed|unreachable/.test(error.reason)) throw error
          })
        }
        popup.location.href = await beginLogin(keeper, url, challenges.get(url))
      } catch (error) {
        popup.close()
        throw problemOf(error, { closed: CLOSED })
      }
    },

    async setToken(nome, token) {
      const server = named(nome)
      await change(keyTo(server.url, asKey(token)), server.url)
      await look(server)
    },

    end() {
      end()
      ended.abort()
      news.onmessage = null
    },
  }
}
