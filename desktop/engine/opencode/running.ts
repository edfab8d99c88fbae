import { randomUUID } from 'node:crypto'
import { EventEmitter, once } from 'node:events'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { AccessMode, EngineError, EngineQuestion } from '../../../common/coding'
import { ENGINE_ENDED } from '../../../common/desktop'
import type { ToolServers } from '../../../common/mcp/summary'
import { pause } from '../../../common/pause'
import { beginning } from '../../../common/text'
import { isWithin, realPath } from '../../folders'
import { endMarked } from '../../process'
import { isAllowed, LEFT_TO_IT, waitForPerson, withdraw } from '../asking'
import type { Config, Listeners } from '../engine'
import { BROKEN, failure, INTERRUPTED, ONLY_READING, reasonOf, WITHDRAWN } from '../failure'
import { newId } from '../id'
import type { Models } from '../models'
import { tell, turnOf } from '../session'
import { hasRead, type Known, writeAll } from '../writing'
import { environmentFor } from './config'
import { callKey, endTurn, takeTool, tellCalled, translate } from './events'
import { type Brought, doneArgs, openGate, type Shown, type Verdict } from './gate'
import { ownFolder } from './log'
import { startServer } from './program'
import { type Heard, newClient } from './server'
import type { OutsideSession } from './session'
import { type Call, CHANGING, leavingNothing, noFileOf, planOf, step, stepsOf, wayOut } from './steps'
import { openWeb } from './web'

const REFUSED = 'A pessoa RECUSOU isto. Continue a tarefa sem esta chamada, sem repeti-la.'

/** A question of the agent, which may say nothing of how it can be answered. */
interface Question {
  id: string
  /** Which call it is about. */
  tool?: { messageID: string }
  questions: (Omit<Asked, 'multiple' | 'custom'> & Partial<Asked>)[]
}
type Asked = EngineQuestion['questions'][number]

/** What the program asks for by its own rules. */
interface Permission {
  id: string
  permission: string
  metadata?: { input?: unknown }
}

