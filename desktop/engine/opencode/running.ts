import { randomUUID } from 'node:crypto'
import type { AccessMode, EngineError } from '../../../common/coding'
import { ENGINE_ENDED } from '../../../common/desktop'
import type { ToolServers } from '../../../common/mcp/summary'
import type { Config, Listeners } from '../engine'
import { INTERRUPTED, WITHDRAWN } from '../failure'
import type { Models } from '../models'
import { withdrawQuestions } from '../permissions'
import { sendEvent } from '../session'
import { newClient, type OpencodeEvent } from './client'
import { environmentFor } from './config'
import { ANSWER_HANDLERS } from './events'
import { openGate } from './gate'
import { newJudge } from './judge'
import { startServer } from './program'
import { QUESTION_HANDLERS } from './questions'
import { isFromEarlierTurn, type OpencodeSession, turnContextOf } from './session'
import { CHANGING_TOOLS } from './steps'
import { newTurns } from './turns'

/** Starts opencode, and updates its sessions by its events. */
export const runOpencode = async (
  config: Config,
  models: Models,
  servers: ToolServers,
  { showError, died }: Listeners,
) => {
  const settings = { acesso: config.acesso ?? ('workspace' as AccessMode) }
  const sessions = new Map<string, OpencodeSession>()
  /** The sessions of subagents, each with the session for which it works. */
  const subagents = new Map<string, string>()
  const sessionOf = (id: string) => sessions.get(subagents.get(id) ?? id)
  const initialServers = servers.resumo()
  /** opencode keeps the servers with which it was started. Those that were removed or replaced count as switched off. */
  const serversNow = () => {
    const current = servers.resumo()
    return initialServers.map(
      server =>
        current.find(({ nome, id }) => nome === server.nome && id === server.id) ?? {
          ...server,
          enabled: false,
          tools: [],
        },
    )
  }

  const gate = await openGate(
    models,
    call => judge.judge(call),
    (sessionID, shown) => judge.rememberShown(sessionID, shown),
  )
  const password = randomUUID()
  const shutdown = new AbortController()
  const env = environmentFor(config, password, gate, servers)
  const { program, port } = await startServer(config.cwd, env).catch(error => {
    gate.close()
    throw error
  })
  const client = newClient(port, password)
  const judge = newJudge({ settings, client, gate, program, sessionOf, serversNow })
  const turns = newTurns(sessions, client)

  /** Passes a question of opencode on to the person. */
  const forwardQuestion = (session: OpencodeSession, type: string, question: object) => {
    const context = turnContextOf(session, settings)
    const answered = QUESTION_HANDLERS[type](client, context, question as never)
    answered.catch((error: Error) => context.signal.aborted || showError(error.message))
  }

  /** Handlers for the events of a session itself, but not of its subagents. */
  const handlers: Record<string, (session: OpencodeSession, properties: never) => unknown> = {
    ...ANSWER_HANDLERS,
    ...turns.events,
  }

  const handleEvent = ({ type, properties = {} }: OpencodeEvent) => {
    const { sessionID = '', info, part, tool } = properties
    if (type === 'session.created' && info?.parentID) {
      subagents.set(info.id, subagents.get(info.parentID) ?? info.parentID)
    }
    const session = sessionOf(sessionID)
    if (!session) return
    if (part?.type === 'tool') judge.handleCallState(session, sessionID, part)
    else if (isFromEarlierTurn(session, sessionID, tool?.messageID)) return
    else if (type in QUESTION_HANDLERS) forwardQuestion(session, type, properties)
    else if (session.id === sessionID) handlers[type]?.(session, properties as never)
  }

  const stop = async (reason: EngineError = INTERRUPTED) => {
    shutdown.abort()
    turns.endAll(reason)
    gate.close()
    await program.stop()
    await judge.close()
  }
  void program.ended.then(({ code }) => {
    if (shutdown.signal.aborted) return
    const error = { message: ENGINE_ENDED }
    for (const session of turns.running()) sendEvent(session, 'session.error', { error })
    void stop(error)
    died(code)
  })
  const reopened = () => {
    judge.continueWaitingCalls()
    turns.checkAll()
  }
  await client.listen(shutdown.signal, handleEvent, { reopened, failed: showError }).catch(async error => {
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
    endForbidden() {
      if (settings.acesso !== 'readonly') return
      for (const session of sessions.values()) {
        withdrawQuestions(session, action => !CHANGING_TOOLS.includes(action))
        // opencode can only end a command together with its turn.
        if (!session.commands.size) continue
        sendEvent(session, 'session.error', { error: WITHDRAWN })
        turns.interrupt(session, WITHDRAWN).catch((error: Error) => showError(error.message))
      }
    },
    interrupt: turns.interrupt,
  }
}
