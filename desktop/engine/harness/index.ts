import { type CodeEngine, STEP_TEXT } from '../../../common/coding'
import type { ToolServers } from '../../../common/mcp/summary'
import { beginning } from '../../../common/text'
import { accessFrom, withdraw } from '../asking'
import { newEngine, type Started } from '../engine'
import { WITHDRAWN } from '../failure'
import { type HarnessSession, newSession } from './session'
import { effortFrom, newSettings, PLUGINS, presetFrom, setPlugins } from './settings'
import { toolsFor } from './tools'
import type { Engine } from './tools/tool'
import { statsOf } from './trajectory'
import { takeTurn } from './turn'

type Now = Started<HarnessSession> & Engine

/** Our own engine: it needs nothing but a model API. */
export const newHarness = (servers: ToolServers): CodeEngine => {
  const settings = newSettings()
  const turns = new Set<Promise<void>>()

  const refuseWithdrawn = ({ sessions, models }: Now) => {
    const offered = toolsFor(settings, servers, models.isLocal)
    for (const session of sessions.values()) {
      withdraw(session, action => offered.has(action))
      const { tool, end } = session.calling ?? {}
      if (tool && !offered.has(tool)) end?.abort(WITHDRAWN)
    }
  }

  return newEngine<HarnessSession, Now>({
    motor: 'harness',
    start(config, models) {
      if (config.acesso) settings.acesso = accessFrom(config.acesso)
      const { provedor: provider = null } = config
      const sessions = new Map<string, HarnessSession>()
      const stop = () => {
        for (const { running } of sessions.values()) running?.abort()
        return Promise.all(turns)
      }
      return { config, models, provider, settings, servers, sessions, stop }
    },
    begin: newSession,
    isRunning: ({ running }) => !!running,
    prompt(session, text, now) {
      const turn = new AbortController()
      session.running = turn
      session.history.push({ role: 'user', content: text })
      session.trajectory.add(session.turno, { tipo: 'input', ts: Date.now(), texto: beginning(text, STEP_TEXT) })
      const taken = takeTurn(session, now, turn)
      turns.add(taken)
      void taken.finally(() => turns.delete(taken))
    },
    interrupt: ({ running }) => running?.abort(),
    narrow: refuseWithdrawn,
    routes: now => ({
      'GET /api/trajectory'({ query }) {
        const { sessions, latest } = now()
        const id = query.get('session')
        const session = id ? sessions.get(id) : latest
        const entradas = session?.trajectory.entries ?? []
        return { entradas, stats: session ? statsOf(entradas) : null }
      },
      'POST /api/effort': ({ body }) => ({ ok: true, effort: (settings.esforco = effortFrom(body.effort)) }),
      'POST /api/preset'({ body }) {
        settings.preset = presetFrom(body.preset)
        refuseWithdrawn(now())
        return { ok: true, preset: settings.preset }
      },
      'POST /api/plugins'({ body }) {
        setPlugins(settings, body)
        refuseWithdrawn(now())
        return { ok: true }
      },
      'GET /api/plugins': () => ({
        nativos: [...PLUGINS],
        desligados: [...settings.plugins.desligados],
        config: settings.plugins.config,
        mcp: servers.resumo(),
      }),
    }),
  })
}
