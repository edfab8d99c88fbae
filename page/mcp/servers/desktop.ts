import { isSafeAddress } from '../../../common/mcp/address'
import type { DesktopMcp } from '../../../common/mcp/desktop'
import { distributedServers } from '../../../common/mcp/servers'
import type { McpData } from '../../../common/mcp/store'
import type { McpServerSummary } from '../../../common/mcp/summary'
import { callService } from '../../account/call-service'
import { redraw } from '../../kernel/markup'
import { services } from '../../kernel/services'
import { state } from '../../kernel/state'
import { newAccountCopy, SERVICE_TIMEOUT_MS } from './account-copy'
import { serverNamed, type VelmoraMcp } from './bridge'
import { added, keyAdded, parseKey, removed, switched } from './list-changes'
import { translateShellError } from './shell-errors'
import { storeOf } from './store'

/*
 * On the desktop the shell talks to the servers: it starts programs, reaches every address and signs people in. The page keeps
 * the account's own list, since only the page can sync it with the person's other devices.
 */

/** How often, in ms, prompts sync the lists of the account and the organisation with the shell's. */
const SYNC_INTERVAL_MS = 30_000

/** Access to the signed-in account's tool servers, through the shell. */
export const newDesktopMcp = (account: string, shell: DesktopMcp): VelmoraMcp & { end(): void } => {
  const store = storeOf(account)
  const copy = newAccountCopy(store)
  let ended = false
  let lastSyncAt = 0

  const show = (servers: McpServerSummary[]) => {
    if (ended) return
    state.mcpServers = servers
    redraw()
  }
  shell.onEvent(show)

  const change = async (work: (kept: McpData) => unknown) => {
    await store.withData(work)
    copy.push()
  }

  /** Sends the shell the account's current list. */
  const sendToShell = async () => {
    const lista = await store.withData(({ servers, keys }) =>
      servers.flatMap(({ removedAt, nome, url, descricao, enabled, addedAt }) =>
        removedAt ? [] : { nome, url, descricao, enabled, addedAt, token: keys[url]?.access },
      ),
    )
    // Not awaited: the shell responds once all servers have been tried, and that may take a sign-in.
    if (lista) shell.setNuvem(lista).then(show, () => {})
  }

  /** Translates the errors of the shell, which are Portuguese. */
  const translated = async <Result>(work: Promise<Result>): Promise<Result> =>
    work.catch((error: Error) => {
      throw new Error(translateShellError(error.message))
    })

  /** Changes a server in the shell's list, and in the account's if it is there. */
  const changeBoth = async (nome: string, work: (kept: McpData) => unknown, inShell: () => Promise<unknown>) => {
    if (serverNamed(nome)?.nuvem) await change(work)
    await translated(inShell())
    show(await shell.list())
    services.code?.codeAvisoMcpMudou()
  }

  return {
    async list(isAsked) {
      show(await shell.list())
      // What follows also retries servers that have failed, which would be too much for every prompt.
      if (!isAsked && Date.now() - lastSyncAt < SYNC_INTERVAL_MS) return state.mcpServers
      lastSyncAt = Date.now()
      const request = callService(distributedServers, {}, { timeout: SERVICE_TIMEOUT_MS })
      // After a sign-out, the shell would give these servers to the next account.
      const handedOver = request.then(({ servers }) => (ended ? undefined : shell.syncOrg(servers)))
      // If the request fails, the shell keeps the last list.
      await Promise.all([handedOver.catch(() => {}), copy.pull(isAsked)])
      await sendToShell()
      show(await shell.list())
      if (!ended) state.mcpIsListed = true
      return state.mcpServers
    },

    async add(nome, config) {
      const name = nome.trim().slice(0, 200)
      const access = config.token?.trim() ? parseKey(config.token) : undefined
      const adding = shell.add(name, { ...config, token: access })
      // A server that can't be reached right now is installed all the same.
      await adding.catch(() => {})
      show(await shell.list())
      const url = config.url?.trim() ?? ''
      const installed = serverNamed(name)
      if (installed?.nuvem && installed.url === url && isSafeAddress(url)) {
        await change(added(name, url, config.descricao, access, installed.enabled))
        await sendToShell()
      }
      services.code?.codeAvisoMcpMudou()
      return translated(adding)
    },

    remove: nome => changeBoth(nome, removed(nome), () => shell.remove(nome)),

    toggle: (nome, on) => changeBoth(nome, switched(nome, on), () => shell.toggle(nome, on)),

    async call(nome, tool, args, signal) {
      const call = crypto.randomUUID()
      const stop = () => void shell.cancel(call)
      signal?.addEventListener('abort', stop, { once: true })
      try {
        return await translated(shell.call(nome, tool, args, call))
      } finally {
        signal?.removeEventListener('abort', stop)
        signal?.throwIfAborted()
      }
    },

    oauth: async nome => void (await translated(shell.login(nome))),

    async setToken(nome, token) {
      const access = parseKey(token)
      const server = serverNamed(nome)
      if (server?.nuvem) await change(keyAdded(server.url, access))
      await translated(shell.login(nome, access))
    },

    end() {
      ended = true
    },
  }
}
