import { newMcpClient } from '../../common/mcp/client'
import { McpFailure } from '../../common/mcp/failure'
import type { McpStore } from '../../common/mcp/store'
import type { McpServerSummary, McpTool } from '../../common/mcp/summary'
import { CLIENT, type Connection, connectAddress, connectProgram, TIMEOUTS_MS } from './connection'
import { type ServerEntry, validarBasico } from './server-entries'

/** The state of a server. Each attempt to connect creates a new one. */
interface Runtime {
  entry: ServerEntry
  status: McpServerSummary['status']
  /** The error that the list of servers shows. */
  erro: string | null
  precisaAuth: boolean
  tools: McpTool[]
  connection?: Connection
  stop: AbortController
}

interface Options {
  /** Creates the working directory of a server that is a program. */
  folderFor(nome: string): string
  store: McpStore
  openInBrowser(address: string): void
  /** Asks for the person's consent, if the server may not start without it. After a no, the server is disconnected. */
  askConsent(nome: string, entry: ServerEntry): Promise<void>
  /** Called after every change. */
  onChange(): void
}

/** How many characters of a program's latest errors are kept. npm writes some lines before it says what is wrong. */
const MAX_ERROR_CHARS = 1000

const INSTALL_HINT =
  'O comando não existe nesta máquina: instale o pacote do servidor como o README dele ensina (ex.: "uv tool install ...", "pip install ..." ou "npm i -g ...") e ligue de novo.'

/** Adds advice to the error of a missing program. */
const withHint = (text: string) =>
  /not recognized|reconhecido|ENOENT|command not found|no such file/i.test(text) && !text.endsWith(INSTALL_HINT)
    ? `${text} | ${INSTALL_HINT}`
    : text

/** Replaces a timeout by an error in words for people. */
const readableError = (error: unknown) =>
  error instanceof McpFailure && error.reason === 'late'
    ? new Error(`tempo esgotado esperando "${error.details.values?.metodo}"`)
    : (error as Error)

const STOPPED = { status: 'parado' as const, erro: null, precisaAuth: false, tools: [] }

/** Connects servers, and keeps the state of each by its name. */
export const newConnections = ({ folderFor, store, openInBrowser, askConsent, onChange }: Options) => {
  const runtimes = new Map<string, Runtime>()

  const set = (runtime: Runtime, fields: Partial<Runtime>) => {
    Object.assign(runtime, fields)
    onChange()
  }

  /** Lists a server's tools again after it has announced new ones. That never opens a sign-in: a server could do so all day. */
  const refreshTools = async (runtime: Runtime) => {
    if (runtime.status !== 'online') return
    const tools = await runtime.connection!.list(false).catch(() => runtime.tools)
    set(runtime, { tools })
  }

  const refreshToolsAt = (url: string) =>
    Promise.all([...runtimes.values()].filter(({ entry }) => entry.url === url).map(refreshTools))
  const client = newMcpClient({ ...CLIENT, fetch, changed: refreshToolsAt }, TIMEOUTS_MS)

  const connectionOf = (nome: string, runtime: Runtime) => {
    const { url, command = '', args, env } = runtime.entry
    const { signal } = runtime.stop
    if (url) {
      const setWaiting = (forLogin: boolean) =>
        set(runtime, { precisaAuth: forLogin, erro: forLogin ? 'Faça o login na janela do navegador.' : null })
      return connectAddress(url, { client, store, openInBrowser, signal, setWaitsForLogin: setWaiting })
    }
    return connectProgram(
      {
        command,
        args,
        env,
        cwd: folderFor(nome),
        signal,
        onStderr(text) {
          // While a program is online, only what it wrote last can explain its end.
          const earlier = runtime.status === 'online' ? '' : (runtime.erro ?? '')
          runtime.erro = (earlier + text).slice(-MAX_ERROR_CHARS)
        },
        onEnd(code, error) {
          const reason = error?.message ?? runtime.erro ?? (code ? `encerrou (código ${code})` : null)
          const erro = reason && withHint(reason)
          // While connecting, `conectar` reports the failure.
          set(runtime, runtime.status === 'conectando' ? { erro } : { status: 'parado', erro })
        },
      },
      () => refreshTools(runtime),
    )
  }

  const desconectar = (nome: string) => {
    const runtime = runtimes.get(nome)
    if (!runtime) return
    runtime.stop.abort()
    set(runtime, { status: 'parado', erro: null, precisaAuth: false })
  }

  return {
    stateOf: (nome: string): Omit<Runtime, 'entry' | 'connection' | 'stop'> => runtimes.get(nome) ?? STOPPED,

    /** Connects a server, unless it is connected or connecting. With `isRequested`, a sign-in may always open. */
    async conectar(nome: string, entry: ServerEntry, isRequested = false) {
      const problem = validarBasico(entry)
      if (problem) throw new Error(problem)
      const previous = runtimes.get(nome)
      if (/online|conectando/.test(previous?.status ?? '')) return
      const stop = new AbortController()
      const runtime: Runtime = { ...STOPPED, entry, status: 'conectando', stop }
      runtimes.set(nome, runtime)
      onChange()
      try {
        await askConsent(nome, entry)
        stop.signal.throwIfAborted()
        runtime.connection = await connectionOf(nome, runtime)
        // Unrequested, no sign-in opens if the key is from another device, which may renew it, or if the last one was given up.
        const isLent = await store.withData(({ keys }) => !!keys[entry.url ?? '']?.isLent)
        const tools = await runtime.connection.list(isRequested || !(isLent || previous?.precisaAuth))
        stop.signal.throwIfAborted()
        set(runtime, { status: 'online', tools })
      } catch (error) {
        // The server was switched off or connected again meanwhile, and the list already shows that.
        if (stop.signal.aborted) throw new Error('desconectado')
        stop.abort()
        const precisaAuth = runtime.precisaAuth || (error instanceof McpFailure && error.reason === 'login')
        const { message } = readableError(error)
        // The program's own message is more specific.
        const reason = (!entry.url && runtime.erro) || message
        set(runtime, { status: 'erro', erro: withHint(reason), precisaAuth })
        throw new Error(withHint(reason.includes(message) ? reason : `${message} | ${reason}`))
      }
    },

    desconectar,
    forget(nome: string) {
      desconectar(nome)
      runtimes.delete(nome)
      onChange()
    },
    pararTudo() {
      for (const nome of runtimes.keys()) desconectar(nome)
    },

    async chamarTool(nome: string, tool: string, args: Record<string, unknown>, signal?: AbortSignal) {
      const { status, tools = [], connection } = runtimes.get(nome) ?? {}
      if (status !== 'online') throw new Error(`servidor "${nome}" não está online`)
      const calledTool = tools.find(({ nome }) => nome === tool) ?? { nome: tool, schema: null }
      try {
        return await connection!.call(calledTool, args, signal)
      } catch (error) {
        signal?.throwIfAborted()
        throw readableError(error)
      }
    },
  }
}
