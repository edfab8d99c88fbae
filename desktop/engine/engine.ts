import type { AccessMode, CodeEngine, CodeStartConfig, EngineHost, EngineId } from '../../common/coding'
import { newQueue } from '../../common/queue'
import { type Models, newModels } from './models'
import { accessFrom, revokeAllowed } from './permissions'
import { newRouter } from './routes'
import { messageOf, type Session } from './session'
import { checkFolder, defaultModelOf } from './start-config'

export type Config = CodeStartConfig & EngineHost & { cwd: string }

/** A running engine: everything that differs between the kinds of engines. */
export interface RunningEngine<One extends Session> {
  config: Config
  sessions: Map<string, One>
  settings: { acesso: AccessMode }
  /** The session that was created or used last. */
  latest?: One
  port?: number
  createSession(dir: string, modelo: string): One | Promise<One>
  isRunning(session: One): boolean
  /** Starts the turn whose number is in `session.turno`. */
  prompt(session: One, text: string): unknown
  interrupt(session: One): unknown
  /** Called after a change of the access mode: ends whatever the agent may no longer do. */
  endForbidden(): void
  /** Handles the routes that only this engine has. */
  route?: ReturnType<typeof newRouter>
  /** Resolves once everything that the engine started has ended. */
  stop(): Promise<unknown>
}

/** `showError` shows an error on the page. `died` is called when an engine ends without having been stopped. */
export interface Listeners {
  showError: (text: string) => void
  died: (code: number | null) => void
}

/** Creates an engine with everything that all of them have in common. `run` starts the part that differs. */
export const newEngine = <One extends Session>(
  motor: EngineId,
  run: (config: Config, models: Models, listeners: Listeners) => RunningEngine<One> | Promise<RunningEngine<One>>,
): CodeEngine => {
  /** Null while the engine isn't running. */
  let started: RunningEngine<One> | null = null
  let eventListener: Session['onEvent'] = () => {}
  let errorListener: Listeners['showError'] = () => {}
  let died: Listeners['died'] = () => {}
  /** Starts and stops wait for each other, since two starts at the same time would run the engine twice. */
  const queue = newQueue()

  const start = async (config: CodeStartConfig & EngineHost) => {
    const models = await newModels(config, event => eventListener(event))
    return run({ ...config, cwd: checkFolder(config.cwd, config) }, models, {
      showError: text => errorListener(text),
      died(code) {
        started = null
        died(code)
      },
    })
  }
  const runningEngine = () => {
    if (!started) throw new Error('O módulo de código não está ativo.')
    return started
  }
  const sessionOf = (id: string) => {
    const session = runningEngine().sessions.get(id)
    if (!session) throw new Error('Sessão não encontrada.')
    runningEngine().latest = session
    return session
  }
  const done = { ok: true as const }
  const answerTo = (id: string, request: string, answer: unknown) => {
    sessionOf(id).openQuestions.get(request)?.answer(answer)
    return done
  }

  const route = newRouter({
    async 'POST /api/session'({ body: { model, location } }) {
      const { config, sessions } = runningEngine()
      const dir = checkFolder(location?.directory ?? config.cwd, config)
      const session = await runningEngine().createSession(dir, model?.id || defaultModelOf(config))
      session.onEvent = event => eventListener(event)
      sessions.set(session.id, session)
      runningEngine().latest = session
      return { id: session.id, info: { id: session.id } }
    },
    async 'POST /api/session/{id}/prompt'({ id, body }) {
      const session = sessionOf(id)
      const text = `${body.prompt?.text ?? ''}`
      if (runningEngine().isRunning(session)) throw new Error('O agente ainda está trabalhando.')
      if (!text.trim()) throw new Error('Prompt vazio.')
      checkFolder(session.dir, runningEngine().config)
      const turno = ++session.turno
      session.messages.set(`${turno}`, messageOf('user', text))
      await runningEngine().prompt(session, text)
      return { ...done, turno }
    },
    async 'POST /api/session/{id}/interrupt'({ id }) {
      await runningEngine().interrupt(sessionOf(id))
      return done
    },
    'POST /api/session/{id}/model'({ id, body }) {
      const session = sessionOf(id)
      session.modelo = body.model?.id || session.modelo
      return done
    },
    'GET /api/session/{id}/message'({ id }) {
      const session = sessionOf(id)
      const messages = [...session.messages.values()]
      return runningEngine().isRunning(session) ? messages.map(({ type, content }) => ({ type, content })) : messages
    },
    'POST /api/session/{id}/permission/{request}/reply': ({ id, request, body }) => answerTo(id, request, body.reply),
    'POST /api/session/{id}/permission/forget'({ id }) {
      revokeAllowed(sessionOf(id))
      return done
    },
    'POST /api/session/{id}/question/{request}/reply': ({ id, request, body }) =>
      answerTo(id, request, body.answers ?? []),
    'POST /api/session/{id}/question/{request}/reject': ({ id, request }) => answerTo(id, request, null),
    'POST /api/access'({ body }) {
      const { sessions, settings } = runningEngine()
      settings.acesso = accessFrom(body.mode)
      runningEngine().endForbidden()
      if (settings.acesso === 'readonly') for (const session of sessions.values()) revokeAllowed(session)
      return { ...done, acesso: settings.acesso }
    },
  })

  return {
    start: config =>
      queue(async () => {
        started ??= await start(config)
        return { port: started.port ?? null }
      }),
    stop: () =>
      queue(async () => {
        const old = started
        started = null
        await old?.stop()
      }),
    async request(metodo, rota, corpo) {
      const { route: ownRoute } = runningEngine()
      const answer = route(metodo, rota, corpo) ?? ownRoute?.(metodo, rota, corpo)
      if (!answer) throw new Error(`rota não suportada pelo motor ${motor}: ${metodo ?? 'GET'} ${rota}`)
      return answer
    },
    async subscribeEvents(onEvent, onError) {
      runningEngine()
      eventListener = onEvent
      errorListener = onError
      return () => {
        eventListener = () => {}
        errorListener = () => {}
      }
    },
    status: () => ({
      ativo: !!started,
      port: started?.port ?? null,
      cwd: started?.config.cwd ?? null,
      local: !!started?.config.localUrl,
      localUrl: started?.config.localUrl || null,
      motor,
      sessions: [...(started?.sessions.values() ?? [])].map(session => ({
        id: session.id,
        dir: session.dir,
        modelo: session.modelo,
        turno: session.turno,
        running: runningEngine().isRunning(session),
        saying: [...session.openParts].flatMap(soFar => soFar()),
        waiting: [...session.openQuestions.values()].map(({ event }) => event),
        always: [...session.allowed.values()],
      })),
    }),
    onMorte(callback) {
      died = callback
    },
  }
}
