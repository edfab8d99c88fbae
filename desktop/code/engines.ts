import type { CodeEngine, CodeStartConfig, EngineEvent, EngineHost, EngineId } from '../../common/coding'
import { ENGINE_ENDED, type VelmoraCode } from '../../common/desktop'
import { newEvent } from '../../common/event'
import type { Account } from '../account'
import { findOpencode } from '../engine/opencode'
import { projectRoutes } from '../engine/project-routes'
import { newRouter } from '../engine/routes'
import { newEventLog } from './event-log'

interface Options {
  engines: Record<EngineId, CodeEngine>
  account: Account
  host: EngineHost
}

/** Lets the page work with one engine at a time: the one that was started last. */
export const newEngines = ({ engines, account, host }: Options) => {
  const events = newEvent<[EngineEvent]>()
  const errors = newEvent<[string]>()
  const log = newEventLog()
  let active = engines.opencode

  engines.opencode.onMorte(code => errors.tell(`${ENGINE_ENDED}${code === null ? '' : ` (código ${code})`}`))

  const stop = async () => {
    await Promise.all(Object.values(engines).map(engine => engine.stop()))
    log.forget()
    return { ok: true as const }
  }
  const ownRoute = newRouter({
    ...projectRoutes(host),
    'GET /api/session/{id}/events'({ id, query }) {
      const session = active.status().sessions.find(one => one.id === id)
      return session ? log.since(session, Number(query.get('since'))) : []
    },
  })
  account.onChange(() => void stop().catch(error => console.error('[Velmora] The engines did not end:', error)))

  return {
    async start(config: CodeStartConfig = {}) {
      const previous = active
      active = config.motor === 'harness' ? engines.harness : engines.opencode
      // The new engine starts even if the old one can't be stopped.
      if (previous !== active) await previous.stop().catch(() => {})
      return active.start({ ...config, ...host })
    },
    stop,
    status: async () => ({ ...active.status(), hasOpencode: !!findOpencode() }),
    request: async (metodo, rota, corpo) => ownRoute(metodo, rota, corpo) ?? active.request(metodo, rota, corpo),
    async subscribe() {
      await active.subscribeEvents(event => events.tell(log.add(event)), errors.tell)
      return { ok: true }
    },
    onEvent: events.on,
    onError: errors.on,
  } satisfies Partial<VelmoraCode>
}
