import { newMcpClient } from '../../common/mcp/client'
import { McpFailure } from '../../common/mcp/failure'
import type { Keeper } from '../../common/mcp/kept'
import type { McpServerSummary, McpTool } from '../../common/mcp/summary'
import { CLIENT, type Connection, connectAddress, connectProgram, PATIENCE } from './connection'
import { type Entry, validarBasico } from './manifest'

/** How a server stands. Each connecting begins a new one. */
interface Runtime {
  entry: Entry
  status: McpServerSummary['status']
  /** What went wrong, as the server's line in the list tells it. */
  erro: string | null
  precisaAuth: boolean
  tools: McpTool[]
  connection?: Connection
  stop: AbortController
}

interface Options {
  /** A folder of its own for a server that is a program. */
  folderFor(nome: string): string
  keeper: Keeper
  openOutside(address: string): void
  /** Whether this server may be started now: fails where it may not. */
  admit(nome: string, entry: Entry): Promise<void>
  /** Hears of every change. */
  changed(): void
}

/** How much of a program's last words is kept: npm needs some lines until it has said what is wrong. */
const MOST_SAID = 1000

const HINT =
  'O comando não existe nesta máquina: instale o pacote do servidor como o README dele ensina (ex.: "uv tool install ...", "pip install ..." ou "npm i -g ...") e ligue de novo.'

/** Says what helps where a program isn't there. */
const withHint = (text: string) =>
  /not recognized|reconhecido|ENOENT|command not found|no such file/i.test(text) && !text.endsWith(HINT)
    ? `${text} | ${HINT}`
    : text

/** A failure in this program's words. */
const failed = (error: unknown) =>
  error instanceof McpFailure && error.reason === 'late'
    ? new Error(`tempo esgotado esperando "${error.details.values?.metodo}"`)
    : (error as Error)

const STOPPED = { status: 'parado' as const, erro: null, precisaAuth: false, tools: [] }

/** The servers that run, or were tried, by their names. */
export const newRunning = ({ folderFor, keeper, openOutside, admit, changed }: Options) => {
  const runtimes = new Map<string, Runtime>()

  const set = (runtime: Runtime, fields: Partial<Runtime>) => {
    Object.assign(runtime, fields)
    changed()
  }

  /** A server says by itself that it has other tools now. That leads nobody to a sign-in: it could say so all day. */
  const listAgain = async (runtime: Runtime) => {
    if (runtime.status !== 'online') return
    const tools = await runtime.connection!.list(false).catch(() => runtime.tools)
    set(runtime, { tools })
  }

  const listAgainAt = (url: string) =>
    Promise.all([...runtimes.values()].filter(({ entry }) => entry.url === url).map(listAgain))
  const client = newMcpClient({ ...CLIENT, fetch, changed: listAgainAt }, PATIENCE)

  const connectionOf = (nome: string, runtime: Runtime) => {
    const { url, command = '', args, env } = runtime.entry
    const { signal } = runtime.stop
    if (url) {
      const waits = (forLogin: boolean) =>
        set(runtime, { precisaAuth: forLogin, erro: forLogin ? 'Faça o login na janela do navegador.' : null })
      return connectAddress(url, { client, keeper, openOutside, signal, waits })
    }
    return connectProgram(
      {
        command,
        args,
        env,
        cwd: folderFor(nome),
        signal,
        complain(text) {
          // What it told while it worked says nothing of its end.
          const before = runtime.status === 'online' ? '' : (runtime.erro ?? '')
          runtime.erro = (before + text).slice(-MOST_SAID)
        },
        ended(code, error) {
          const said = error?.message ?? runtime.erro ?? (code ? `encerrou (código ${code})` : null)
          const erro = said && withHint(said)
          // Who waits for its first words tells how it went.
          set(runtime, runtime.status === 'conectando' ? { erro } : { status: 'parado', erro })
        },
      },
      () => listAgain(runtime),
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

    /** Connects a server, unless it is or is being connected. `isAsked`: the person wants to be let in, whatever it takes. */
    async conectar(nome: string, entry: Entry, isAsked = false) {
      const problem = validarBasico(entry)
      if (problem) throw new Error(problem)
      const before = runtimes.get(nome)
      if (/online|conectando/.test(before?.status ?? '')) return
      const stop = new AbortController()
      const runtime: Runtime = { ...STOPPED, entry, status: 'conectando', stop }
      runtimes.set(nome, runtime)
      changed()
      try {
        await admit(nome, entry)
        stop.signal.throwIfAborted()
        runtime.connection = await connectionOf(nome, runtime)
        // A key of another device's may be renewed there, and who has left a sign-in once isn't led there again unasked.
        const isLent = await keeper.keep(({ keys }) => !!keys[entry.url ?? '']?.isLent)
        const tools = await runtime.connection.list(isAsked || !(isLent || before?.precisaAuth))
        stop.signal.throwIfAborted()
        set(runtime, { status: 'online', tools })
      } catch (error) {
        // Switched off meanwhile, or begun anew: that is what shows.
        if (stop.signal.aborted) throw new Error('desconectado')
        stop.abort()
        const precisaAuth = runtime.precisaAuth || (error instanceof McpFailure && error.reason === 'login')
        const { message } = failed(error)
        // What a program says of itself tells more.
        const said = (!entry.url && runtime.erro) || message
        set(runtime, { status: 'erro', erro: withHint(said), precisaAuth })
        throw new Error(withHint(said.includes(message) ? said : `${message} | ${said}`))
      }
    },

    desconectar,
    forget(nome: string) {
      desconectar(nome)
      runtimes.delete(nome)
      changed()
    },
    pararTudo() {
      for (const nome of runtimes.keys()) desconectar(nome)
    },

    async chamarTool(nome: string, tool: string, args: Record<string, unknown>, signal?: AbortSignal) {
      const { status, tools = [], connection } = runtimes.get(nome) ?? {}
      if (status !== 'online') throw new Error(`servidor "${nome}" não está online`)
      const called = tools.find(({ nome }) => nome === tool) ?? { nome: tool, schema: null }
      try {
        return await connection!.call(called, args, signal)
      } catch (error) {
        signal?.throwIfAborted()
        throw failed(error)
      }
    },
  }
}
