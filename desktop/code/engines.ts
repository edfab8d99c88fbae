import type { CodeEngine, CodeStartConfig, EngineEvent, EngineHost, EngineId, EngineStatus } from '../../common/coding'
import type { VelmoraCode } from '../../common/desktop'
import type { Account } from '../account'
import { newNotice } from '../notice'

/** The engines of this installation. */
export type Engines = Partial<Record<EngineId, CodeEngine>>

interface Options {
  engines: Engines
  account: Account
  host: EngineHost
}

type EngineCalls = Pick<VelmoraCode, 'start' | 'stop' | 'status' | 'request' | 'subscribe' | 'onEvent' | 'onError'>

const NONE: Omit<EngineStatus, 'motor' | 'hasOpencode'> = {
  ativo: false,
  port: null,
  cwd: null,
  local: false,
  sessions: [],
}

/** Lets the page work with one engine at a time: the one that was started last. */
export const newEngines = ({ engines, account, host }: Options): EngineCalls => {
  const events = newNotice<EngineEvent>()
  const errors = newNotice<string>()
  let chosen: EngineId = 'opencode'

  const other = () => engines[chosen === 'harness' ? 'opencode' : 'harness']
  /** The chosen one, unless only the other runs. */
  const active = () => {
    const isRunning = (engine?: CodeEngine) => !!engine?.status().ativo
    return isRunning(engines[chosen]) || !isRunning(other()) ? engines[chosen] : other()
  }
  const running = () => {
    const engine = active()
    if (!engine?.status().ativo) throw new Error('O módulo de código não está ativo.')
    return engine
  }
  // Whether the one that goes ended well is nothing to the one that comes.
  const stopOther = async () =>
    void (await other()
      ?.stop()
      .catch(() => {}))

  engines.opencode?.onMorte(code =>
    errors.tell(`o motor de código encerrou${code === null ? '' : ` (código ${code})`}`),
  )

  const stop = async () => {
    await engines.opencode?.stop()
    await engines.harness?.stop()
    return { ok: true as const }
  }
  account.onChange(() => void stop().catch(error => console.error('[Velmora] The engines did not end:', error)))

  return {
    async start(config: CodeStartConfig = {}) {
      chosen = config.motor === 'harness' ? 'harness' : 'opencode'
      await stopOther()
      const engine = engines[chosen]
      if (!engine) throw new Error('O motor de código não foi encontrado nesta instalação.')
      return engine.start({ ...config, ...host })
    },
    stop,
    status: async () => ({
      ...(active()?.status() ?? NONE),
      motor: chosen,
      hasOpencode: !!engines.opencode,
    }),
    request: async (metodo, rota, corpo) => running().request(metodo, rota, corpo),
    async subscribe() {
      const engine = running()
      // One that still runs beside it would tell everything twice.
      await Promise.all(Object.values(engines).map(one => one !== engine && one.stop().catch(() => {})))
      await engine.subscribeEvents(events.tell, errors.tell)
      return { ok: true }
    },
    onEvent: events.on,
    onError: errors.on,
  }
}
