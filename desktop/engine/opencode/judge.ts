import { EventEmitter, once } from 'node:events'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isWithin, realPath } from '../../folders'
import { endMarkedProcesses, type Program } from '../../process'
import { failure, INTERRUPTED, INVALID_CALL, READ_ONLY_ACCESS, reasonOf, WITHDRAWN } from '../failure'
import { applyChanges, type KnownFiles, rememberRead } from '../file-changes'
import { newId } from '../id'
import { isAllowed, type TurnContext } from '../permissions'
import { type CallPart, callKey, reportCallEnd, reportCallStart } from './calls'
import type { Client } from './client'
import { finishedCallArgs, type Gate, type PluginCall, type ShownFile, type Verdict } from './gate'
import { opencodeDataFolder } from './log'
import { isFromEarlierTurn, type OpencodeSession, turnContextOf } from './session'
import {
  type Call,
  CHANGING_TOOLS,
  calledTool,
  isForDisabledServer,
  pathOutside,
  planOf,
  type Server,
  specialFileIn,
  stepsOf,
  withCleanup,
} from './steps'
import { newWebClient } from './web'

/** What the model reads if the person refuses its call. */
export const REFUSED = 'A pessoa RECUSOU isto. Continue a tarefa sem esta chamada, sem repeti-la.'

/** The parts of the engine that `newJudge` uses. */
interface Options {
  settings: TurnContext['settings']
  client: Client
  gate: Gate
  program: Program
  /** Finds the session with this id, or the one for which a subagent with this id works. */
  sessionOf(id: string): OpencodeSession | undefined
  serversNow(): Server[]
}

