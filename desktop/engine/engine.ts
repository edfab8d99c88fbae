import type { AccessMode, CodeEngine, CodeStartConfig, EngineHost, EngineId } from '../../common/coding'
import { newLine } from '../../common/line'
import { accessFrom, askAgain } from './asking'
import { type Models, newModels } from './models'
import { newRouter } from './routes'
import { messageOf, type Session } from './session'
import { checkFolder, standardModel } from './start'

export type Config = CodeStartConfig & EngineHost & { cwd: string }

/** A running engine: everything that differs between the kinds of engines. */
export interface Started<One extends Session> {
  config: Config
  sessions: Map<string, One>
  settings: { acesso: AccessMode }
  /** The session that was created or used last. */
  latest?: One
  port?: number
  begin(dir: string, modelo: string): One | Promise<One>
  isRunning(session: One): boolean
  /** Starts the turn whose number is in `session.turno`. */
  prompt(session: One, text: string): unknown
  interrupt(session: One): unknown
  /** Called after a change of the access mode: ends whatever the agent may no longer do. */
  narrow(): void
  /** Handles the routes that only this engine has. */
  route?: ReturnType<typeof newRouter>
  /** Resolves once everything that the engine started has ended. */
  stop(): Promise<unknown>
}

/** `complain` shows an error on the page. `died` is called when an engine ends without having been stopped. */
export interface Listeners {
  complain: (text: string) => void
  died: (code: number | null) => void
}

/** Creates an engine with everything that all of them have in common. `run` starts the rest. */
export const newEngine = <One extends Session>(
  motor: EngineId,
  run: (config: Config, models: Models, listeners: Listeners) => Started<One> | Promise<Started<One>>,
): CodeEngine => {
  /** Null while the engine isn't running. */
  let started: Started<One> | null = null
  let listen: Session['listen'] = () => {}
  let complain: Listeners['complain'] = () => {}
  let died: Listeners['died'] = () => {}
  /** Starts and stops wait for each other, since two starts at the same time would run the engine twice. */
  const inOrder = newLine()

  const start = async (asked: CodeStartConfig & EngineHost) => {
    const models = await newModels(asked, event => listen(event))
    return run({ ...asked, cwd: checkFolder(asked.cwd, asked) }, models, {
      complain: text => complain(text),
      died(code) {
        started = null
        died(code)
      },
    })
  }
  const now = () => {
    if (!started) throw new Error('O módulo de código não está ativo.')
    return started
  }
  const sessionOf = (id: string) => {
    const session = now().sessions.get(id)
    if (!session) throw new Error('Sessão não encontrada.')
    now().latest = session
    return session
  }
  const done = { ok: true as const }
  const answerTo = (id: string, request: string, answer: unknown) => {
    sessionOf(id).waiting.get(request)?.answer(answer)
    return done
  }

  const route = newRouter({
    async 'POST /api/session'({ body: { model, location } }) {
      const { config, sessions } = now()
      const dir = checkFolder(location?.directory ?? config.cwd, config)
      const session = await now().begin(dir, model?.id || standardModel(config))
      session.listen = event => listen(event)
      sessions.set(session.id, session)
      now().latest = session
      return { id: session.id, info: { id: session.id } }
    },
    async 'POST /api/session/{id}/prompt'({ id, body }) {
      const session = sessionOf(id)
      const text = `${body.prompt?.text ?? ''}`
      if (now().isRunning(session)) throw new Error('O agente ainda está trabalhando.')
      if (!text.trim()) throw new Error('Prompt vazio.')
      checkFolder(session.dir, now().config)
      const turno = ++session.turno
      session.said.set(`${turno}`, messageOf('user', text))
      await now().prompt(session, text)
      return { ...done, turno }
    },
    async 'POST /api/session/{id}/interrupt'({ id }) {
      await now().interrupt(sessionOf(id))
      return done
    },
    'POST /api/session/{id}/model'({ id, body }) {
      const session = sessionOf(id)
      session.modelo = body.model?.id || session.modelo
      return done
    },
    'GET /api/session/{id}/message'({ id }) {
      const session = sessionOf(id)
      const said = [...session.said.values()]
      return now().isRunning(session) ? said.map(({ type, content }) => ({ type, content })) : said
    },
    'POST /api/session/{id}/permission/{request}/reply': ({ id, request, body }) => answerTo(id, request, body.reply),
    'POST /api/session/{id}/permission/forget'({ id }) {
      askAgain(sessionOf(id))
      return done
    },
    'POST /api/session/{id}/question/{request}/reply': ({ id, request, body }) =>
      answerTo(id, request, body.answers ?? []),
    'POST /api/session/{id}/question/{request}/reject': ({ id, request }) => answerTo(id, request, null),
    'POST /api/access'({ body }) {
      const { sessions, settings } = now()
      settings.acesso = accessFrom(body.mode)
      now().narrow()
      if (settings.acesso === 'readonly') for (const session of sessions.values()) askAgain(session)
      return { ...done, acesso: settings.acesso }
    },
  })

  return {
    start: config =>
      inOrder(async () => {
        started ??= await start(config)
        return { port: started.port ?? null }
      }),
    stop: () =>
      inOrder(async () => {
        const old = started
        started = null
        await old?.stop()
      }),
    async request(metodo, rota, corpo) {
      const { route: own } = now()
      const answer = route(metodo, rota, corpo) ?? own?.(metodo, rota, corpo)
      if (!answer) throw new Error(`rota não suportada pelo motor ${motor}: ${metodo ?? 'GET'} ${rota}`)
      return answer
    },
    async subscribeEvents(onEvent, onError) {
      now()
      listen = onEvent
      complain = onError
      return () => {
        listen = () => {}
        complain = () => {}
      }
    },
    status: () => ({
      ativo: !!started,
      port: started?.port ?? null,
      cwd: started?.config.cwd ?? null,
      local: !!started?.config.localUrl,
      motor,
      sessions: [...(started?.sessions.values() ?? [])].map(session => ({
        id: session.id,
        dir: session.dir,
        modelo: session.modelo,
        turno: session.turno,
        running: now().isRunning(session),
        saying: [...session.saying].flatMap(soFar => soFar()),
        waiting: [...session.waiting.values()].map(({ event }) => event),
        always: [...session.allowed.values()],
      })),
    }),
    onMorte(callback) {
      died = callback
    },
  }
}
