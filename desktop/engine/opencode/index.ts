import type { CodeEngine, CodeStartConfig, EngineEvent, EngineHost, EngineMessage } from '../../../common/coding'
import { withoutThoughts } from '../../../common/thoughts'
import { accessFrom, askAgain } from '../asking'
import { failure } from '../failure'
import { newModels } from '../models'
import { guideIn } from '../project'
import { newRouter } from '../routes'
import type { ToolServers } from '../servers'
import { checkFolder, standardModel } from '../start'
import { waysTo } from '../started'
import { PROVIDER, READER } from './config'
import { sayingOf } from './events'
import { findPlugins } from './plugins'
import { type Running, runOpencode } from './running'
import { newSession, type OutsideSession } from './session'

/** The same for a folder in which the program would run whatever stands there. */
const checkProject = async (folder: unknown, host: Pick<EngineHost, 'isPicked'>) => {
  const project = checkFolder(folder, host)
  const lugar = await findPlugins(project)
  if (!lugar) return project
  throw failure({
    text: '{lugar} faria o opencode rodar programas sem perguntar a você. Use o Artífice nesta pasta, ou apague isso se não conhece.',
    values: { lugar },
  })
}

export { lerLogErros } from './log'
export { findOpencode } from './program'

interface Started extends Running {
  config: CodeStartConfig & EngineHost & { cwd: string }
  current: OutsideSession | null
}

interface Message {
  info: {
    role: 'user' | 'assistant'
    /** `true` on what the program wrote for itself, to make room in a long conversation. */
    summary?: unknown
    time: { created: number; completed?: number }
  }
  parts: { type: string; text?: string; synthetic?: boolean }[]
}

const textsOf = ({ parts }: Message) =>
  parts.filter(({ type, text, synthetic }) => type === 'text' && text && !synthetic)

/** Without what the program says to itself: once it has made room, it repeats the question that had none. */
const withoutSummaries = (messages: Message[]) => {
  let question = ''
  return messages.filter((message, at) => {
    const { info, parts } = message
    if (info.summary === true || parts.some(({ type }) => type === 'compaction')) return false
    if (info.role === 'assistant') return true
    const before = question
    question = JSON.stringify(textsOf(message).map(({ text }) => text))
    return messages[at - 1]?.info.summary !== true || question !== before
  })
}

/** What the person and the agent said. Only the last answer of a turn has its end, and none while one runs. */
const messagesOf = (all: Message[], isRunning: boolean): EngineMessage[] => {
  const messages = withoutSummaries(all)
  return messages.map((message, at) => {
    const { role, time } = message.info
    const isAnswered = role === 'assistant' && !isRunning && messages[at + 1]?.info.role !== 'assistant'
    return {
      type: role,
      content: textsOf(message).map(({ text }) => ({
        type: 'text',
        text: role === 'assistant' ? withoutThoughts(text!) : text!,
      })),
      ...(isAnswered && { time: { completed: time.completed ?? time.created } }),
    }
  })
}

