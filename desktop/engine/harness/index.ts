import { STEP_TEXT } from '../../../common/coding'
import type { ToolServers } from '../../../common/mcp/summary'
import { beginning } from '../../../common/text'
import { accessFrom, withdraw } from '../asking'
import { newEngine, type Started } from '../engine'
import { WITHDRAWN } from '../failure'
import { newRouter } from '../routes'
import { type HarnessSession, newSession } from './session'
import { effortFrom, newSettings, PLUGINS, presetFrom, setPlugins } from './settings'
import { toolsFor } from './tools'
import { statsOf } from './trajectory'
import { takeTurn } from './turn'

/** Our own engine: it needs nothing but a model API. */
export const newHarness = (servers: ToolServers) => {
  const settings = newSettings()

  return newEngine<HarnessSession>('harness', (config, models) => {
    if (config.acesso) settings.acesso = accessFrom(config.acesso)
    const engine = { models, provider: config.provedor ?? null, settings, servers }
    const sessions = new Map<string, HarnessSession>()
    const turns: Promise<void>[] = []

    const narrow = () => {
      const offered = toolsFor(settings, servers, models.isLocal)
      for (const session of sessions.values()) {
        withdraw(session, action => offered.has(action))
        const { tool, end } = session.calling ?? {}
        if (tool && !offered.has(tool)) end?.abort(WITHDRAWN)
      }
    }

    const now: Started<HarnessSession> = {
      config,
      sessions,
      settings,
      begin: newSession,
      isRunning: ({ running }) => !!running,
      prompt(session, text) {
        const turn = new AbortController()
        session.running = turn
        session.history.push({ role: 'user', content: text })
        session.trajectory.add(session.turno, { tipo: 'input', ts: Date.now(), texto: beginning(text, STEP_TEXT) })
        turns.push(takeTurn(session, engine, turn.signal))
      },
      interrupt: ({ running }) => running?.abort(),
      narrow,
      stop() {
        for (const { running } of sessions.values()) running?.abort()
        return Promise.all(turns)
      },
      route: newRouter({
        'GET /api/trajectory'({ query }) {
          const id = query.get('session')
          const session = id ? sessions.get(id) : now.latest
          const entradas = session?.trajectory.entries ?? []
          return { entradas, stats: session ? statsOf(entradas) : null }
        },
        'POST /api/effort': ({ body }) => ({ ok: true, effort: (settings.esforco = effortFrom(body.effort)) }),
        'POST /api/preset'({ body }) {
          settings.preset = presetFrom(body.preset)
          narrow()
          return { ok: true, preset: settings.preset }
        },
        'POST /api/plugins'({ body }) {
          setPlugins(settings, body)
          narrow()
          return { ok: true }
        },
        'GET /api/plugins': () => ({
          nativos: [...PLUGINS],
          desligados: [...settings.plugins.desligados],
          config: settings.plugins.config,
          mcp: servers.resumo(),
        }),
      }),
    }
    return now
  })
}