/** Starts the outside program, and keeps its sessions in step with what it says. */
export const runOpencode = async (
  config: Config,
  models: Models,
  servers: ToolServers,
  { complain, died }: Listeners,
) => {
  const settings = { acesso: config.acesso ?? ('workspace' as AccessMode) }
  const sessions = new Map<string, OutsideSession>()
  /** Sessions of the helpers that an agent calls, with those that they work for. */
  const helpers = new Map<string, string>()
  const sessionOf = (id: string) => sessions.get(helpers.get(id) ?? id)
  /** What each of them knows of the files, helpers too. */
  const memories = new Map<string, Known>()
  const knownTo = (id: string) => memories.get(id) ?? memories.set(id, new Map()).get(id)!
  /** Files outside of the projects into which the program wrote what was too long for a session. */
  const lent = new Set<string>()
  /** By which the programs are found that commands have started. */
  const marks = new Map<string, string>()
  /** Calls at work that the stream of events has come to: all that was said before them has been told. */
  const reached = new Set<string>()
  const arrivals = new EventEmitter()
  const lend = (path: string) => {
    const [results, file] = [join(ownFolder(), 'tool-output'), path].map(realPath)
    // A tool server can name any file as its own long result.
    if (results && file && isWithin(results, file)) lent.add(file)
  }
  /** What a private project's commands said doesn't outlast it either. Some may be gone already. */
  const removeLent = () => Promise.allSettled([...lent].map(file => rm(file)))
  const started = servers.resumo()
  /** Those that the program was started with go on in it. Of one that has gone since, or was replaced, no tool is known. */
  const serversNow = () => {
    const now = servers.resumo()
    return started.map(
      server => now.find(({ nome, id }) => nome === server.nome && id === server.id) ?? { ...server, tools: [] },
    )
  }
  const momentOf = (session: OutsideSession) => ({ session, settings, signal: session.turn.signal })

  /** Fails where a call may not do what it is about to do, by the access that holds now. */
  const check = ({ tool, args }: Call, { dir }: OutsideSession) => {
    const lugar = wayOut({ tool, args }, dir, lent)
    if (lugar) {
      const words = { text: 'Fica fora da pasta do projeto: {lugar}', values: { lugar } }
      throw failure(words, `Caminho fora da pasta do projeto: ${lugar}`)
    }
    const pipe = noFileOf({ tool, args }, dir)
    if (pipe) throw failure(BROKEN, `Não é um arquivo: ${pipe}`)
    // One that the program doesn't even offer now becomes a call of a tool that says so.
    const meant = tool === 'invalid' ? `${args.tool}` : tool
    if (settings.acesso === 'readonly' && CHANGING.includes(meant)) throw ONLY_READING
    if (tool === 'webfetch') web.check(`${args.url}`)
  }
  /** A project's skill is one of its files, wherever a link leads. The person's own lie elsewhere. */
  const checkSkill = async ({ args }: Call, session: OutsideSession) => {
    const skills = await client.ask<{ name: string; location: string }[]>('GET', '/skill', session.dir)
    const root = realPath(session.dir) ?? session.dir
    for (const { name, location } of skills) {
      if (name === args.name && isWithin(root, location)) check({ tool: 'read', args: { filePath: location } }, session)
    }
  }
  /** Fails where a call may not be done, by the rules or by the person. */
  const allow = async (call: Call, session: OutsideSession, known: Known) => {
    check(call, session)
    if (call.tool === 'skill') await checkSkill(call, session)
    for (const step of stepsOf(call, session, serversNow(), known)) {
      const isFine = await isAllowed(step, momentOf(session))
      // Much may have changed while the person thought.
      check(call, session)
      if (!isFine) throw failure({ text: 'recusado pela pessoa' }, REFUSED)
    }
  }
  const letThrough = async (call: Call, session: OutsideSession, known: Known) => {
    await allow(call, session, known)
    const plan = planOf(call, session.dir, serversNow())
    if (plan) {
      const changes = await writeAll(session.dir, known, plan)
      return { args: doneArgs(`OK: ${changes.map(({ filePath, movesTo }) => movesTo ?? filePath).join(', ')}`) }
    }
    if (call.tool !== 'webfetch') return {}
    const { tool, args } = call
    const allowNext = (url: string) => allow({ tool, args: { url } }, session, known)
    return { args: { url: gate.lend(await web.open(`${args.url}`, session.turn.signal, allowNext)) } }
  }
  const judge = async ({ sessionID, callID, tool, args }: Brought): Promise<Verdict> => {
    const session = sessionOf(sessionID)
    if (!session || session.state === 'idle') return { refused: INTERRUPTED.message }
    const key = callKey(sessionID, callID)
    // A call takes a shorter way than the words that announce it. It doesn't wait for them for ever.
    if (!reached.has(key)) {
      const { signal } = session.turn
      const patience = AbortSignal.any([signal, AbortSignal.timeout(1000)])
      await once(arrivals, key, { signal: patience }).catch(() => signal.throwIfAborted())
    }
    if (tool !== 'invalid') tellCalled(session, key, tool, args)
    try {
      const verdict = await letThrough({ tool, args }, session, knownTo(sessionID))
      if (tool !== 'bash') return verdict
      const mark = `${program.mark}:${newId('run')}`
      session.commands.add(key)
      marks.set(key, mark)
      return { args: { command: leavingNothing(`${args.command}`, mark) } }
    } catch (error) {
      const reason = reasonOf(error as Error)
      session.refused.set(key, reason)
      return { refused: reason.message }
    }
  }

  const hasShown = async (sessionID: string, { path, text }: Shown) => {
    const session = sessionOf(sessionID)
    if (session) await hasRead(session.dir, knownTo(sessionID), path, text)
  }

  const web = openWeb()
  const gate = await openGate(models, judge, hasShown)
  const closeDoors = () => {
    for (const door of [web, gate]) door.close()
  }
  const password = randomUUID()
  const over = new AbortController()
  const env = environmentFor(config, password, gate, servers)
  const { program, port } = await startServer(config.cwd, env).catch(error => {
    closeDoors()
    throw error
  })
  const client = newClient(port, password)

  const isBusy = async ({ id, dir }: OutsideSession) =>
    id in (await client.ask<Record<string, unknown>>('GET', '/session/status', dir))

  /** A turn's end can be told twice, the second time when the next one has begun. */
  const endIfOver = async (session: OutsideSession) => {
    const { turno } = session
    if (await isBusy(session).catch(() => false)) return
    if (session.turno === turno && session.state === 'busy') endTurn(session)
  }

  /** What the program asks by itself our gate has let through, except for an agent that goes in circles. */
  const answerPermission = async (session: OutsideSession, { id, permission, metadata }: Permission) => {
    const again = step(permission, permission, () => ({
      words: { text: 'O agente repete sem parar a mesma chamada. Continuar?' },
      target: beginning(JSON.stringify(metadata?.input ?? ''), 200),
      always: { text: 'repetir a mesma chamada' },
    }))
    const isFine = permission !== 'doom_loop' || (await isAllowed(again, momentOf(session)))
    const reply = isFine ? { reply: 'once' } : { reply: 'reject', message: REFUSED }
    await client.ask('POST', `/permission/${id}/reply`, session.dir, reply)
  }

  const answerQuestion = async (session: OutsideSession, asked: Question) => {
    const questions = asked.questions.map(one => ({ ...one, multiple: !!one.multiple, custom: one.custom !== false }))
    const data = { id: asked.id, ...turnOf(session), questions }
    const answers = await waitForPerson(momentOf(session), { type: 'question.v2.asked', data })
    // A refusal in the program's own way would end the turn.
    const given = answers ?? questions.map(() => [LEFT_TO_IT])
    await client.ask('POST', `/question/${asked.id}/reply`, session.dir, { answers: given })
  }

  const hear = ({ type, properties = {} }: Heard) => {
    const { sessionID = '', info, status, part } = properties
    if (type === 'session.created' && info?.parentID) {
      helpers.set(info.id, helpers.get(info.parentID) ?? info.parentID)
    }
    const session = sessionOf(sessionID)
    if (!session) return
    const { callID, state } = part ?? {}
    const key = callKey(sessionID, callID)
    const { outputPath } = state?.metadata ?? {}
    if (outputPath) lend(outputPath)
    if (callID) {
      reached.add(key)
      arrivals.emit(key)
    }
    if (state?.status === 'completed' || state?.status === 'error') {
      session.commands.delete(key)
      reached.delete(key)
      const mark = marks.get(key)
      if (mark) void endMarked(mark)
      marks.delete(key)
    }
    if (type === 'permission.asked' || type === 'question.asked') {
      const question = properties as unknown as Permission & Question
      const { messageID } = question.tool ?? {}
      // A call that was stopped may still ask, and nobody waits for the answer. Whether the agent may go on belongs to none.
      const isOver = session.id === sessionID && messageID && !session.answers.has(messageID)
      if (isOver || session.state === 'idle') return
      const { signal } = session.turn
      const answer = type === 'question.asked' ? answerQuestion : answerPermission
      answer(session, question).catch((error: Error) => signal.aborted || complain(error.message))
    } else if (session.id !== sessionID) {
      if (part?.type === 'tool' && session.state !== 'idle') takeTool(session, key, part)
    } else if (type === 'session.status' && status?.type === 'busy' && session.state === 'sent') session.state = 'busy'
    else if (type === 'session.idle' && session.state === 'busy') void endIfOver(session)
    else translate(session, type, properties)
  }

  const running = () => [...sessions.values()].filter(({ state }) => state !== 'idle')
  const endAll = (why: EngineError) => {
    for (const session of running()) {
      session.failure = why
      endTurn(session)
    }
  }
  const abort = ({ id, dir }: OutsideSession) => client.ask('POST', `/session/${id}/abort`, dir)
  const stop = async (why = INTERRUPTED) => {
    over.abort()
    endAll(why)
    closeDoors()
    await program.stop()
    await removeLent()
  }
  void program.ended.then(({ code }) => {
    if (over.signal.aborted) return
    const error = { message: ENGINE_ENDED }
    for (const session of running()) tell(session, 'session.error', { error })
    void stop(error)
    died(code)
  })
  const reopened = () => {
    for (const key of arrivals.eventNames()) arrivals.emit(key)
    for (const session of running()) {
      session.state = 'busy'
      void endIfOver(session)
    }
  }
  await client.listen(over.signal, hear, { reopened, failed: complain }).catch(async error => {
    await stop()
    throw error
  })

  const interrupt = async (session: OutsideSession, why = INTERRUPTED) => {
    const { turno } = session
    while (session.state !== 'idle' && session.turno === turno) {
      session.failure = why
      await abort(session)
      await pause(100)
      // It may have been stopped before it had begun. Otherwise the next one may have been sent by now.
      if (session.state === 'sent' && !(await isBusy(session)) && session.turno === turno) endTurn(session)
    }
  }

  return {
    config,
    port,
    client,
    sessions,
    stop,
    guards: gate.guards,
    settings,
    /** Ends whatever changes something, for an agent that may only look by now. */
    narrow() {
      if (settings.acesso !== 'readonly') return
      for (const session of sessions.values()) {
        withdraw(session, action => !CHANGING.includes(action))
        // No command ends alone.
        if (!session.commands.size) continue
        tell(session, 'session.error', { error: WITHDRAWN })
        interrupt(session, WITHDRAWN).catch((error: Error) => complain(error.message))
      }
    },
    interrupt,
  }
}