/** Decides about each call before it runs, writes files itself, and ends what commands leave behind. */
export const newJudge = ({ settings, client, gate, program, sessionOf, serversNow }: Options) => {
  const web = newWebClient()
  /** The files that each agent has read, subagents included, by the ids of their sessions. */
  const memories = new Map<string, KnownFiles>()
  const knownTo = (id: string) => memories.get(id) ?? memories.set(id, new Map()).get(id)!
  /** Files outside of the project that may be read: opencode stores results there that are too long. */
  const readableOutside = new Set<string>()
  /** The marks by which the processes of each command can be found. */
  const marks = new Map<string, string>()
  /** Running calls that the stream of events has reported, so that all text before them was sent, too. */
  const reported = new Set<string>()
  const reports = new EventEmitter()

  const allowReading = (path: string) => {
    const [results, file] = [join(opencodeDataFolder(), 'tool-output'), path].map(realPath)
    // A tool server could name any file as the place of its result.
    if (results && file && isWithin(results, file)) readableOutside.add(file)
  }
  const clearUp = (session: OpencodeSession, key: string) => {
    session.commands.delete(key)
    reported.delete(key)
    const mark = marks.get(key)
    if (mark) void endMarkedProcesses(mark)
    marks.delete(key)
  }

  /** The plugin reports a call faster than the stream reports the text before it. Waits for that text, but only for a second. */
  const untilReported = async (key: string, signal: AbortSignal) => {
    if (reported.has(key)) return
    const timeout = AbortSignal.any([signal, AbortSignal.timeout(1000)])
    await once(reports, key, { signal: timeout }).catch(() => signal.throwIfAborted())
  }

  /** Throws if the rules don't allow a call with the current access mode and servers. */
  const check = (call: Call, { dir }: OpencodeSession) => {
    if (isForDisabledServer(call, serversNow())) throw WITHDRAWN
    const lugar = pathOutside(call, dir, readableOutside)
    if (lugar) {
      const words = { text: 'Fica fora da pasta do projeto: {lugar}', values: { lugar } }
      throw failure(words, `Caminho fora da pasta do projeto: ${lugar}`)
    }
    const specialFile = specialFileIn(call, dir)
    if (specialFile) throw failure(INVALID_CALL, `Não é um arquivo: ${specialFile}`)
    if (settings.acesso === 'readonly' && CHANGING_TOOLS.includes(calledTool(call))) throw READ_ONLY_ACCESS
    if (call.tool === 'webfetch') web.check(`${call.args.url}`)
  }
  /** A skill in the project must not be a link to a file outside. The person's own skills are elsewhere. */
  const checkSkill = async ({ args }: Call, session: OpencodeSession) => {
    const skills = await client.ask<{ name: string; location: string }[]>('GET', '/skill', session.dir)
    const root = realPath(session.dir) ?? session.dir
    for (const { name, location } of skills) {
      if (name === args.name && isWithin(root, location)) check({ tool: 'read', args: { filePath: location } }, session)
    }
  }
  /** Throws if the rules or the person refuse a call. */
  const allow = async (call: Call, session: OpencodeSession, knownFiles: KnownFiles) => {
    check(call, session)
    if (call.tool === 'skill') await checkSkill(call, session)
    for (const step of stepsOf(call, session, serversNow(), knownFiles)) {
      const isAgreed = await isAllowed(step, turnContextOf(session, settings))
      // The files and the access mode may have changed during the question.
      check(call, session)
      if (!isAgreed) throw failure({ text: 'recusado pela pessoa' }, REFUSED)
    }
  }
  const allowAndPrepare = async (call: Call, session: OpencodeSession, knownFiles: KnownFiles) => {
    await allow(call, session, knownFiles)
    const plan = planOf(call, session.dir, serversNow())
    if (plan) {
      const changes = await applyChanges(session.dir, knownFiles, plan)
      return { args: finishedCallArgs(`OK: ${changes.map(({ filePath, movesTo }) => movesTo ?? filePath).join(', ')}`) }
    }
    if (call.tool !== 'webfetch') return {}
    const { tool, args } = call
    const allowRedirect = (url: string) => allow({ tool, args: { url } }, session, knownFiles)
    return { args: { url: gate.servePage(await web.open(`${args.url}`, session.turn.signal, allowRedirect)) } }
  }

  return {
    async judge({ sessionID, callID, tool, args }: PluginCall): Promise<Verdict> {
      const session = sessionOf(sessionID)
      if (!session || session.state === 'idle') return { refused: INTERRUPTED.message }
      const key = callKey(sessionID, callID)
      await untilReported(key, session.turn.signal)
      reportCallStart(session, key, { tool, args })
      try {
        const verdict = await allowAndPrepare({ tool, args }, session, knownTo(sessionID))
        if (tool !== 'bash') return verdict
        const mark = `${program.mark}:${newId('run')}`
        session.commands.add(key)
        marks.set(key, mark)
        return { args: { command: withCleanup(`${args.command}`, mark) } }
      } catch (error) {
        const reason = reasonOf(error as Error)
        session.refused.set(key, reason)
        return { refused: reason.message }
      }
    },
    async rememberShown(sessionID: string, { path, text }: ShownFile) {
      const session = sessionOf(sessionID)
      if (session) await rememberRead(session.dir, knownTo(sessionID), path, text)
    },
    /** Handles a new state of a call. What a command leaves behind is ended even after its turn. */
    handleCallState(session: OpencodeSession, sessionID: string, part: CallPart) {
      const { tool, messageID, callID, state } = part
      const { status, input, metadata } = state
      const key = callKey(sessionID, callID)
      if (metadata?.outputPath) allowReading(metadata.outputPath)
      reported.add(key)
      reports.emit(key)
      const hasEnded = status === 'completed' || status === 'error'
      if (hasEnded) clearUp(session, key)
      if (isFromEarlierTurn(session, sessionID, messageID)) return
      if (status === 'running') reportCallStart(session, key, { tool, args: input })
      if (hasEnded) reportCallEnd(session, key, part)
    },
    /** Lets all waiting calls continue, since the events for which they wait may have been lost. */
    continueWaitingCalls() {
      for (const key of reports.eventNames()) reports.emit(key)
    },
    /** Deletes the files with long results, which may be confidential. Some may already be gone. */
    async close() {
      web.close()
      await Promise.allSettled([...readableOutside].map(file => rm(file)))
    },
  }
}
