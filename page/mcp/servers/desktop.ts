import { isSafeAddress } from '../../../common/mcp/address'
import type { Kept } from '../../../common/mcp/kept'
import { distributedServers } from '../../../common/mcp/servers'
import type { ShellMcp } from '../../../common/mcp/shell'
import type { McpServerSummary } from '../../../common/mcp/summary'
import { ask } from '../../account/ask'
import { redraw } from '../../kernel/markup'
import { services } from '../../kernel/services'
import { state } from '../../kernel/state'
import { serverNamed, type VelmoraMcp } from './bridge'
import { newCopy, PATIENCE } from './copy'
import { keeperOf } from './kept'
import { added, asKey, keyTo, removed, switched } from './own'
import { shellWords } from './shell-words'

/*
 * On the desktop the shell talks to the servers: it starts programs, reaches every address and signs people in. The page keeps
 * the account's own list, since only the page can sync it with the person's other devices.
 */

/** How often, in ms, prompts sync the lists of the account and the organisation with the shell's. */
const EVERY = 30_000

/** Access to the signed-in account's tool servers, through the shell. */
export const newDesktopMcp = (account: string, shell: ShellMcp): VelmoraMcp & { end(): void } => {
  const keeper = keeperOf(account)
  const copy = newCopy(keeper)
  let ended = false
  let asked = 0

  const show = (servers: McpServerSummary[]) => {
    if (ended) return
    state.mcpServers = servers
    redraw()
  }
  shell.onEvent(show)

  const change = async (work: (kept: Kept) => unknown) => {
    await keeper.keep(work)
    copy.push()
  }

  /** Sends the shell the account's current list. */
  const handOver = async () => {
    const lista = await keeper.keep(({ servers, keys }) =>
      servers.flatMap(({ removedAt, nome, url, descricao, enabled, addedAt }) =>
        removedAt ? [] : { nome, url, descricao, enabled, addedAt, token: keys[url]?.access },
      ),
    )
    // Not awaited: the shell responds once all servers have been tried, and that may take a sign-in.
    if (lista) shell.setNuvem(lista).then(show, () => {})
  }

  /** Translates the errors of the shell, which are Portuguese. */
  const inWords = async <Result>(work: Promise<Result>): Promise<Result> =>
    work.catch((error: Error) => {
      throw new Error(shellWords(error.message))
    })

  /** Changes a server in the shell's list, and in the account's if it is there. */
  const changeBoth = async (nome: string, work: (kept: Kept) => unknown, inShell: () => Promise<unknown>) => {
    if (serverNamed(nome)?.nuvem) await change(work)
    await inWords(inShell())
    show(await shell.list())
    services.code?.codeAvisoMcpMudou()
  }

  return {
    async list(isAsked) {
      show(await shell.list())
      // The rest also tries servers again that have failed, which would be too much for every prompt.
      if (!isAsked && Date.now() - asked < EVERY) return state.mcpServers
      asked = Date.now()
      const asking = ask(distributedServers, {}, { timeout: PATIENCE })
      // After a sign-out, the shell would give these servers to the next account.
      const given = asking.then(({ servers }) => (ended ? undefined : shell.syncOrg(servers)))
      // If the request fails, the shell keeps the last list.
      await Promise.all([given.catch(() => {}), copy.pull(isAsked)])
      await handOver()
      show(await shell.list())
      if (!ended) state.mcpIsListed = true
      return state.mcpServers
    },

    async add(nome, config) {
      const name = nome.trim().slice(0, 200)
      const access = config.token?.trim() ? asKey(config.token) : undefined
      const adding = shell.add(name, { ...config, token: access })
      // A server that can't be reached right now is installed all the same.
      await adding.catch(() => {})
      show(await shell.list())
      const url = config.url?.trim() ?? ''
      const installed = serverNamed(name)
      if (installed?.nuvem && installed.url === url && isSafeAddress(url)) {
        await change(added(name, url, config.descricao, access, installed.enabled))
        await handOver()
      }
      services.code?.codeAvisoMcpMudou()
      return inWords(adding)
    },

    remove: nome => changeBoth(nome, removed(nome), () => shell.remove(nome)),

    toggle: (nome, on) => changeBoth(nome, switched(nome, on), () => shell.toggle(nome, on)),

    async call(nome, tool, args, signal) {
      const call = crypto.randomUUID()
      const stop = () => void shell.cancel(call)
      signal?.addEventListener('abort', stop, { once: true })
      try {
        return await inWords(shell.call(nome, tool, args, call))
      } finally {
        signal?.removeEventListener('abort', stop)
        signal?.throwIfAborted()
      }
    },

    oauth: async nome => void (await inWords(shell.login(nome))),

    async setToken(nome, token) {
      const access = asKey(token)
      const server = serverNamed(nome)
      if (server?.nuvem) await change(keyTo(server.url, access))
      await inWords(shell.login(nome, access))
    },

    end() {
      ended = true
    },
  }
}
