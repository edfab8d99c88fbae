import { MAX_STEP_CHARS } from '../../../common/coding'
import type { ToolServers } from '../../../common/mcp/summary'
import { beginning } from '../../../common/text'
import { newEngine, type RunningEngine } from '../engine'
import { WITHDRAWN } from '../failure'
import { accessFrom, withdrawQuestions } from '../permissions'
import { newRouter } from '../routes'
import { type HarnessSession, newSession } from './session'
import { effortFrom, newSettings, PLUGINS, presetFrom, setPlugins } from './settings'
import { toolsFor } from './tools'
import { statsOf } from './trajectory'
import { runTurn } from './turn'

/** Our own engine: it needs nothing but a model API. */
export const newHarness = (servers: ToolServers) => {
  const settings = newSettings()

  return newEngine<HarnessSession>('harness', (config, models) => {
    if (config.acesso) settings.acesso = accessFrom(config.acesso)
    const engine = { models, provider: config.provedor ?? null, settings, servers }
    const sessions = new Map<string, HarnessSession>()
    const turns: Promise<void>[] = []

    const endForbidden = () => {
      const offered = toolsFor(settings, servers, models.isLocal)
      for (const session of sessions.values()) {
        withdrawQuestions(session, action => offered.has(action))
        const { tool, end } = session.runningTool ?? {}
        if (tool && !offered.has(tool)) end?.abort(WITHDRAWN)
      }
    }

    const running: RunningEngine<HarnessSession> = {
      config,
      sessions,
      settings,
      createSession: newSession,
      isRunning: ({ runningTurn }) => !!runningTurn,
      prompt(session, text) {
        const turn = new AbortController()
        session.runningTurn = turn
        session.history.push({ role: 'user', content: text })
        session.trajectory.add(session.turno, { tipo: 'input', ts: Date.now(), texto: beginning(text, MAX_STEP_CHARS) })
        turns.push(runTurn(session, engine, turn.signal))
      },
      interrupt: ({ runningTurn }) => runningTurn?.abort(),
      endForbidden,
      stop() {
        for (const { runningTurn } of sessions.values()) runningTurn?.abort()
        return Promise.all(turns)
      },
      route: newRouter({
        'GET /api/trajectory'({ query }) {
          const id = query.get('session')
          const session = id ? sessions.get(id) : running.latest
          const entradas = session?.trajectory.entries ?? []
          return { entradas, stats: session ? statsOf(entradas) : null }
        },
        'POST /api/effort': ({ body }) => ({ ok: true, effort: (settings.esforco = effortFrom(body.effort)) }),
        'POST /api/preset'({ body }) {
          settings.preset = presetFrom(body.preset)
          endForbidden()
          return { ok: true, preset: settings.preset }
        },
        'POST /api/plugins'({ body }) {
          setPlugins(settings, body)
          endForbidden()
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
    return running
  })
}
