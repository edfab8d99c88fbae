import { ENGINE_ENDED } from '../../common/desktop'
import { announce } from '../kernel/announce'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { askEngine, engineIsTold } from './engine'
import { saidIn, trouble } from './error'
import { closeTurn } from './events'
import { contextFor } from './knowledge'
import type { CodeMessage, Prompt } from './message'
import { turnEnds } from './moments'
import { type CodeProjectState, giveBack, isBusy } from './project'
import { steering } from './prompt-text'
import { projectName } from './recents'
import { keepProjects } from './record'
import { codeRenderStatus, isWithoutFolder, tellFailure } from './status'

/** The failure with which the latest turn ended, if it did. */
const failureOf = ({ mensagens }: CodeProjectState) => {
  const last = mensagens.findLast(one => one.tipo !== 'aviso' && !('isAside' in one))
  return last?.tipo === 'erro' ? last : null
}

/** Those who hear the page learn that a turn is over, and how. */
const tellEnd = (project: CodeProjectState) => {
  const failure = failureOf(project)
  const end = isStopping(project) ? 'O agente parou em "{projeto}".' : 'O agente terminou em "{projeto}".'
  announce(failure ? saidIn(failure).split('\n')[0] : t(end, { projeto: projectName(project.pasta) }))
}

/** The engine is free. What waits goes on, unless it would probably fail as well: then the person decides. */
const finish = (project: CodeProjectState) => {
  const goesOn = isStopping(project) || !failureOf(project)
  tellEnd(project)
  closeTurn(project)
  turnEnds.tell(project)
  if (goesOn) void next(project)
  redraw()
}

/** What has waited longest goes out, if the engine is free. */
export const next = (project: CodeProjectState) => {
  if (isBusy(project) || !project.sessionId) return
  const prompt = project.fila.shift()
  return prompt && startTurn(project, prompt)
}

/** What a prompt waits for before the engine has it. Whoever stops it then waits for nothing. */
const preparations = new WeakMap<CodeProjectState, AbortController>()

const isStopping = ({ phase }: CodeProjectState) => phase === 'stopping'

/** Takes a prompt out of the conversation that the engine never had. */
const withdraw = ({ mensagens }: CodeProjectState) => {
  const at = mensagens.findLastIndex(one => one.tipo === 'pedido' && one.prompt)
  const [message] = at < 0 ? [] : mensagens.splice(at, 1)
  return message?.tipo === 'pedido' ? message.prompt : undefined
}

/** What the engine didn't take comes first again, once the person says so. */
const putBack = (project: CodeProjectState) => {
  const prompt = withdraw(project)
  if (prompt) project.fila.unshift(prompt)
}

/** What goes to the agent: the prompt, behind what the knowledge base says of it. */
const withContext = async (project: CodeProjectState, { shown, sent }: Prompt) => {
  const abort = new AbortController()
  preparations.set(project, abort)
  const [{ nome, context }] = await Promise.all([contextFor(shown, abort.signal), engineIsTold(), keepProjects()])
  if (context) {
    const texto = 'Base "{nome}" consultada — contexto injetado no prompt.'
    project.mensagens.push({ tipo: 'aviso', texto, valores: { nome } })
  }
  return context + sent
}

