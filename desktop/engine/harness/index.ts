import {
  type CodeEngine,
  type CodeStartConfig,
  type EngineEvent,
  type EngineHost,
  STEP_TEXT,
} from '../../../common/coding'
import { beginning } from '../../../common/text'
import { accessFrom, askAgain, withdraw } from '../asking'
import { WITHDRAWN } from '../failure'
import { newModels } from '../models'
import { newRouter } from '../routes'
import type { ToolServers } from '../servers'
import { checkFolder, standardModel } from '../start'
import { waysTo } from '../started'
import { messagesOf, newSession, type Session, turnOf } from './session'
import { effortFrom, newSettings, PLUGINS, presetFrom, setPlugins } from './settings'
import { toolsFor } from './tools'
import { REFUSED } from './tools/question'
import { statsOf } from './trajectory'
import { type Engine, takeTurn } from './turn'

interface Started extends Engine {
  config: CodeStartConfig & EngineHost & { cwd: string }
  sessions: Map<string, Session>
  current: Session | null
}

/** Our own engine: it needs nothing but a model API. */
export const newHarness = (servers: ToolServers): CodeEngine => {
  const settings = newSettings()
  const turns = new Set<Promise<void>>()
  let started: Started | null = null
  let listen: (event: EngineEvent) => void = () => {}
  const tell = (event: EngineEvent) => listen(event)

  const { engine, sessionOf } = waysTo<Session, Started>(() => started)
  const answerTo = (id: string, request: string, answer: unknown) => {
    sessionOf(id).waiting.get(request)?.answer(answer)
    return { ok: true as const }
  }

  const refuseWithdrawn = () => {
    const { sessions, models } = engine()
    const offered = toolsFor(settings, servers, models.isLocal)
    for (const session of sessions.values()) {
      withdraw(session, action => offered.has(action), tell)
      const { tool, end } = session.calling ?? {}
      if (tool && !offered.has(tool)) end?.abort(WITHDRAWN)
    }
  }

  const route = newRouter({
    'POST /api/session'({ body: { model, location } }) {
      const { config, sessions } = engine()
      const session = newSession(
        checkFolder(location?.directory ?? config.cwd, config),
        model?.id || standardModel(config),
      )
      sessions.set(session.id, session)
      engine().current = session
      return { id: session.id, info: { id: session.id } }
    },
    'POST /api/session/{id}/prompt'({ id, body }) {
      const session = sessionOf(id)
      const text = `${body.prompt?.text ?? ''}`
      if (session.running) throw new Error('O agente ainda está trabalhando.')
      if (!text.trim()) throw new Error('Prompt vazio.')
      checkFolder(session.dir, engine().config)
      const turn = new AbortController()
      session.running = turn
      session.turno++
      session.history.push({ role: 'user', content: text })
      session.trajectory.add(session.turno, { tipo: 'input', ts: Date.now(), texto: beginning(text, STEP_TEXT) })
      const taken = takeTurn(session, engine(), turn)
      turns.add(taken)
      void taken.finally(() => turns.delete(taken))
      return { ok: true, turno: turnOf(session).turno }
    },
    'POST /api/session/{id}/interrupt'({ id }) {
      sessionOf(id).running?.abort()
      return { ok: true }
    },
    'POST /api/session/{id}/model'({ id, body }) {
      const session = sessionOf(id)
      session.modelo = body.model?.id || session.modelo
      return { ok: true }
    },
    'GET /api/session/{id}/message': ({ id }) => messagesOf(sessionOf(id)),
    'POST /api/session/{id}/permission/{request}/reply': ({ id, request, body }) => answerTo(id, request, body.reply),
    'POST /api/session/{id}/permission/forget'({ id }) {
      askAgain(sessionOf(id), tell)
      return { ok: true }
    },
    'POST /api/session/{id}/question/{request}/reply'({ id, request, body: { answers = [] } }) {
      const said = [answers].flat().map(one => (Array.isArray(one) ? one.join(', ') : `${one}`))
      return answerTo(id, request, said.filter(Boolean).join(' · '))
    },
    'POST /api/session/{id}/question/{request}/reject': ({ id, request }) => answerTo(id, request, REFUSED),
    'GET /api/trajectory'({ query }) {
      const { sessions, current } = engine()
      const id = query.get('session')
      const session = id ? sessions.get(id) : current
      const entradas = session?.trajectory.entries ?? []
      return { entradas, stats: session ? statsOf(entradas) : null }
    },
    'POST /api/access'({ body }) {
      settings.acesso = accessFrom(body.mode)
      refuseWithdrawn()
      if (settings.acesso === 'readonly') for (const session of engine().sessions.values()) askAgain(session, tell)
      return { ok: true, acesso: settings.acesso }
    },
    'POST /api/effort': ({ body }) => ({ ok: true, effort: (settings.esforco = effortFrom(body.effort)) }),
    'POST /api/preset'({ body }) {
      settings.preset = presetFrom(body.preset)
      refuseWithdrawn()
      return { ok: true, preset: settings.preset }
    },
    'POST /api/plugins'({ body }) {
      setPlugins(settings, body)
      refuseWithdrawn()
      return { ok: true }
    },
    'GET /api/plugins': () => ({
      nativos: [...PLUGINS],
      desligados: [...settings.plugins.desligados],
      config: settings.plugins.config,
      mcp: servers.resumo(),
    }),
  })

  return {
    async start(asked) {
      if (started) return { port: null }
      const models = await newModels(asked, tell)
      const config = { ...asked, cwd: checkFolder(asked.cwd, asked) }
      if (config.acesso) settings.acesso = accessFrom(config.acesso)
      const { provedor: provider = null } = config
      started ??= { config, models, provider, settings, servers, tell, sessions: new Map(), current: null }
      return { port: null }
    },
    async stop() {
      for (const { running } of started?.sessions.values() ?? []) running?.abort()
      started = null
      await Promise.all(turns)
    },
    async request(metodo, rota, corpo) {
      engine()
      const answer = route(metodo, rota, corpo)
      if (!answer) throw new Error(`rota não suportada pelo motor harness: ${metodo ?? 'GET'} ${rota}`)
      return answer
    },
    async subscribeEvents(onEvent) {
      engine()
      listen = onEvent
      return () => {
        listen = () => {}
      }
    },
    status: () => ({
      ativo: !!started,
      port: null,
      cwd: started?.config.cwd ?? null,
      local: !!started?.models.isLocal,
      motor: 'harness',
      sessions: [...(started?.sessions.values() ?? [])].map(
        ({ id, dir, modelo, running, turno, waiting, allowed, saying }) => ({
          id,
          dir,
          modelo,
          turno,
          running: !!running,
          waiting: [...waiting.values()].map(({ event }) => event),
          always: [...allowed.values()],
          saying: saying(),
        }),
      ),
    }),
    // It can't end by itself.
    onMorte() {},
  }
}
