import { isSafeAddress } from '../../../common/mcp/address'
import { McpFailure } from '../../../common/mcp/failure'
import type { McpData } from '../../../common/mcp/store'
import { translatedError } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { newAccountCopy } from './account-copy'
import { serverNamed, type VelmoraMcp } from './bridge'
import { added, keyAdded, parseKey, removed, switched } from './list-changes'
import { beginLogin, changeEvents } from './login'
import { readableError } from './readable-error'
import { newServerList } from './server-list'
import { storeOf } from './store'

/* On the web, the browser itself talks to the tool servers: nothing of it passes through the service. */

/** The most servers that a person can add. */
const MAX_SERVERS = 10

const CORS_ERROR = 'o provedor não aceita chamadas do navegador (CORS) — cole um token ou use o desktop'

/** A call without a response may still have done its work, so the person should check before repeating it. */
const NO_ANSWER_ERROR = 'o servidor "{nome}" não chegou a responder — veja nele se a ação foi feita'

/** The errors of a tool that was running. They name the server, which the person may not see at that moment. */
const CALL_ERRORS = {
  unreachable: NO_ANSWER_ERROR,
  late: NO_ANSWER_ERROR,
  cut: NO_ANSWER_ERROR,
  tooMuch: 'o servidor "{nome}" respondeu mais do que o Velmora aceita',
  moved: 'o servidor "{nome}" encaminha para {endereco} — use esse endereço',
}

/** Many recipes start `mcp-remote`, which only connects to a URL. The page connects to that URL itself. */
const remoteUrlIn = (args: string[]) =>
  args.some(arg => /^mcp-remote(@|$)/.test(arg)) ? args.find(arg => /^https?:/.test(arg)) : undefined

/** Access to the signed-in account's tool servers. `end` stops it at sign-out. */
export const newWebMcp = (account: string): VelmoraMcp & { end(): void } => {
  const store = storeOf(account)
  const copy = newAccountCopy(store)
  const { client, challenges, withServer, refresh, show, list, forget, end } = newServerList(store, copy)

  const serverOrThrow = (nome: string, otherwise = 'servidor "{nome}" não encontrado') => {
    const server = serverNamed(nome)
    if (!server) throw translatedError(otherwise, { nome })
    return server
  }

  /** Changes the account's servers here, in other windows and in the account's copy. `newKeyTo`: the URL whose key is new. */
  const change = async <Result>(work: (kept: McpData) => Result, newKeyTo = '') => {
    const answer = await store.withData(work)
    copy.push()
    changeEvents.postMessage(newKeyTo)
    if (newKeyTo) forget(newKeyTo)
    await show()
    return answer
  }

  const ended = new AbortController()
  addEventListener('online', () => void list(), { signal: ended.signal })
  changeEvents.onmessage = ({ data: newKeyTo }: MessageEvent<string>) => {
    if (newKeyTo) {
      forget(newKeyTo)
      copy.push()
    }
    void list()
  }

  return {
    list,

    async add(nome, { command, args = [], url = remoteUrlIn(args), descricao, token }) {
      const name = nome.trim().slice(0, 200)
      const address = url?.trim() ?? ''
      const onlyDesktop =
        'Servidores de comando (stdio) só podem ser instalados no desktop — este é um servidor local da sua máquina.'
      if (command && !address) throw translatedError(onlyDesktop)
      if (!isSafeAddress(address) || address.length > 2000)
        throw translatedError('na web só valem servidores na nuvem (https://…)')
      if (!name) throw translatedError('dê um nome para o servidor')
      const access = token?.trim() && parseKey(token)
      await change(kept => {
        const own = kept.servers.filter(({ removedAt }) => !removedAt)
        if (own.some(one => one.nome === name)) throw translatedError('já existe um servidor com este nome')
        if (own.length >= MAX_SERVERS) throw translatedError('máximo de 10 servidores na nuvem')
        added(name, address, descricao, access)(kept)
      }, address)
      const server = serverOrThrow(name)
      await refresh(server)
      return server
    },

    remove: async nome => void (await change(removed(nome))),

    async toggle(nome, on) {
      if ((await change(switched(nome, on))) === false) throw translatedError('servidor "{nome}" não existe', { nome })
      if (on) await refresh(serverOrThrow(nome, 'servidor "{nome}" não existe'))
    },

    async call(nome, tool, args, signal) {
      const server = serverOrThrow(nome, 'servidor "{nome}" não é um servidor de nuvem')
      const described = server.tools.find(one => one.nome === tool) ?? { nome: tool, schema: null }
      try {
        return await withServer(server.url, one => client.call(one, described, args, signal))
      } catch (error) {
        signal?.throwIfAborted()
        server.precisaAuth = challenges.has(server.url)
        redraw()
        throw readableError(error, CALL_ERRORS, nome)
      }
    },

    async oauth(nome) {
      const { url } = serverOrThrow(nome)
      if (!isSecureContext)
        throw translatedError('o login só funciona quando o Velmora é aberto por https — cole um token')
      // Must happen directly in the click handler, or browsers block the pop-up.
      const popup = window.open('/mcp-oauth.html#login', 'vxMcpOAuth', 'width=520,height=720')
      if (!popup)
        throw translatedError('o navegador bloqueou a janela de login — permita pop-ups deste site e tente de novo')
      // Keeps the provider's pages from accessing this one.
      popup.opener = null
      try {
        if (!challenges.has(url)) {
          await withServer(url, client.tools).catch(error => {
            // After any other error, the server may still accept a sign-in.
            if (error instanceof McpFailure && /closed|unreachable/.test(error.reason)) throw error
          })
        }
        popup.location.href = await beginLogin(store, url, challenges.get(url))
      } catch (error) {
        popup.close()
        throw readableError(error, { closed: CORS_ERROR })
      }
    },

    async setToken(nome, token) {
      const server = serverOrThrow(nome)
      await change(keyAdded(server.url, parseKey(token)), server.url)
      await refresh(server)
    },

    end() {
      end()
      ended.abort()
      changeEvents.onmessage = null
    },
  }
}
