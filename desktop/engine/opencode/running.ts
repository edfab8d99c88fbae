import { randomUUID } from 'node:crypto'
import type { AccessMode, EngineError } from '../../../common/coding'
import { ENGINE_ENDED } from '../../../common/desktop'
import type { ToolServers } from '../../../common/mcp/summary'
import { withdraw } from '../asking'
import type { Config, Listeners } from '../engine'
import { INTERRUPTED, WITHDRAWN } from '../failure'
import type { Models } from '../models'
import { tell } from '../session'
import { environmentFor } from './config'
import { ANSWERS } from './events'
import { openGate } from './gate'
import { newJudge } from './judge'
import { startServer } from './program'
import { QUESTIONS } from './questions'
import { type Heard, newClient } from './server'
import { isPast, momentOf, type OutsideSession } from './session'
import { CHANGING } from './steps'
import { newTurns } from './turns'

/** Starts opencode, and updates its sessions by its events. */
export const runOpencode = async (
  config: Config,
  models: Models,
  servers: ToolServers,
  { complain, died }: Listeners,
) => {
  const settings = { acesso: config.acesso ?? ('workspace' as AccessMode) }
  const sessions = new Map<string, OutsideSession>()
  /** The sessions of subagents, each with the session for which it works. */
  const subagents = new Map<string, string>()
  const sessionOf = (id: string) => sessions.get(subagents.get(id) ?? id)
  const started = servers.resumo()
  /** opencode keeps using the servers with which it was started. If one was removed or replaced, its tools aren't known. */
  const serversNow = () => {
    const now = servers.resumo()
    return started.map(
      server => now.find(({ nome, id }) => nome === server.nome && id === server.id) ?? { ...server, tools: [] },
    )
  }

  const gate = await openGate(
    models,
    call => judge.judge(call),
    (sessionID, shown) => judge.hasShown(sessionID, shown),
  )
  const password = randomUUID()
  const over = new AbortController()
  const env = environmentFor(config, password, gate, servers)
  const { program, port } = await startServer(config.cwd, env).catch(error => {
    gate.close()
    throw error
  })
  const client = newClient(port, password)
  const judge = newJudge({ settings, client, gate, program, sessionOf, serversNow })
  const turns = newTurns(sessions, client)

  /** Passes a question of opencode on to the person. */
  const answer = (session: OutsideSession, type: string, asked: object) => {
    const moment = momentOf(session, settings)
    const answered = QUESTIONS[type](client, moment, asked as never)
    answered.catch((error: Error) => moment.signal.aborted || complain(error.message))
  }

  /** Handlers for the events of a session itself, but not of its subagents. */
  const hearers: Record<string, (session: OutsideSession, said: never) => unknown> = { ...ANSWERS, ...turns.events }

  const hear = ({ type, properties: said = {} }: Heard) => {
    const { sessionID = '', info, part, tool } = said
    if (type === 'session.created' && info?.parentID) {
      subagents.set(info.id, subagents.get(info.parentID) ?? info.parentID)
    }
    const session = sessionOf(sessionID)
    if (!session) return
    if (part?.type === 'tool') judge.hear(session, sessionID, part)
    else if (isPast(session, sessionID, tool?.messageID)) return
    else if (type in QUESTIONS) answer(session, type, said)
    else if (session.id === sessionID) hearers[type]?.(session, said as never)
  }

  const stop = async (why: EngineError = INTERRUPTED) => {
    over.abort()
    turns.endAll(why)
    gate.close()
    await program.stop()
    await judge.close()
  }
  void program.ended.then(({ code }) => {
    if (over.signal.aborted) return
    const error = { message: ENGINE_ENDED }
    for (const session of turns.running()) tell(session, 'session.error', { error })
    void stop(error)
    died(code)
  })
  const reopened = () => {
    judge.waitNoMore()
    turns.checkAll()
  }
  await client.listen(over.signal, hear, { reopened, failed: complain }).catch(async error => {
    await stop()
    throw error
  })

  return {
    config,
    port,
    client,
    sessions,
    stop,
    guards: gate.guards,
    settings,
    /** After a change to read-only access, ends everything that could change something. */
    narrow() {
      if (settings.acesso !== 'readonly') return
      for (const session of sessions.values()) {
        withdraw(session, action => !CHANGING.includes(action))
        // opencode can only end a command together with its turn.
        if (!session.commands.size) continue
        tell(session, 'session.error', { error: WITHDRAWN })
        turns.interrupt(session, WITHDRAWN).catch((error: Error) => complain(error.message))
      }
    },
    interrupt: turns.interrupt,
  }
}
