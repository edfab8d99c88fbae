import { join } from 'node:path'
import { newEvent } from '../../common/event'
import type { DesktopMcp } from '../../common/mcp/desktop'
import { extractPictures } from '../../common/mcp/result'
import type { McpServerSummary, ToolServers } from '../../common/mcp/summary'
import { sha256 } from '../../common/sha256'
import { revealHiddenInLine } from '../../common/text'
import type { Account } from '../account'
import type { ProgramWindow, Question } from '../window'
import { openToolServers, type ToolServerManager } from './manager'
import { commandOrAddress, type ServerEntry, variablesOf } from './server-entries'

/** The question before a server is installed, or before a new or changed program of the person's organisation runs. */
const questionOf = (nome: string, entry: ServerEntry): Question => ({
  title: entry.org ? 'Permitir "{nome}"?' : 'Instalar "{nome}"?',
  text: entry.org
    ? 'Sua organização distribui este servidor. Este plugin executa código na sua máquina:'
    : entry.url
      ? 'O provedor verá as chamadas das ferramentas. Instale apenas servidores de origem confiável. Este servidor fica na nuvem e o login abre no navegador:'
      : 'Instale apenas servidores de origem confiável. Este plugin executa código na sua máquina:',
  values: { nome: revealHiddenInLine(nome) },
  command: commandOrAddress(entry),
  facts: variablesOf(entry).length ? [['Variáveis de ambiente', variablesOf(entry).join(' ')]] : [],
  yes: entry.org ? 'Permitir' : 'Instalar',
  no: 'Cancelar',
})

/** How long changes are collected before the page gets them, in ms. */
const SEND_EVERY_MS = 50

/** The signed-in account's tool servers: `velmoraMcp` is for the page, `forEngines` for the coding agents. */
export const newToolServers = (
  { ask, openInBrowser, keychain }: Pick<ProgramWindow, 'ask' | 'openInBrowser' | 'keychain'>,
  account: Account,
  data: string,
) => {
  const changes = newEvent<[McpServerSummary[]]>()
  let current: ToolServerManager | null = null
  /** Set while somebody is signed in. `current` follows once the account's files have been read. */
  let opening: Promise<ToolServerManager> | null = null
  let isScheduled = false

  const resumo = () => current?.resumo() ?? []
  const aoMudar = () => {
    if (isScheduled) return
    isScheduled = true
    setTimeout(() => {
      isScheduled = false
      changes.tell(resumo())
    }, SEND_EVERY_MS)
  }

  account.onChange(id => {
    const previous = opening
    previous?.then(servers => servers.pararTudo()).catch(() => {})
    current = null
    opening = id === null ? null : open(id)
    // The calls that need the servers report the error.
    opening?.catch(() => {})
    aoMudar()
  })

  /** Each account has a folder of its own. The name is a hash, so that it doesn't reveal the account. */
  const open = async (id: string) => {
    const folder = join(data, 'accounts', sha256(id).slice(0, 20))
    const confirmar = (nome: string, entry: ServerEntry, signal: AbortSignal) => ask(questionOf(nome, entry), signal)
    const opened = await openToolServers({ folder, keychain, confirmar, aoMudar, abrirNavegador: openInBrowser })
    if (account.id !== id) return opened
    current = opened
    opened.iniciarHabilitados()
    return opened
  }

  const servers = () => {
    if (!opening) throw new Error('entre na sua conta para usar servidores MCP')
    return opening
  }

  const calls = new Map<string, AbortController>()

  const velmoraMcp: DesktopMcp = {
    list: async () => (await opening)?.resumo() ?? [],
    add: async (nome, config) => (await servers()).adicionar(nome, config),
    remove: async nome => (await servers()).remover(nome),
    toggle: async (nome, on) => (await servers()).alternar(nome, on),
    async call(nome, tool, args, call = '') {
      const stop = new AbortController()
      if (call) calls.set(call, stop)
      try {
        return await (await servers()).chamarTool(nome, tool, args ?? {}, stop.signal)
      } finally {
        calls.delete(call)
      }
    },
    cancel: async call => calls.get(call)?.abort(),
    login: async (nome, token) => (await servers()).entrar(nome, token),
    syncOrg: async lista => (await servers()).sincronizarOrg(lista),
    setNuvem: async lista => (await servers()).sincronizarNuvem(lista),
    onEvent: changes.on,
  }

  const forEngines: ToolServers = {
    resumo,
    async chamarTool(nome, tool, args, signal) {
      return extractPictures(await (await servers()).chamarTool(nome, tool, args, signal)).text
    },
    paraOpencode: () => current?.paraOpencode() ?? { mcp: {}, env: {} },
  }

  return { velmoraMcp, forEngines }
}