/** Begins a turn of the project's own session, whatever the person looks at meanwhile. */
const startTurn = async (project: CodeProjectState, prompt: Prompt) => {
  const id = project.sessionId!
  const now = Date.now()
  const asked: CodeMessage = { tipo: 'pedido', texto: prompt.shown, prompt }
  project.mensagens.push(asked)
  Object.assign(project, { phase: 'preparing', retentativas: 0, turnoInicio: now, ultimoEvento: now })
  redraw()
  const text = await withContext(project, prompt)
  // Its session may have ended meanwhile.
  if (project.sessionId !== id) return
  if (isStopping(project)) {
    giveBack(project, withdraw(project)?.shown)
    return finish(project)
  }
  try {
    const { turno } = await askEngine('POST /api/session/{id}/prompt', { id }, { prompt: { text } })
    if (project.sessionId !== id) return
    asked.prompt = undefined
    project.turno = turno
    project.ultimoEvento = Date.now()
    // Stopped while the engine was taking it: it is told again, now that there is something to stop.
    if (isStopping(project)) void interrupt(project)
    else project.phase = 'running'
    // A short turn may be over before the answer is here.
    if (project.ended >= turno) finish(project)
  } catch (error) {
    if (project.sessionId !== id) return
    if (isWithoutFolder(error as Error)) {
      sessionLost(project)
      return tellFailure(error as Error, project)
    }
    project.mensagens.push(trouble(error as Error))
    tellEnd(project)
    putBack(project)
    // What waits stays where it is: the engine takes nothing now.
    project.phase = 'idle'
    void checkSession(project)
  }
  redraw()
}

/** The engine says that a turn is over. It may say so for one that this page knows nothing of any more. */
export const turnEnded = (project: CodeProjectState, turno: number) => {
  if (turno <= project.ended) return
  project.ended = turno
  if ((project.phase === 'running' || isStopping(project)) && turno >= project.turno) finish(project)
}

const interrupt = (project: CodeProjectState) =>
  askEngine('POST /api/session/{id}/interrupt', { id: project.sessionId! }, {}).catch(() => checkSession(project))

/** Stops the agent. The prompt is free again once the engine is. */
export const stopTurn = (project: CodeProjectState) => {
  if (project.phase !== 'running' && project.phase !== 'preparing') return
  const began = project.phase === 'running'
  project.phase = 'stopping'
  if (began) void interrupt(project)
  else preparations.get(project)?.abort()
  redraw()
}

/** Sends a text, once the agent is free and all that waited before it is done. */
export const sendCode = (project: CodeProjectState, text: string) => {
  project.fila.push({ shown: text, sent: text })
  void keepProjects()
  redraw()
  return next(project)
}

/** Goes on where the page was left. The engine has begun so many turns. */
export const resumeTurn = (project: CodeProjectState, turno: number) => {
  const prompt = withdraw(project)
  // It was on its way to the engine, which may have taken it at the last moment.
  const isTaken = turno > project.turno
  if (prompt && isTaken) project.mensagens.push({ tipo: 'pedido', texto: prompt.shown })
  project.turno = turno
  project.phase = turno > project.ended ? 'running' : 'idle'
  if (prompt && !isTaken) void startTurn(project, prompt)
}

/** Interrupts the agent. A text comes next then, before all that waits; `weighed` has the agent think about it first. */
export const steer = (project: CodeProjectState, text: string, weighed: boolean) => {
  const { fila } = project
  const prompt = weighed ? steering(text) : { shown: text, sent: text }
  // What interrupted a moment ago still comes before it.
  if (text) fila.splice(fila.findLastIndex(({ steers }) => steers) + 1, 0, { ...prompt, steers: true })
  if (!isBusy(project)) return next(project)
  stopTurn(project)
}

/**
 * The engine is gone, and the session with it. The conversation stays, with all that waits. One that was read from the device
 * may end in the middle of a turn, and says so: half an answer looks like a whole one.
 */
export const sessionLost = (project: CodeProjectState) => {
  if (project.turno > project.ended && !isStopping(project)) {
    project.mensagens.push(trouble({ message: ENGINE_ENDED }))
  }
  Object.assign(project, { sessionId: null, sempre: [], ended: project.turno })
  putBack(project)
  closeTurn(project)
}

/** Asks the engine, which alone knows, whether a turn goes on. It may have lost the session: then nothing of it would ever come. */
export const checkSession = async (project: CodeProjectState) => {
  const { sessionId } = project
  const { sessions } = await window.velmoraCode!.status()
  if (project.sessionId !== sessionId) return
  const session = sessions.find(({ id }) => id === sessionId)
  if (session) return session.running ? undefined : turnEnded(project, session.turno)
  sessionLost(project)
  codeRenderStatus('Sessão não encontrada.', 'erro', project)
}
