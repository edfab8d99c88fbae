import { EventEmitter, once } from 'node:events'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isWithin, realPath } from '../../folders'
import { endMarked, type Program } from '../../process'
import { isAllowed, type Moment } from '../asking'
import { BROKEN, failure, INTERRUPTED, ONLY_READING, reasonOf } from '../failure'
import { newId } from '../id'
import { hasRead, type Known, writeAll } from '../writing'
import { type CallPart, callKey, tellCalled, tellEnded } from './calls'
import { type Brought, doneArgs, type Gate, type Shown, type Verdict } from './gate'
import { ownFolder } from './log'
import type { Client } from './server'
import { isPast, momentOf, type OutsideSession } from './session'
import { type Call, CHANGING, leavingNothing, meantBy, noFileOf, planOf, type Server, stepsOf, wayOut } from './steps'
import { openWeb } from './web'

/** What the model reads if the person refuses its call. */
export const REFUSED = 'A pessoa RECUSOU isto. Continue a tarefa sem esta chamada, sem repeti-la.'

/** The parts of the engine that `newJudge` uses. */
interface Around {
  settings: Moment['settings']
  client: Client
  gate: Gate
  program: Program
  /** Finds the session with this id, or the one for which a subagent with this id works. */
  sessionOf(id: string): OutsideSession | undefined
  serversNow(): Server[]
}

/** Decides about each call before it runs, writes files itself, and ends what commands leave behind. */
export const newJudge = ({ settings, client, gate, program, sessionOf, serversNow }: Around) => {
  const web = openWeb()
  /** The files that each agent has read, subagents included, by the ids of their sessions. */
  const memories = new Map<string, Known>()
  const knownTo = (id: string) => memories.get(id) ?? memories.set(id, new Map()).get(id)!
  /** Files outside of the project that may be read: opencode stores results there that are too long. */
  const lent = new Set<string>()
  /** The marks by which the processes of each command can be found. */
  const marks = new Map<string, string>()
  /** Running calls that the stream of events has reported, so that all text before them was sent, too. */
  const reached = new Set<string>()
  const arrivals = new EventEmitter()

  const lend = (path: string) => {
    const [results, file] = [join(ownFolder(), 'tool-output'), path].map(realPath)
    // A tool server could name any file as the place of its result.
    if (results && file && isWithin(results, file)) lent.add(file)
  }
  const clearUp = (session: OutsideSession, key: string) => {
    session.commands.delete(key)
    reached.delete(key)
    const left = marks.get(key)
    if (left) void endMarked(left)
    marks.delete(key)
  }

  /** The plugin reports a call faster than the stream reports the text before it. Waits for that text, but only for a second. */
  const untilReached = async (key: string, signal: AbortSignal) => {
    if (reached.has(key)) return
    const patience = AbortSignal.any([signal, AbortSignal.timeout(1000)])
    await once(arrivals, key, { signal: patience }).catch(() => signal.throwIfAborted())
  }

  /** Throws if the rules don't allow a call with the current access mode. */
  const check = (call: Call, { dir }: OutsideSession) => {
    const lugar = wayOut(call, dir, lent)
    if (lugar) {
      const words = { text: 'Fica fora da pasta do projeto: {lugar}', values: { lugar } }
      throw failure(words, `Caminho fora da pasta do projeto: ${lugar}`)
    }
    const pipe = noFileOf(call, dir)
    if (pipe) throw failure(BROKEN, `Não é um arquivo: ${pipe}`)
    if (settings.acesso === 'readonly' && CHANGING.includes(meantBy(call))) throw ONLY_READING
    if (call.tool === 'webfetch') web.check(`${call.args.url}`)
  }
  /** A skill in the project must not be a link to a file outside. The person's own skills are elsewhere. */
  const checkSkill = async ({ args }: Call, session: OutsideSession) => {
    const skills = await client.ask<{ name: string; location: string }[]>('GET', '/skill', session.dir)
    const root = realPath(session.dir) ?? session.dir
    for (const { name, location } of skills) {
      if (name === args.name && isWithin(root, location)) check({ tool: 'read', args: { filePath: location } }, session)
    }
  }
  /** Throws if the rules or the person refuse a call. */
  const allow = async (call: Call, session: OutsideSession, known: Known) => {
    check(call, session)
    if (call.tool === 'skill') await checkSkill(call, session)
    for (const step of stepsOf(call, session, serversNow(), known)) {
      const isFine = await isAllowed(step, momentOf(session, settings))
      // The files and the access mode may have changed during the question.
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

  return {
    async judge({ sessionID, callID, tool, args }: Brought): Promise<Verdict> {
      const session = sessionOf(sessionID)
      if (!session || session.state === 'idle') return { refused: INTERRUPTED.message }
      const key = callKey(sessionID, callID)
      await untilReached(key, session.turn.signal)
      tellCalled(session, key, { tool, args })
      try {
        const verdict = await letThrough({ tool, args }, session, knownTo(sessionID))
        if (tool !== 'bash') return verdict
        const own = `${program.mark}:${newId('run')}`
        session.commands.add(key)
        marks.set(key, own)
        return { args: { command: leavingNothing(`${args.command}`, own) } }
      } catch (error) {
        const reason = reasonOf(error as Error)
        session.refused.set(key, reason)
        return { refused: reason.message }
      }
    },
    async hasShown(sessionID: string, { path, text }: Shown) {
      const session = sessionOf(sessionID)
      if (session) await hasRead(session.dir, knownTo(sessionID), path, text)
    },
    /** Handles a new state of a call. What a command leaves behind is ended even after its turn. */
    hear(session: OutsideSession, sessionID: string, part: CallPart) {
      const { tool, messageID, callID, state } = part
      const { status, input, metadata } = state
      const key = callKey(sessionID, callID)
      if (metadata?.outputPath) lend(metadata.outputPath)
      reached.add(key)
      arrivals.emit(key)
      const hasEnded = status === 'completed' || status === 'error'
      if (hasEnded) clearUp(session, key)
      if (isPast(session, sessionID, messageID)) return
      if (status === 'running') tellCalled(session, key, { tool, args: input })
      if (hasEnded) tellEnded(session, key, part)
    },
    /** Lets all waiting calls continue, since the events for which they wait may have been lost. */
    waitNoMore() {
      for (const key of arrivals.eventNames()) arrivals.emit(key)
    },
    /** Deletes the files with long results, which may be confidential. Some may already be gone. */
    async close() {
      web.close()
      await Promise.allSettled([...lent].map(file => rm(file)))
    },
  }
}
