import { randomBytes } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type { AccessMode, CodeStartConfig, EngineError, EngineEvent } from '../../../common/coding'
import { ENGINE_ENDED } from '../../../common/desktop'
import { LEFT_TO_IT } from '../harness/tools/question'
import type { Models } from '../models'
import type { ToolServers } from '../servers'
import { allowedBy, type Permission, permissionOf, type Question, questionOf } from './asking'
import { openBridge } from './bridge'
import { CHANGING, environmentFor, rulesFor } from './config'
import { endTurn, INTERRUPTED, translate } from './events'
import { startServer } from './program'
import { type Heard, keepListening, newClient } from './server'
import { type OutsideSession, turnOf } from './session'

const REFUSED = 'A pessoa RECUSOU isto. Continue a tarefa sem esta chamada, sem repeti-la.'

/** Milliseconds that it has to end what its agents do, before it is ended itself. */
const PATIENCE = 2000

interface Listeners {
  tell: (event: EngineEvent) => void
  complain: (text: string) => void
  /** The program ended without having been asked to. */
  died: (code: number | null) => void
}

/** Starts the outside program, and keeps its sessions in step with what it says. */
export const runOpencode = async (
  config: CodeStartConfig & { cwd: string },
  models: Models,
  servers: ToolServers,
  { tell, complain, died }: Listeners,
) => {
  const bridge = models.isLocal ? null : await openBridge(models)
  const way = bridge ?? { address: config.localUrl!.replace(/\/+$/, ''), key: 'local' }
  const password = randomBytes(24).toString('base64url')
  const over = new AbortController()
  const { program, port } = await startServer(config.cwd, environmentFor(config, way, password, servers)).catch(
    error => {
      bridge?.close()
      throw error
    },
  )
  const client = newClient(port, password)
  const sessions = new Map<string, OutsideSession>()
  /** Sessions of the helpers that an agent calls, with those that they work for. */
  const helpers = new Map<string, string>()
  const asked = new Map<string, Permission>()
  let access: AccessMode = config.acesso ?? 'workspace'

  const isBusy = async ({ id, dir }: OutsideSession) =>
    id in (await client.ask<Record<string, unknown>>('GET', '/session/status', dir))

  /** A turn's end can be told twice, the second time when the next one has begun. */
  const endIfOver = async (session: OutsideSession) => {
    const { turno } = session
    if (await isBusy(session).catch(() => false)) return
    if (session.turno === turno && session.state === 'busy') endTurn(session, tell)
  }

  const reply = (session: OutsideSession, id: string, answer: 'once' | 'reject') => {
    const words = answer === 'reject' && { message: REFUSED }
    return client.ask('POST', `/permission/${id}/reply`, session.dir, { reply: answer, ...words })
  }
  const decide = (session: OutsideSession, permission: Permission) => {
    const { id } = permission
    const allowed = allowedBy(permission)
    const isAllowed = allowed.length > 0 && allowed.every(one => session.allowed.has(one))
    if (access === 'full' || isAllowed) return reply(session, id, 'once')
    if (access === 'readonly' && CHANGING.includes(permission.permission)) return reply(session, id, 'reject')
    asked.set(id, permission)
    ask(session, { type: 'session.next.permission.asked', data: permissionOf(session, permission, servers) })
  }
  const ask = (session: OutsideSession, event: EngineEvent & { data: { id: string } }) => {
    session.waiting.set(event.data.id, event)
    tell(event)
  }

  /** What a session has asked for and may no longer do, nobody can allow. */
  const refuseChanging = (session: OutsideSession) =>
    [...session.waiting.keys()]
      .filter(id => CHANGING.includes(asked.get(id)?.permission ?? ''))
      .map(id => {
        session.waiting.delete(id)
        asked.delete(id)
        tell({ type: 'session.next.permission.withdrawn', data: { ...turnOf(session), id } })
        return reply(session, id, 'reject')
      })

  const hear = ({ type, properties = {} }: Heard) => {
    const { sessionID = '', info, status } = properties
    if (type === 'session.created' && info?.parentID) {
      helpers.set(info.id, helpers.get(info.parentID) ?? info.parentID)
    }
    const session = sessions.get(helpers.get(sessionID) ?? sessionID)
    if (!session) return
    if (type === 'permission.asked' || type === 'question.asked') {
      const question = properties as unknown as Permission & Question
      // A call that was stopped may still ask, and nobody waits for the answer.
      const isOver = session.id === sessionID && !session.answers.has(question.tool?.messageID ?? '')
      if (isOver || session.state === 'idle') return
      if (type === 'question.asked') ask(session, { type: 'question.v2.asked', data: questionOf(session, question) })
      else decide(session, question)?.catch((error: Error) => complain(error.message))
    } else if (session.id !== sessionID) return
    else if (type === 'session.status' && status?.type === 'busy' && session.state === 'sent') session.state = 'busy'
    else if (type === 'session.idle' && session.state === 'busy') void endIfOver(session)
    else translate(session, type, properties, tell)
  }

  const running = () => [...sessions.values()].filter(({ state }) => state !== 'idle')
  const endAll = (why: EngineError) => {
    for (const session of running()) {
      session.failure = why
      endTurn(session, tell)
    }
  }
  const abort = ({ id, dir }: OutsideSession) => client.ask('POST', `/session/${id}/abort`, dir)
  const stop = async () => {
    over.abort()
    // Its commands run in groups of their own, which only it can end.
    await Promise.race([Promise.allSettled(running().map(abort)), wait(PATIENCE)])
    endAll(INTERRUPTED)
    bridge?.close()
    await program.stop()
  }
  void program.ended.then(({ code }) => {
    if (over.signal.aborted) return
    over.abort()
    endAll({ message: ENGINE_ENDED })
    bridge?.close()
    died(code)
  })
  const reopened = () => {
    for (const session of running()) {
      session.state = 'busy'
      void endIfOver(session)
    }
  }
  await keepListening(client, over.signal, hear, { reopened, failed: complain }).catch(async error => {
    await stop()
    throw error
  })

  return {
    port,
    client,
    sessions,
    stop,
    rules: () => rulesFor(access, models.isLocal),
    async setAccess(mode: AccessMode) {
      access = mode
      const withdrawn = mode === 'readonly' ? [...sessions.values()].flatMap(refuseChanging) : []
      const permission = rulesFor(mode, models.isLocal)
      await Promise.all([
        ...withdrawn,
        ...[...sessions.values()].map(({ id, dir }) => client.ask('PATCH', `/session/${id}`, dir, { permission })),
      ])
    },
    async interrupt(session: OutsideSession) {
      const { turno } = session
      while (session.state !== 'idle' && session.turno === turno) {
        session.failure = INTERRUPTED
        await abort(session)
        await wait(100)
        // It may have been stopped before it had begun.
        if (session.state === 'sent' && !(await isBusy(session))) endTurn(session, tell)
      }
    },
    async answerPermission(session: OutsideSession, id: string, answer: unknown) {
      if (!session.waiting.delete(id)) return
      if (answer === 'always') for (const one of allowedBy(asked.get(id)!)) session.allowed.add(one)
      asked.delete(id)
      await reply(session, id, answer === 'once' || answer === 'always' ? 'once' : 'reject')
    },
    async answerQuestion(session: OutsideSession, id: string, answers: string[][] | null) {
      const event = session.waiting.get(id)
      if (event?.type !== 'question.v2.asked') return
      session.waiting.delete(id)
      // A refusal in the program's own way would end the turn.
      const given = answers ?? event.data.questions.map(() => [LEFT_TO_IT])
      await client.ask('POST', `/question/${id}/reply`, session.dir, { answers: given })
    },
  }
}

export type Running = Awaited<ReturnType<typeof runOpencode>>