/** The outside program `opencode`, for those who have it, in the form of our own engine. */
export const newOpencode = (servers: ToolServers): CodeEngine => {
  let started: Started | null = null
  let starting: Promise<Started> | null = null
  let ending: Promise<unknown> = Promise.resolve()
  let listen: (event: EngineEvent) => void = () => {}
  let complain: (text: string) => void = () => {}
  let died: (code: number | null) => void = () => {}

  const { engine, sessionOf } = waysTo<OutsideSession, Started>(() => started)
  const done = { ok: true as const }
  const answerTo = (id: string, request: string, answer: unknown) => {
    sessionOf(id).waiting.get(request)?.answer(answer)
    return done
  }

  const route = newRouter({
    async 'POST /api/session'({ body: { model, location } }) {
      const { config, client, sessions, guards } = engine()
      const dir = await checkProject(location?.directory ?? config.cwd, config)
      // Without a title it would ask a model for one, which nobody reads and which counts as a message.
      const { id } = await client.ask<{ id: string }>('POST', '/session', dir, { title: 'Velmora' })
      // Its tools would do whatever they like there.
      if (!guards(dir))
        throw new Error(
          'Esta versão do opencode não deixa o Velmora perguntar a você antes de cada ação. Use a 1.19.5, ou o Artífice.',
        )
      // It gets its models ready only when it is first asked for them. While somebody writes their prompt nobody waits for that.
      client.ask('GET', '/config/providers', dir).catch(() => {})
      const session = newSession(id, dir, model?.id || standardModel(config))
      sessions.set(id, session)
      engine().current = session
      return { id }
    },
    async 'POST /api/session/{id}/prompt'({ id, body }) {
      const session = sessionOf(id)
      const text = `${body.prompt?.text ?? ''}`
      if (session.state !== 'idle') throw new Error('O agente ainda está trabalhando.')
      if (!text.trim()) throw new Error('Prompt vazio.')
      checkFolder(session.dir, engine().config)
      Object.assign(session, { state: 'sent', turno: session.turno + 1, turn: new AbortController() })
      const { turno, dir, modelo } = session
      try {
        await engine().client.ask('POST', `/session/${id}/prompt_async`, dir, {
          ...(engine().settings.acesso === 'readonly' && { agent: READER }),
          model: { providerID: PROVIDER, modelID: modelo },
          // The program reads it by itself only together with a repository's settings.
          system: await guideIn(dir),
          parts: [{ type: 'text', text }],
        })
      } catch (error) {
        session.state = 'idle'
        throw error
      }
      return { ...done, turno }
    },
    async 'POST /api/session/{id}/interrupt'({ id }) {
      await engine().interrupt(sessionOf(id))
      return done
    },
    'POST /api/session/{id}/model'({ id, body }) {
      const session = sessionOf(id)
      session.modelo = body.model?.id || session.modelo
      return done
    },
    async 'GET /api/session/{id}/message'({ id }) {
      const { dir, state } = sessionOf(id)
      return messagesOf(await engine().client.ask('GET', `/session/${id}/message`, dir), state !== 'idle')
    },
    'POST /api/session/{id}/permission/{request}/reply': ({ id, request, body }) => answerTo(id, request, body.reply),
    'POST /api/session/{id}/permission/forget'({ id }) {
      askAgain(sessionOf(id), listen)
      return done
    },
    'POST /api/session/{id}/question/{request}/reply': ({ id, request, body }) =>
      answerTo(id, request, body.answers ?? []),
    'POST /api/session/{id}/question/{request}/reject': ({ id, request }) => answerTo(id, request, null),
    'POST /api/access'({ body }) {
      const acesso = accessFrom(body.mode)
      engine().setAccess(acesso)
      return { ...done, acesso }
    },
  })

  const run = async (asked: CodeStartConfig & EngineHost): Promise<Started> => {
    // Two of them would share one database, and the second one gives up.
    await ending
    const tell = (event: EngineEvent) => listen(event)
    const models = await newModels(asked, tell)
    const config = { ...asked, cwd: await checkProject(asked.cwd, asked) }
    const running = await runOpencode(config, models, servers, {
      tell,
      complain: text => complain(text),
      died(code) {
        started = null
        died(code)
      },
    })
    return { ...running, config, current: null }
  }

  return {
    async start(config) {
      starting ??= started ? Promise.resolve(started) : run(config)
      try {
        started = await starting
        return { port: started.port }
      } finally {
        starting = null
      }
    },
    async stop() {
      // Somebody may change their mind while it begins.
      await starting?.catch(() => {})
      const old = started
      started = null
      if (old) ending = old.stop()
      await ending
    },
    async request(metodo, rota, corpo) {
      engine()
      const answer = route(metodo, rota, corpo)
      if (!answer) throw new Error(`rota não suportada pelo motor opencode: ${metodo ?? 'GET'} ${rota}`)
      return answer
    },
    async subscribeEvents(onEvent, onError) {
      engine()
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
      motor: 'opencode',
      sessions: [...(started?.sessions.values() ?? [])].map(session => ({
        id: session.id,
        dir: session.dir,
        modelo: session.modelo,
        turno: session.turno,
        running: session.state !== 'idle',
        saying: sayingOf(session),
        waiting: [...session.waiting.values()].map(({ event }) => event),
        always: [...session.allowed.values()],
      })),
    }),
    onMorte(callback) {
      died = callback
    },
  }
}
